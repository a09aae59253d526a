/*
 * Recognises a typed "yes" to the assistant's summary: one function tests the question, the other
 * the answer. The conversation needs both to hold before a typed answer may lead to a draft that
 * files itself.
 */
import type { AssistMessage } from '../../../bridge/report-records'

export const YES_THATS_IT = "Yes, that's it"

const restatement = /^so,?\s+you['’]?re\s+saying\b/i
const rightQuestions = [
  'is that right', 'is that correct', 'did i get that right', 'did i get it right', 'have i got that right', 'have i got it right',
]

/** Whether the assistant has just said what it understood, and asks if that is so. */
export function isConfirmationPrompt(messages: readonly AssistMessage[], options: readonly string[]): boolean {
  if (options.includes(YES_THATS_IT)) return true
  const last = messages.findLast(({ role }) => role === 'assistant')
  if (!last || last.kind === 'report') return false
  const text = last.content.trim()
  // "Is that right ?" becomes "is that right", which the list can match at the end of a longer
  // message.
  const ending = text.replace(/\?$/, '').trimEnd().toLowerCase()
  return restatement.test(text) || rightQuestions.some((question) => ending.endsWith(question))
}

/**
 * Anchored at both ends, so "Yes!!" passes and "yes, but only on my phone" doesn't. The `u` flag
 * makes the emoji count as one character inside the brackets.
 */
const yes = new RegExp(`^(?:${[
  'y|ya|yah|yes|yess|yeah|yep|yup|ok|okay|sure|correct|right|exactly|confirm|confirmed',
  "(?:yes,?\\s+)?that['’]?s\\s+(?:it|right)|that['’]?s\\s+correct",
  'haan|han|ha|ho|hmm\\s+yes|👍',
].join('|')})[\\s.!👍]*$`, 'iu')

export const isAffirmative = (answer: string) => yes.test(answer.trim())
