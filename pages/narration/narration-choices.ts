// How scripts are written and spoken, whichever recording is open.

import type { NarrationLanguage, ScriptStyle } from '../../bridge/script-records'
import { oneOfOrDefault } from '../model/values'
import { readPageSetting, removePageSetting, writePageSetting } from '../shell/app-setting'
import { narrationEngines, ttsVoices, type NarrationEngine } from './voice/voices'

/**
 * The keys are also the list of valid styles: readChoices accepts a stored style only if it is one
 * of them.
 */
export const scriptStyles: Readonly<Record<ScriptStyle, { label: string; description: string }>> = {
  demo: { label: 'Friendly demo', description: 'Warm walkthrough, like the founder showing it' },
  problem: { label: 'Problem first', description: 'Each screen starts from the hassle it removes' },
  tour: { label: 'Quick tour', description: 'Brisk, one line per screen' },
  story: { label: 'Story', description: 'One person getting one job done, step by step' },
}

export const narrationLanguages: Readonly<Record<NarrationLanguage, string>> = { hi: 'Hindi', hinglish: 'Hinglish', en: 'English' }
/**
 * Keeps the order of the table, so Hindi comes first. The cast is needed because Object.entries
 * types its keys as plain strings.
 */
export const languageOptions = Object.entries(narrationLanguages).map(([value, label]) => ({ value: value as NarrationLanguage, label }))

export interface NarrationChoices {
  readonly style: ScriptStyle
  readonly engine: NarrationEngine
  /** Of script and voice. */
  readonly lang: NarrationLanguage
  /**
   * An id from the chosen engine's list. On reading, an id that is not in that list gives way to
   * the engine's first voice.
   */
  readonly voice: string
  readonly pace: number
}

/**
 * Typed by the names of the choices, so a new choice does not compile until it has a key here.
 * Changing a key loses what users have stored under it.
 */
const keys: Readonly<Record<keyof NarrationChoices, string>> = {
  style: 'wl.script.style', engine: 'wl.tts.engine', lang: 'wl.tts.lang', voice: 'wl.tts.voice', pace: 'wl.tts.pace',
}

const idsOf = <Id extends string>(table: Readonly<Record<Id, unknown>>) => Object.keys(table) as Id[]

export function readChoices(): NarrationChoices {
  // An earlier version kept a secret here.
  removePageSetting('wl.tts.apiKey')
  // Settled before the rest, because the engine decides which voices are valid.
  const engine = oneOfOrDefault(readPageSetting(keys.engine), idsOf(narrationEngines), 'sarvam')
  const voices = ttsVoices[engine].map(({ id }) => id)
  return {
    style: oneOfOrDefault(readPageSetting(keys.style), idsOf(scriptStyles), 'demo'),
    engine,
    lang: (readPageSetting(keys.lang) || 'hi') as NarrationLanguage,
    voice: oneOfOrDefault(readPageSetting(keys.voice), voices, voices[0]!),
    pace: Number(readPageSetting(keys.pace)) || 1,
  }
}

/**
 * Writes just the choices that are named and leaves the others as stored. Values are kept as text:
 * a pace of 1.25 becomes "1.25", and readChoices turns it back into a number.
 */
export function writeChoices(changes: Partial<NarrationChoices>): void {
  for (const [name, value] of Object.entries(changes)) writePageSetting(keys[name as keyof NarrationChoices], String(value))
}
