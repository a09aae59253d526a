import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { availableParallelism } from 'node:os'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { SpokenWord } from './sentences'

/** What is used of the package, which brings whisper.cpp ready-built and no types. */
interface WhisperModule {
  Whisper: new (modelPath: string, options: { useGpu: boolean }) => { full(params: WhisperParams, samples: Float32Array): string }
  WhisperFullParams: new (strategy: number) => WhisperParams
  WhisperSamplingStrategy: { Greedy: number }
}

interface Segment {
  /** Without the blanks around it. */
  text: string
  /** In hundredths of a second. */
  start: number
  end: number
}

interface WhisperParams {
  nThreads: number
  language: string
  maxLen: number
  splitOnWord: boolean
  tokenTimestamps: boolean
  printProgress: boolean
  onNewSegment: (segment: Segment) => void
}

/** What the package was built for. */
const neededByModule = ['avx2', 'fma', 'f16c']

/** The words of a part that the model takes at once, timed from where the part begins. */
export type Recognise = (samples: Float32Array, startMs: number) => Promise<SpokenWord[]>

export function recogniser(modelPath: string, language: string, threads = Math.min(8, Math.floor(availableParallelism() / 2))): Recognise {
  const abilities = /^flags\s*:(.*)$/m.exec(readFileSync('/proc/cpuinfo', 'utf8'))?.[1].split(' ') ?? []
  if (!neededByModule.every((ability) => abilities.includes(ability))) {
    throw new Error('Speech recognition needs a processor with AVX2, which this computer does not have')
  }
  const speech = createRequire(import.meta.url)('@napi-rs/whisper-linux-x64-gnu') as WhisperModule
  const whisper = openModel(speech, modelPath)
  return async (samples, startMs) => {
    const params = new speech.WhisperFullParams(speech.WhisperSamplingStrategy.Greedy)
    // Its threads wait for each other all the time: with more of them than free cores it comes almost to a standstill.
    params.nThreads = Math.max(1, threads)
    params.language = language
    params.printProgress = false
    // One segment for each word.
    params.maxLen = 1
    params.splitOnWord = true
    params.tokenTimestamps = true
    const segments: Segment[] = []
    params.onNewSegment = (segment) => void segments.push(segment)
    const text = whisper.full(params, samples)
    // They are handed over between later turns, some of them after a while.
    const givenUpAt = Date.now() + 5000
    while (lettersIn(segments.map((segment) => segment.text).join('')) < lettersIn(text) && Date.now() < givenUpAt) await nextTurn()
    return wordsOf(segments, text, startMs)
  }
}

function openModel({ Whisper }: WhisperModule, path: string) {
  try {
    return new Whisper(path, { useGpu: false })
  } catch (error) {
    throw new Error('The chosen file is no Whisper model, or it is damaged', { cause: error })
  }
}

const lettersIn = (text: string) => text.replace(/\s/g, '').length

/** Only the whole text tells where blanks are: there are none between the words of some languages. */
function wordsOf(segments: readonly Segment[], text: string, startMs: number): SpokenWord[] {
  let place = 0
  return segments.filter(({ text: word }) => word !== '').map(({ text: word, start, end }) => {
    const found = Math.max(place, text.indexOf(word, place))
    const hasBlank = /\s/.test(text.slice(place, found))
    place = found + word.length
    return { text: hasBlank ? ` ${word}` : word, startMs: Math.round(startMs + 10 * start), endMs: Math.round(startMs + 10 * end) }
  })
}
