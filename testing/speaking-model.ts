// A model of a few megabytes that says the same pieces of words whatever it hears, for tests: its layers pass everything on
// unchanged, and the place in the text alone decides which token comes next.

const WIDTH = 64
const MELS = 80
const VOCABULARY = 51_864
const TEXT_TOKENS = 50_256
const END = 50_256
const FIRST_TIME = 50_363
const AUDIO_PLACES = 1500
const TEXT_PLACES = 448

/** A piece of text, which may be a part of a letter's bytes, or a time in seconds, at which sentences begin and end. */
export type SpokenPiece = string | Uint8Array | number

const ONE_AS_HALF = 0x3c00

export function speakingModel(pieces: readonly SpokenPiece[]): Buffer {
  const parts: Buffer[] = []
  const ints = (...values: number[]) => void parts.push(Buffer.from(Int32Array.from(values).buffer))
  // The program looks the blank up: no sentence may begin with it.
  const words = [...pieces.filter((piece) => typeof piece !== 'number'), ' ']
  const tokens = [...pieces.map((piece) => (typeof piece === 'number' ? FIRST_TIME + Math.round(piece * 50) : words.indexOf(piece))), END]

  ints(0x67676d6c, VOCABULARY, AUDIO_PLACES, WIDTH, 1, 1, TEXT_PLACES, WIDTH, 1, 1, MELS, 1)
  ints(MELS, 201)
  parts.push(Buffer.alloc(MELS * 201 * 4))
  ints(TEXT_TOKENS)
  for (let token = 0; token < TEXT_TOKENS; token++) {
    const text = Buffer.from((words[token] ?? `unsaid ${token}`) as string)
    ints(text.length)
    parts.push(text)
  }

  const tensor = (name: string, shape: readonly number[], kind: 'float' | 'half', fill?: (values: Float32Array | Uint16Array) => void) => {
    const values = new (kind === 'half' ? Uint16Array : Float32Array)(shape.reduce((product, length) => product * length))
    fill?.(values)
    ints(shape.length, name.length, kind === 'half' ? 1 : 0, ...shape)
    parts.push(Buffer.from(name), Buffer.from(values.buffer))
  }
  const layer = (name: string, from: number, to: number, hasBias = true) => {
    tensor(`${name}.weight`, [from, to], 'half')
    if (hasBias) tensor(`${name}.bias`, [to], 'float')
  }
  const norm = (name: string, weight = 0) => {
    tensor(`${name}.weight`, [WIDTH], 'float', (values) => values.fill(weight))
    tensor(`${name}.bias`, [WIDTH], 'float')
  }
  const attention = (name: string) => {
    norm(`${name}_ln`)
    for (const part of ['query', 'key', 'value', 'out']) layer(`${name}.${part}`, WIDTH, WIDTH, part !== 'key')
  }
  const block = (name: string, attentions: readonly string[]) => {
    for (const each of attentions) attention(`${name}.${each}`)
    norm(`${name}.mlp_ln`)
    layer(`${name}.mlp.0`, WIDTH, 4 * WIDTH)
    layer(`${name}.mlp.2`, 4 * WIDTH, WIDTH)
  }

  tensor('encoder.positional_embedding', [WIDTH, AUDIO_PLACES], 'float')
  tensor('encoder.conv1.weight', [3, MELS, WIDTH], 'half')
  tensor('encoder.conv1.bias', [1, WIDTH], 'float')
  tensor('encoder.conv2.weight', [3, WIDTH, WIDTH], 'half')
  tensor('encoder.conv2.bias', [1, WIDTH], 'float')
  norm('encoder.ln_post')
  block('encoder.blocks.0', ['attn'])
  // Each place of the text points along an axis of its own, and the token that belongs there lies on it.
  tensor('decoder.positional_embedding', [WIDTH, TEXT_PLACES], 'float', (values) => {
    tokens.forEach((_token, place) => (values[place * WIDTH + place] = 50))
  })
  tensor('decoder.token_embedding.weight', [WIDTH, VOCABULARY], 'half', (values) => {
    tokens.forEach((token, place) => (values[token * WIDTH + place] = ONE_AS_HALF))
  })
  norm('decoder.ln', 4)
  block('decoder.blocks.0', ['attn', 'cross_attn'])
  return Buffer.concat(parts)
}
