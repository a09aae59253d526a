/*
 * Mixes small sound files whose content is known as a function of time, and compares what comes
 * out with what that function says should be heard. Most cases build a WAV in memory, describe a
 * film with pieces, gains or added sounds, and run it through `mixed`, which joins the blocks of
 * `mixSoundtrack` into one array. Places are then checked by frame number, pitch by counting
 * waves, and clicks by how sharply neighbouring samples differ. Gaps, odd rates and several
 * soundtracks need real encodings, so those come from `madeMedia`; the surround case asks
 * `SoundReader` directly.
 */
import { expect, test } from 'vitest'
import { madeMedia } from '../../../testing/made-media'
import { mixSoundtrack, type Mix } from './mixdown'
import { MIX_RATE, SoundReader, type Stereo } from './sound-reader'
import { wavHeader, wavSamples } from './wav'

/** A sound file made of a function of time. */
function soundFile(seconds: number, at: (sec: number) => number, rate = MIX_RATE): string {
  // Both sides get the same samples, so looking at one of them later is enough.
  const frames = Math.round(seconds * rate)
  const channel = Float32Array.from({ length: frames }, (_, frame) => at(frame / rate))
  return URL.createObjectURL(new Blob([wavHeader(rate, frames), wavSamples([channel, channel])] as BlobPart[], { type: 'audio/wav' }))
}

/**
 * Only `outputSec` has to be given, and lists that are left out are empty. Only the left side is
 * kept.
 */
async function mixed(mix: Partial<Mix> & Pick<Mix, 'outputSec'>): Promise<Float32Array> {
  const blocks: Stereo[] = []
  for await (const block of mixSoundtrack({ pieces: [], sources: [], sounds: [], ...mix })) blocks.push(block)
  const whole = new Float32Array(blocks.reduce((sum, block) => sum + block[0].length, 0))
  // The running sum is the write position: `set` returns nothing, so the comma hands on where the
  // next block begins.
  blocks.reduce((at, block) => (whole.set(block[0], at), at + block[0].length), 0)
  return whole
}

const recording = (path: string, gains: Mix['sources'][number]['gains'] = [], delaySec = 0) => [{ path, startDelaySec: delaySec, gains }]
/**
 * A height of 0.5 stays well below the limiter's knee of 0.9, so a single tone passes through
 * unbent.
 */
const tone = (hertz: number) => (sec: number) => 0.5 * Math.sin(2 * Math.PI * hertz * sec)
/**
 * Counts the steps from below zero to zero or above, one per wave: 440 Hz over 4 s gives about
 * 1760.
 */
const crossings = (samples: Float32Array) => samples.reduce((count, sample, index) => count + Number(index > 0 && samples[index - 1]! < 0 && sample >= 0), 0)
/** A value that tells each moment apart. */
const ramp = (sec: number) => Math.sin(sec * 2.1) * 0.4 + Math.sin(sec * 700) * 0.1

test('at normal speed the mix is the source, sample by sample, through cuts, gains, a delay and a muted clip', async () => {
  const path = soundFile(8, ramp)
  const samples = await mixed({
    outputSec: 4,
    pieces: [{ startSec: 1, endSec: 2.5, speed: 1 }, { startSec: 4, endSec: 6.5, speed: 1 }],
    sources: recording(path, [{ startSec: 0.5, endSec: 1, gain: 0.5 }, { startSec: 3, endSec: 3.2, gain: 0 }], 0.25),
  })
  expect(samples.length).toBe(4 * MIX_RATE)
  let worst = 0
  // Every place where a fade may lie: the film's two ends, the cut at 1.5 s and the borders of
  // both gains. A fade takes 5 ms on its side of a seam, so 5.1 ms around each are left out of the
  // comparison.
  const seams = [0, 0.5, 1, 1.5, 3, 3.2, 4]
  samples.forEach((sample, frame) => {
    const sec = frame / MIX_RATE
    if (seams.some((seam) => Math.abs(sec - seam) < 0.0051)) return
    // The first piece fills 1.5 s of the film, then the second goes on from 4 s. The file begins
    // 0.25 s after the recording, so its own clock is behind: at 2 s of the film it is at 4 + 2 -
    // 1.5 - 0.25 = 4.25 s.
    const sourceSec = (frame < 1.5 * MIX_RATE ? 1 + sec : 4 + sec - 1.5) - 0.25
    const gain = frame >= 0.5 * MIX_RATE && frame < MIX_RATE ? 0.5 : frame >= 3 * MIX_RATE && frame < Math.round(3.2 * MIX_RATE) ? 0 : 1
    worst = Math.max(worst, Math.abs(sample - ramp(sourceSec) * gain))
  })
  expect(worst).toBeLessThan(1e-4)
})

test('a tone that is cut, muted or paced in its middle does not click', async () => {
  const path = soundFile(12, tone(440))
  const samples = await mixed({
    outputSec: 5,
    // A cut at half a wave, a change of speed, and a muted clip.
    pieces: [{ startSec: 1, endSec: 2, speed: 1 }, { startSec: 4 + 1 / 880, endSec: 6 + 1 / 880, speed: 2 }, { startSec: 6 + 1 / 880, endSec: 9, speed: 1 }],
    sources: recording(path, [{ startSec: 2.5, endSec: 3, gain: 0 }, { startSec: 3, endSec: 3.3, gain: 0.5 }]),
  })
  // What the ear hears as a click: a bend that the tone itself does not have.
  const bends = samples.map((sample, frame) => Math.abs((samples[frame - 1] ?? 0) - 2 * sample + (samples[frame + 1] ?? 0)))
  // The second difference of a sine is at most its height times the squared angle per sample, here
  // about 0.0017. Five times that leaves room for fades, while a bare cut at half a wave would
  // bend by about 0.058.
  const ownBend = 0.5 * ((2 * Math.PI * 440) / MIX_RATE) ** 2
  expect(bends.slice(1, -1).reduce((most, bend) => Math.max(most, bend), 0)).toBeLessThan(ownBend * 5)
  // Looks at 4 ms around the 4 s mark, where two blocks meet within one piece. That is more than a
  // whole wave, so the full height must show up: a block border is no cut and gets no fade.
  const levelAt = (sec: number) => samples.slice(sec * MIX_RATE, (sec + 0.004) * MIX_RATE).reduce((most, sample) => Math.max(most, Math.abs(sample)), 0)
  expect(levelAt(4 - 0.002)).toBeGreaterThan(0.49)
})

test.each([2, 0.5, 1.5])('at speed %f the pitch stays, without a seam where blocks meet', async (speed) => {
  const path = soundFile(12, tone(440))
  const samples = await mixed({ outputSec: 4, pieces: [{ startSec: 1, endSec: 1 + 4 * speed, speed }], sources: recording(path) })
  // Three hertz over 4 s allow for about twelve waves too many or too few.
  expect(Math.abs(crossings(samples) / 4 - 440)).toBeLessThan(3)
  // A sine's steepest step at this pitch; a seam would jump further.
  const steepest = 0.5 * ((2 * Math.PI * 440) / MIX_RATE)
  // The first and last 1000 frames are skipped, which also leaves out the 240 frames of fade at
  // the end.
  for (let frame = 1000; frame < samples.length - 1000; frame += 1) {
    if (Math.abs(samples[frame]! - samples[frame - 1]!) > steepest * 1.35) throw new Error(`a click at ${frame / MIX_RATE} s`)
  }
})

test.each([0.1, 0.25, 0.5, 0.75, 1.5, 2, 5])('at speed %f a beep stays where the picture has it', async (speed) => {
  const path = soundFile(2, (sec) => (sec >= 1.01 && sec < 1.2 ? tone(1000)(sec) : 0))
  const samples = await mixed({ outputSec: 2 / speed, pieces: [{ startSec: 0, endSec: 2, speed }], sources: recording(path) })
  // Should no beep be found, the index of -1 puts it just before zero, which is too far off at
  // each of these speeds. The beep belongs at 10.1 s for speed 0.1 and at 0.202 s for speed 5.
  const first = samples.findIndex((sample) => Math.abs(sample) > 0.05) / MIX_RATE
  expect(Math.abs(first - 1.01 / speed)).toBeLessThan(0.025)
})

test('a stretched piece lets nothing through of what was cut away or muted beside it', async () => {
  const path = soundFile(6, (sec) => (sec >= 1 && sec < 2 ? 0 : tone(1000)(sec)))
  // The slowed piece is silent in the file but has the tone on both sides: cut away before 1 s,
  // muted after 2 s. The pieces adjoin, so only the muted gain tells the stretcher not to look
  // past 2 s.
  const pieces = [{ startSec: 1, endSec: 2, speed: 0.5 }, { startSec: 2, endSec: 3, speed: 1 }]
  const samples = await mixed({ outputSec: 3, pieces, sources: recording(path, [{ startSec: 2, endSec: 3, gain: 0 }]) })
  expect(samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0)).toBeLessThan(0.001)
})

test('other sample rates are converted without changing pitch or place', async () => {
  const path = soundFile(3, tone(1000), 44_100)
  const samples = await mixed({ outputSec: 3, pieces: [{ startSec: 0, endSec: 3, speed: 1 }], sources: recording(path) })
  let worst = 0
  // Being a single frame off would already differ by up to 0.065.
  for (let frame = 2000; frame < 2.9 * MIX_RATE; frame += 1) worst = Math.max(worst, Math.abs(samples[frame]! - tone(1000)(frame / MIX_RATE)))
  expect(worst).toBeLessThan(2e-3)
})

test('a beep keeps its pitch and its place where a file names half the rate that its decoder has', async () => {
  const samples = await mixed({ outputSec: 3, sounds: [{ path: madeMedia('half-rate.aac'), startSec: 0, endSec: 3, gain: 1 }] })
  const second = samples.slice(0.9 * MIX_RATE, 1.9 * MIX_RATE)
  const start = second.findIndex((sample) => Math.abs(sample) > 0.3)
  // A raw stream does not tell how long its encoder took to begin.
  expect(Math.abs(0.9 + start / MIX_RATE - 1.06)).toBeLessThan(0.03)
  // 30 ms of 1000 Hz hold 30 waves. A rate mistaken by a factor of two would give about 15 or 60.
  expect(Math.abs(crossings(second.subarray(start, start + 0.03 * MIX_RATE)) - 30)).toBeLessThan(3)
})

test.each(['aac', 'libmp3lame', 'libopus', 'libvorbis', 'flac'])('what follows a gap in sound of %s stays in its place, and can be jumped to', async (codec) => {
  const path = madeMedia(`gap-in-${codec}.mkv`)
  for (const fromSec of [0, 1, 1.9]) {
    const samples = await mixed({ outputSec: 3 - fromSec, pieces: [{ startSec: fromSec, endSec: 3, speed: 1 }], sources: recording(path) })
    // Cuts the film into tenths of a second and notes the recording's time for each one with a
    // beep. Starting at 1.9 s, the beep lies in the second tenth, so 1.9 + 0.1 = 2.
    const beeps = Array.from({ length: (3 - fromSec) * 10 }, (_, tenth) => samples.slice(tenth * 4800, (tenth + 1) * 4800).some((sample) => Math.abs(sample) > 0.3) ? fromSec + tenth / 10 : null)
    expect(beeps.filter((at) => at !== null)).toEqual(fromSec > 0 ? [2] : [0, 2])
  }
})

test('the voice in the centre of surround sound is heard on both sides', async () => {
  const frames = MIX_RATE
  // Left, right, centre, deep effects, behind on the left and on the right.
  const heights = [0.1, 0, 0.4, 0.9, 0.2, 0]
  // The header's fields are rewritten for six channels of 16 bits: channel count, bytes per
  // second, bytes per frame (6 × 2 = 12) and length of the data.
  const header = wavHeader(MIX_RATE, frames)
  const view = new DataView(header.buffer)
  view.setUint16(22, 6, true)
  view.setUint32(28, MIX_RATE * 12, true)
  view.setUint16(32, 12, true)
  view.setUint32(40, frames * 12, true)
  const samples = Int16Array.from({ length: frames * 6 }, (_, index) => heights[index % 6]! * 32_767)
  const path = URL.createObjectURL(new Blob([header as BlobPart, samples], { type: 'audio/wav' }))
  const reader = (await SoundReader.open(path))!
  const [left, right] = await reader.read(1000, 1)
  reader.close()
  // Centre and left rear come in at about 0.707 of their height, which makes 0.524 on the left and
  // 0.283 on the right. The deep effects at 0.9 must not be heard at all.
  expect(left[0]).toBeCloseTo(0.1 + (0.4 + 0.2) * Math.SQRT1_2, 3)
  expect(right[0]).toBeCloseTo(0.4 * Math.SQRT1_2, 3)
})

test('of several soundtracks the first one is heard, whatever the file prefers', async () => {
  const path = madeMedia('two-soundtracks.mkv')
  const samples = await mixed({ outputSec: 1, pieces: [{ startSec: 0, endSec: 1, speed: 1 }], sources: recording(path) })
  expect(samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0)).toBeGreaterThan(0.4)
})

test('added sounds play at their places; music goes round without a dip and fades out', async () => {
  const flat = soundFile(2, () => 0.3)
  const samples = await mixed({
    outputSec: 7,
    sounds: [
      { path: flat, startSec: 1, endSec: 1.5, gain: 0.5 },
      { path: flat, startSec: 3, endSec: 7, gain: 1, loop: true, loopCrossfadeSec: 0.2 },
    ],
  })
  const at = (sec: number) => samples[Math.round(sec * MIX_RATE)]!
  expect([0.9, 1.1, 1.49, 1.6].map((sec) => Number(at(sec).toFixed(2)))).toEqual([0, 0.15, 0.15, 0])
  // Rounds of 2 s overlap by 0.2 s: the second begins at 4.8 s.
  expect(at(4)).toBeCloseTo(0.3, 2)
  // Halfway through the overlap both rounds stand at 0.707, which adds up to about 0.42 for this
  // constant sound.
  expect(at(4.9)).toBeGreaterThan(0.29)
  expect(at(5.5)).toBeCloseTo(0.3, 2)
  // With 0.05 s left of a 0.2 s fade the gain is about 0.38, so 0.3 has sunk to roughly 0.115.
  expect(at(6.95)).toBeLessThan(0.2)
})

test('a file that is missing is left out; when nothing can be read, it says so', async () => {
  const sounds = [{ path: `${location.origin}/nothing.wav`, startSec: 0, endSec: 1, gain: 1 }]
  // The error comes with the first block that is asked for, since a generator does nothing before.
  await expect(mixed({ outputSec: 1, sounds })).rejects.toThrow('No decodable audio sources found')
  const samples = await mixed({ outputSec: 1, sounds: [...sounds, { path: soundFile(1, () => 0.2), startSec: 0, endSec: 1, gain: 1 }] })
  expect(samples[1000]).toBeCloseTo(0.2, 3)
})
