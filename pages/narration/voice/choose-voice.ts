import { readPageSetting, writePageSetting } from '../../shell/app-setting'
import type { Narration } from '../narration'
import { voiceGender, voicesOfGender, type NarratorGender } from './voices'

/** Where the last voice of each gender is remembered. */
const keyOf = (gender: NarratorGender) => `wl.tts.voice.${gender}`

export function chooseVoice(narration: Narration, voice: string): void {
  narration.choose({ voice })
  writePageSetting(keyOf(voiceGender(narration.state.choices.engine, voice)), voice)
}

/** Takes the voice of that gender that spoke last. */
export function chooseGender(narration: Narration, gender: NarratorGender): void {
  const { engine, voice } = narration.state.choices
  const voices = voicesOfGender(engine, gender)
  if (voices.length === 0 || voiceGender(engine, voice) === gender) return
  const remembered = readPageSetting(keyOf(gender))
  chooseVoice(narration, (voices.find(({ id }) => id === remembered) ?? voices[0]!).id)
}
