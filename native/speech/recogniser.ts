import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { availableParallelism } from 'node:os'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { wordsOf } from '../../pages/model/words'
import { heardSteps, STEP_MS } from './heard-steps'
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
    const segments: Segment[] = []
    params.onNewSegment = (segment) => void segments.push(segment)
    const text = whisper.full(params, samples)
    // They are handed over between later turns, some of them after a while.
    const givenUpAt = Date.now() + 5000
    while (lettersIn(segments.map((segment) => segment.text).join('')) < lettersIn(text) && Date.now() < givenUpAt) await nextTurn()
    return placeWords(segments, heardSteps(samples), startMs)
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

const lengthOf = (words: readonly string[]) => words.reduce((sum, word) => sum + word.length, 0)

/** Nobody speaks faster. */
const MOST_LETTERS_PER_SEC = 40

/** The model may be wrong by this much about the end of a sentence. */
const INEXACT_MS = 400

/** The pause next to a step, or the step itself where somebody speaks on. */
function pauseBeside(step: number, heard: readonly boolean[]): number {
  for (let away = 0; away * STEP_MS <= INEXACT_MS; away++) {
    for (const beside of [step - away, step + away]) if (!heard[beside]) return beside
  }
  return step
}

/**
 * Lays the words of each sentence where somebody is heard between the end of the one before and its own. The package tells
 * these ends only: to it, each sentence begins where the last one ended, however long the speaker has paused.
 */
function placeWords(segments: readonly Segment[], heard: readonly boolean[], startMs: number): SpokenWord[] {
  let first = 0
  return segments.flatMap(({ text, end }) => {
    const behind = Math.max(first + 1, pauseBeside(Math.min(heard.length, Math.round((10 * end) / STEP_MS)), heard))
    const all = Array.from({ length: behind - first }, (_, index) => first + index)
    const loud = all.filter((step) => heard[step])
    first = behind
    // A sentence of a script without blanks has its pauses, too.
    const words = text.split(/\s+/).filter(Boolean).flatMap((run) => wordsOf(run).map((word, index) => (index === 0 ? ` ${word}` : word)))
    // Of a guest far from the microphone nothing counts as heard but what the host says in between.
    const steps = loud.length * STEP_MS * MOST_LETTERS_PER_SEC >= lengthOf(words) * 1000 ? loud : all
    const share = (count: number) => (lengthOf(words.slice(0, count)) / lengthOf(words)) * steps.length
    return words.map((word, index) => {
      const from = Math.floor(share(index))
      const to = Math.max(from, Math.ceil(share(index + 1)) - 1)
      return { text: word, startMs: Math.round(startMs + steps[from] * STEP_MS), endMs: Math.round(startMs + (steps[to] + 1) * STEP_MS) }
    })
  })
}
