#!/usr/bin/env node
// Called like whisper.cpp's command-line tool and answers as it does, marks included. Its words are the tones that it hears
// between pauses: the first is "one". A model file with "no words" in it makes it as old as the tool was without JSON, and
// one with "slow" lets it come to a stop half-way.

import { readFileSync, writeFileSync } from 'node:fs'

const args = process.argv.slice(2)
const after = (name) => args[args.indexOf(name) + 1]
const model = readFileSync(after('-m'), 'utf8')
if (args.includes('-ojf') && model.includes('no words')) {
  console.error('error: unknown argument: -ojf')
  process.exit(1)
}

if (model.includes('slow')) {
  console.error('whisper_print_progress_callback: progress =  50%')
  await new Promise((resolve) => setTimeout(resolve, 60_000))
}

const wave = readFileSync(after('-f'))
const data = wave.indexOf('data') + 8
const stepMs = 5
const samplesPerStep = 16 * stepMs
const isLoud = (step) => {
  let loudest = 0
  for (let index = 0; index < samplesPerStep; index++) {
    const at = data + 2 * (step * samplesPerStep + index)
    if (at + 2 <= wave.length) loudest = Math.max(loudest, Math.abs(wave.readInt16LE(at)))
  }
  return loudest > 1000
}

const names = ['one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten']
const tones = []
const steps = (wave.length - data) / 2 / samplesPerStep
for (let step = 0, from = null; step <= steps; step++) {
  const loud = isLoud(step)
  if (loud && from === null) from = step
  // A pause is longer than a tone's way through zero.
  if (!loud && from !== null && !isLoud(step + 1) && !isLoud(step + 2)) {
    tones.push({ text: names[tones.length % names.length], from: from * stepMs, to: step * stepMs })
    from = null
  }
}
console.error(`whisper_print_progress_callback: progress = 100%`)

const stamp = (ms) => new Date(ms).toISOString().slice(11, 23).replace('.', ',')
const segments = []
for (let index = 0; index < tones.length; index += 3) {
  const said = tones.slice(index, index + 3)
  const [from, to] = [said[0].from, said.at(-1).to]
  segments.push({
    offsets: { from, to },
    text: said.map(({ text }) => ` ${text}`).join(''),
    tokens: [
      { text: '[_BEG_]', offsets: { from, to: from } },
      ...said.flatMap((tone) => [
        { text: ` ${tone.text.slice(0, 2)}`, offsets: { from: tone.from, to: tone.from } },
        { text: tone.text.slice(2) || '.', offsets: { from: tone.from, to: tone.to } },
      ]),
      { text: `[_TT_${Math.round(to / 20)}]`, offsets: { from: to, to } },
    ],
  })
}
if (args.includes('-ojf')) writeFileSync(`${after('-of')}.json`, JSON.stringify({ result: { language: 'en' }, transcription: segments }))
writeFileSync(`${after('-of')}.srt`, segments.map(({ offsets, text }, index) => `${index + 1}\n${stamp(offsets.from)} --> ${stamp(offsets.to)}\n${text}\n\n`).join(''))
