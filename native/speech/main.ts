// The speech program: turns a sound file into sentences with timed words. It is called as the command-line tool of
// whisper.cpp is and answers as that does, so that either can take the other's place.

import { readFileSync, writeFileSync } from 'node:fs'
import { constants, setPriority } from 'node:os'
import { parseArgs } from 'node:util'
import { errorText } from '../../bridge/error-text'
import { quietParts } from './quiet-parts'
import { recogniser } from './recogniser'
import { sentencesOf, type SpokenWord } from './sentences'
import { readWaveFile, SAMPLE_RATE } from './wave-file'
import { subtitlesOf, transcriptionOf } from './whisper-output'

const options = {
  model: { type: 'string', short: 'm' },
  file: { type: 'string', short: 'f' },
  'output-file': { type: 'string' },
  language: { type: 'string', short: 'l', default: 'auto' },
  threads: { type: 'string', short: 't' },
  'output-srt': { type: 'boolean' },
  'output-json-full': { type: 'boolean' },
  'print-progress': { type: 'boolean' },
  'no-prints': { type: 'boolean' },
} as const

/** Some of its short names have several letters. */
const longNames: Readonly<Record<string, string>> = {
  '-of': '--output-file', '-osrt': '--output-srt', '-ojf': '--output-json-full', '-pp': '--print-progress', '-np': '--no-prints',
}

async function main(): Promise<void> {
  // Whoever goes on to record meanwhile must not lose pictures.
  setPriority(constants.priority.PRIORITY_BELOW_NORMAL)
  const { values } = parseArgs({ args: process.argv.slice(2).map((arg) => longNames[arg] ?? arg), options })
  const { model, file, language } = values
  if (!model || !file) throw new Error('A model (-m) and a sound file (-f) are needed')
  const sound = readWaveFile(readFileSync(file))
  const recognise = recogniser(model, language, Number(values.threads) || undefined)

  // An hour's work is for nobody when whoever asked for it has gone.
  const asker = process.ppid
  const words: SpokenWord[] = []
  for (const { start, end, isSilent } of quietParts(sound)) {
    if (process.ppid !== asker) return
    if (!isSilent) words.push(...await recognise(sound.subarray(start, end), (start / SAMPLE_RATE) * 1000))
    if (values['print-progress']) console.error(`whisper_print_progress_callback: progress = ${Math.round((end / sound.length) * 100)}%`)
  }

  const sentences = sentencesOf(words)
  const target = values['output-file'] ?? file
  if (values['output-srt']) writeFileSync(`${target}.srt`, subtitlesOf(sentences))
  if (values['output-json-full']) writeFileSync(`${target}.json`, JSON.stringify(transcriptionOf(sentences), null, 2))
  if (!values['no-prints']) for (const { text } of sentences) console.log(text)
}

// The model's threads would keep the process alive.
main().then(() => process.exit(0), (error) => {
  console.error(`error: ${errorText(error)}`)
  process.exit(1)
})
