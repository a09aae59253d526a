// The voices that speak a script. Their ids are the voice service's own names.

export type NarratorGender = 'male' | 'female'

interface Voice {
  readonly id: string
  /** Its end tells the gender. */
  readonly label: string
}

/**
 * Both tables below are keyed by this type, so a new engine does not compile until it has a name
 * and voices.
 */
export type NarrationEngine = 'sarvam'

export const narrationEngines: Readonly<Record<NarrationEngine, string>> = { sarvam: 'Sarvam AI · cloud · native Hinglish' }

/**
 * 'Ritu' with 'F' gives the id 'ritu' and the label 'Ritu (F)'.
 */
const voice = (name: string, mark: 'F' | 'M'): Voice => ({ id: name.toLowerCase(), label: `${name} (${mark})` })

/**
 * The order counts: `chooseGender` takes the first voice of a gender when none is remembered, here
 * Ritu or Aditya.
 */
export const ttsVoices: Readonly<Record<NarrationEngine, readonly Voice[]>> = {
  sarvam: [
    ...['Ritu', 'Priya', 'Neha', 'Pooja', 'Simran', 'Kavya'].map((name) => voice(name, 'F')),
    ...['Aditya', 'Rahul', 'Rohan', 'Amit', 'Dev', 'Varun'].map((name) => voice(name, 'M')),
  ],
}

const labelOf = (engine: NarrationEngine, id: string) => ttsVoices[engine].find((each) => each.id === id)?.label

export function voiceGender(engine: NarrationEngine, id: string): NarratorGender {
  const label = labelOf(engine, id)?.toLowerCase() ?? ''
  // 'female' contains 'male', so it is ruled out first. An unknown id has an empty label and
  // counts as female.
  return !label.includes('female') && (label.includes('(m)') || label.includes('male')) ? 'male' : 'female'
}

/**
 * 'Ritu (F)' becomes 'Ritu', and an unknown id is shown as it is.
 */
export const voiceDisplayName = (engine: NarrationEngine, id: string): string =>
  (labelOf(engine, id) ?? id).replace(/ \((m|f|male|female)\)$/i, '')

export const voicesOfGender = (engine: NarrationEngine, gender: NarratorGender): readonly Voice[] =>
  ttsVoices[engine].filter(({ id }) => voiceGender(engine, id) === gender)
