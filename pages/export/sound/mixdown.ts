// Mixes the soundtrack of an export, a second at a time: the recording's own tracks along its cuts and speeds, added sounds
// and music at their places.

import type { PacedSpan } from '../output-grid'
import { MIX_RATE, silence, SoundReader, type Stereo } from './sound-reader'
import { TimeStretcher } from './time-stretch'

/** How loud a track is in a stretch of the finished video. */
export interface GainSpan {
  startSec: number
  endSec: number
  gain: number
}

export interface SourceTrack {
  path: string
  /** How long after the recording's start this file begins. */
  startDelaySec: number
  /** In order, without overlaps; between them the track is heard as it is. */
  gains: readonly GainSpan[]
}

export interface AddedSound {
  path: string
  startSec: number
  endSec: number
  gain: number
  loop?: boolean
  /** Neighbouring rounds of a loop overlap by this much. */
  loopCrossfadeSec?: number
}

export interface Mix {
  pieces: readonly PacedSpan[]
  outputSec: number
  sources: readonly SourceTrack[]
  sounds: readonly AddedSound[]
}

type Voice = (fromFrame: number, frames: number) => Promise<Stereo | null>

const toFrame = (seconds: number) => Math.round(seconds * MIX_RATE)
const BLOCK = MIX_RATE

/**
 * Yields the soundtrack in blocks. Files without readable sound are left out, unless nothing remains to be heard.
 * Readers are closed when the consumer is done, however it ends.
 */
export async function* mixSoundtrack(mix: Mix, onMissing: (path: string) => void = () => {}): AsyncGenerator<Stereo, void, void> {
  const readers: SoundReader[] = []
  const open = async (path: string) => {
    const reader = await SoundReader.open(path).catch(() => null)
    if (reader) readers.push(reader)
    else onMissing(path)
    return reader
  }
  try {
    const voices: Voice[] = []
    const add = (path: string, voice: Voice) => voices.push(untilItFails(voice, () => onMissing(path)))
    for (const track of mix.sources) {
      const reader = await open(track.path)
      if (reader) add(track.path, sourceVoice(reader, track, mix.pieces))
    }
    for (const sound of mix.sounds) {
      const reader = await open(sound.path)
      // The end of one round and the beginning of the next are read side by side.
      const second = reader && sound.loop ? await open(sound.path) : null
      if (reader) add(sound.path, second ? loopVoice([reader, second], sound) : soundVoice(reader, sound))
    }
    if (voices.length === 0) throw new Error('No decodable audio sources found')

    const total = Math.max(toFrame(mix.outputSec), MIX_RATE / 100)
    for (let from = 0; from < total; from += BLOCK) {
      const block = silence(Math.min(BLOCK, total - from))
      for (const voice of voices) {
        const heard = await voice(from, block[0].length)
        if (!heard) continue
        for (const channel of [0, 1] as const) {
          const into = block[channel]
          const part = heard[channel]
          for (let index = 0; index < into.length; index += 1) into[index]! += part[index]!
        }
      }
      block.forEach(softLimit)
      yield block
    }
  } finally {
    for (const reader of readers) reader.close()
  }
}

/** A file that breaks off in the middle is silent from there on; the others go on. */
function untilItFails(voice: Voice, onFailure: () => void): Voice {
  let hasFailed = false
  return async (from, frames) => {
    if (hasFailed) return null
    try {
      return await voice(from, frames)
    } catch (error) {
      console.warn('[export] A sound cannot be read to its end:', error)
      hasFailed = true
      onFailure()
      return null
    }
  }
}

/** A track of the recording: it follows the picture through every cut and speed. */
function sourceVoice(reader: SoundReader, track: SourceTrack, pieces: readonly PacedSpan[]): Voice {
  const delay = toFrame(track.startDelaySec)
  const meetsSilence = (outputSec: number) => track.gains.some(({ gain, startSec, endSec }) => gain === 0 && startSec <= outputSec + 0.001 && outputSec <= endSec + 0.001)
  const goesOn = (before: PacedSpan | undefined, after: PacedSpan | undefined, outputSec: number) =>
    before !== undefined && after !== undefined && Math.abs(after.startSec - before.endSec) < 0.001 && !meetsSilence(outputSec)

  let outputSec = 0
  const parts = pieces.map((piece, index) => {
    const { startSec, endSec, speed } = piece
    const startsAtSec = outputSec
    outputSec += (endSec - startSec) / speed
    const sourceFrame = toFrame(startSec) - delay
    // Stretching looks a little beyond the piece; nothing of what was cut away or muted there may be heard.
    const first = goesOn(pieces[index - 1], piece, startsAtSec) ? -Infinity : sourceFrame
    const last = goesOn(piece, pieces[index + 1], outputSec) ? Infinity : toFrame(endSec) - delay
    const read = async (frame: number, frames: number) => silenceOutside(await reader.read(frame, frames), first - frame, last - frame)
    const stretcher = Math.abs(speed - 1) < 0.001 ? null : new TimeStretcher(read, sourceFrame, speed)
    return { from: toFrame(startsAtSec), to: toFrame(outputSec), sourceFrame, stretcher }
  })
  const levels = withoutGaps(track.gains)
  let current = 0

  return async (from, frames) => {
    const block = silence(frames)
    while (current < parts.length && parts[current]!.to <= from) current += 1
    for (let index = current; index < parts.length && parts[index]!.from < from + frames; index += 1) {
      const part = parts[index]!
      const start = Math.max(part.from, from)
      const length = Math.min(part.to, from + frames) - start
      if (length <= 0) continue
      const heard = part.stretcher
        ? await part.stretcher.next(length)
        : await reader.read(part.sourceFrame + start - part.from, length)
      for (const channel of [0, 1] as const) block[channel].set(heard[channel], start - from)
      // The film's own beginning is no cut.
      if (part.from > 0) ramp(block, part.from - from, 0, 1)
      ramp(block, part.to - from - FADE, 1, 0)
    }
    levels.forEach(({ start, end, gain }, index) => {
      if (gain !== 1) for (const channel of block) for (let frame = Math.max(0, start - from); frame < Math.min(frames, end - from); frame += 1) channel[frame]! *= gain
      // The louder side of a step leads to the other one: nothing that is muted may be heard.
      const before = levels[index - 1]?.gain ?? gain
      const after = levels[index + 1]?.gain ?? gain
      if (before < gain) ramp(block, start - from, before / gain, 1)
      if (after < gain) ramp(block, end - from - FADE, 1, after / gain)
    })
    return block
  }
}

/** Long enough that no cut through a tone clicks, too short to be heard as a fade. */
const FADE = MIX_RATE / 200

function ramp(block: Stereo, start: number, from: number, to: number): void {
  for (const channel of block) {
    for (let frame = Math.max(0, start); frame < Math.min(channel.length, start + FADE); frame += 1) {
      channel[frame]! *= from + (to - from) * ((frame - start + 0.5) / FADE)
    }
  }
}

/** The track's loudness from beginning to end, in frames of the film. */
function withoutGaps(gains: readonly GainSpan[]): { start: number; end: number; gain: number }[] {
  const levels: { start: number; end: number; gain: number }[] = []
  let at = -Infinity
  for (const { startSec, endSec, gain } of gains) {
    const [start, end] = [toFrame(startSec), toFrame(endSec)]
    if (start > at) levels.push({ start: at, end: start, gain: 1 })
    levels.push({ start, end, gain })
    at = end
  }
  return [...levels, { start: at, end: Infinity, gain: 1 }]
}

function silenceOutside(sound: Stereo, first: number, last: number): Stereo {
  for (const channel of sound) {
    if (first > 0) channel.fill(0, 0, first)
    if (last < channel.length) channel.fill(0, Math.max(0, last))
  }
  return sound
}

function soundVoice(reader: SoundReader, sound: AddedSound): Voice {
  const start = toFrame(sound.startSec)
  const end = toFrame(Math.min(sound.endSec, sound.startSec + reader.durationSec))
  return async (from, frames) => {
    const first = Math.max(start, from)
    const length = Math.min(end, from + frames) - first
    if (length <= 0) return null
    const block = silence(frames)
    const heard = await reader.read(first - start, length)
    heard.forEach((channel, index) => {
      for (let frame = 0; frame < length; frame += 1) block[index]![first - from + frame] = channel[frame]! * sound.gain
    })
    return block
  }
}

function loopVoice(readers: readonly [SoundReader, SoundReader], sound: AddedSound): Voice {
  const round = toFrame(readers[0].durationSec)
  const start = toFrame(sound.startSec)
  const end = toFrame(sound.endSec)
  const fade = Math.min(toFrame(sound.loopCrossfadeSec ?? 0), Math.floor(round / 2))
  const period = Math.max(1, round - fade)

  return async (from, frames) => {
    const first = Math.max(start, from)
    const last = Math.min(end, from + frames)
    if (last <= first || round < MIX_RATE / 100) return null
    const block = silence(frames)
    for (let turn = Math.max(0, Math.floor((first - start - round) / period) + 1); start + turn * period < last; turn += 1) {
      const turnStart = start + turn * period
      const audible = Math.max(first, turnStart)
      const length = Math.min(last, turnStart + round) - audible
      if (length <= 0) continue
      const heard = await readers[turn % 2]!.read(audible - turnStart, length)
      for (let frame = 0; frame < length; frame += 1) {
        const at = audible + frame
        const gain = sound.gain * loopGain({ inRound: at - turnStart, round, toEnd: end - at, fade })
        block[0][at - from]! += heard[0][frame]! * gain
        block[1][at - from]! += heard[1][frame]! * gain
      }
    }
    return block
  }
}

/** Equal power where two rounds meet, and a fade at the very end. */
function loopGain({ inRound, round, toEnd, fade }: { inRound: number; round: number; toEnd: number; fade: number }): number {
  if (fade <= 0) return 1
  let gain = 1
  if (inRound < fade) gain *= Math.sin((Math.PI / 2) * (inRound / fade))
  if (inRound > round - fade) gain *= Math.cos((Math.PI / 2) * ((inRound - (round - fade)) / fade))
  if (toEnd < fade) gain *= Math.sin((Math.PI / 2) * (toEnd / fade))
  return Math.max(0, gain)
}

const KNEE = 0.9
const CEILING = 0.985

/** Several tracks together may be too loud: bend the peaks instead of cutting them off. */
function softLimit(samples: Float32Array): void {
  for (let index = 0; index < samples.length; index += 1) {
    const sample = samples[index]!
    const level = Math.abs(sample)
    if (level <= KNEE) continue
    const room = 1 - KNEE
    samples[index] = Number.isFinite(sample) ? Math.sign(sample) * Math.min(CEILING, KNEE + room * Math.tanh((level - KNEE) / room)) : 0
  }
}
