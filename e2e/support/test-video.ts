import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { toHighDefinition } from '../../testing/numbered-video'
import { bits, cell } from './scene/number-squares'

/**
 * A grey video whose frames carry their number, as black and white squares in a row from its top left corner, and whose
 * border is red.
 */
export async function makeNumberedVideo(file: string, { seconds = 10, fps = 30, width = 640, height = 360 } = {}): Promise<void> {
  const squares = Array.from({ length: bits }, (_, bit) => {
    const at = `x=${16 + bit * cell}:y=16:w=${cell}:h=${cell}:t=fill`
    return `drawbox=${at}:color=black,drawbox=${at}:color=white:enable='gt(mod(floor(n/${2 ** bit})\\,2)\\,0)'`
  })
  await promisify(execFile)('ffmpeg', [
    '-y', '-loglevel', 'error',
    '-f', 'lavfi', '-i', `color=0x808080:s=${width}x${height}:r=${fps}:d=${seconds}`,
    '-vf', [...squares, 'drawbox=color=red:t=8', toHighDefinition].join(','),
    '-c:v', 'libx264', '-preset', 'veryfast', '-g', '15',
    '-movflags', '+faststart', file,
  ])
}
