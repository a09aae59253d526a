// How a film codes its colours, in FFmpeg's names; absent where the film doesn't say.

export interface ClipColors {
  matrix?: string
  primaries?: string
  transfer?: string
  range?: string
}

/** How the scaler calls a matrix. FFmpeg's encoding of RGB without any word on it follows BT.601. */
const scalerMatrices: Record<string, string> = { bt709: 'bt709', fcc: 'fcc', smpte240m: 'smpte240m', bt2020nc: 'bt2020', bt2020c: 'bt2020' }

/** Pictures that go into a film, or come out of it, keep their colours. */
export const colorScaling = ({ matrix = '', range = 'tv' }: ClipColors, side: 'in' | 'out' = 'out') =>
  `${side}_color_matrix=${scalerMatrices[matrix] ?? 'bt601'}:${side}_range=${range}`

/** The last filter before an encoder: from version 7 on FFmpeg has the colours' names from the pictures, and heeds no option. */
export function nameColors({ matrix, primaries, transfer, range }: ClipColors): string {
  const names = Object.entries({ colorspace: matrix, color_primaries: primaries, color_trc: transfer, range }).filter(([, value]) => value)
  return names.length > 0 ? `setparams=${names.map((entry) => entry.join('=')).join(':')}` : 'null'
}

/** How films in high dynamic range code brightness, as phones take them. */
const highRangeTransfers = ['arib-std-b67', 'smpte2084']

/**
 * Filters for a film in high dynamic range, behind which its colours are the usual ones of high definition. White is as bright
 * there as paper; what is brighter still becomes white.
 */
export const fromHighRange = ({ transfer = '', matrix = 'bt2020nc', primaries = 'bt2020' }: ClipColors): string[] =>
  highRangeTransfers.includes(transfer)
    ? [`zscale=tin=${transfer}:min=${matrix}:pin=${primaries}:t=linear:npl=203`, 'format=gbrpf32le', 'zscale=p=bt709', 'tonemap=clip', 'zscale=t=bt709:m=bt709:r=tv']
    : []

/** What players take for granted where a film doesn't say. */
export function completeColors({ matrix, primaries, transfer, range }: ClipColors, height: number): Required<ClipColors> {
  const usual = height >= 720 ? 'bt709' : 'smpte170m'
  return { matrix: matrix ?? usual, primaries: primaries ?? usual, transfer: transfer ?? usual, range: range ?? 'tv' }
}
