import type { NoteAnswer, NoteQuestion } from '../../../bridge/script-records'

/** What the AI wants to know of the spots that the user has marked, one after the other. */
export interface OpenQuestions {
  readonly list: readonly NoteQuestion[]
  /** The one that is shown. */
  readonly at: number
  /** In the order chosen, by the question's id. */
  readonly chosen: Readonly<Record<string, readonly string[]>>
  readonly typed: Readonly<Record<string, string>>
}

export const askQuestions = (list: readonly NoteQuestion[]): OpenQuestions => ({ list, at: 0, chosen: {}, typed: {} })

export function toggleOption(questions: OpenQuestions, id: string, option: string): OpenQuestions {
  const before = questions.chosen[id] ?? []
  const chosen = before.includes(option) ? before.filter((each) => each !== option) : [...before, option]
  return { ...questions, chosen: { ...questions.chosen, [id]: chosen } }
}

/** Empty for a question that nobody has answered. */
export const answerTo = ({ chosen, typed }: OpenQuestions, { id }: NoteQuestion): string =>
  [...(chosen[id] ?? []), typed[id]?.trim()].filter(Boolean).join('; ')

export const givenAnswers = (questions: OpenQuestions): NoteAnswer[] =>
  questions.list.map((question) => ({ label: question.label, answer: answerTo(questions, question) })).filter(({ answer }) => answer !== '')
