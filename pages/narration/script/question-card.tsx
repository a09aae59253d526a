/*
 * Shows the question at position `at` with its option buttons and a free text field, and lets the
 * user go on, skip one or skip the rest. The questions come in as a prop and the card keeps no
 * state of its own: each click or keystroke stores a new `OpenQuestions` value in the work's
 * writing state. Going on from the last question, or skipping the rest, hands the answers given so
 * far to `runGenerate`, which clears the questions once it has a script.
 */
import { Button } from '../../shell/ui/button'
import { Textarea } from '../../shell/ui/fields'
import { useNarration, useNarrationPanel, useTexts } from '../panel-context'
import { formatMinSec } from '../wording'
import { answerTo, givenAnswers, toggleOption, type OpenQuestions } from './open-questions'
import { runGenerate } from './script-writing'

/** One question about a marked spot at a time. The last answer has the script written. */
export function QuestionCard({ questions, isWriting }: { questions: OpenQuestions; isWriting: boolean }) {
  const { narration } = useNarrationPanel()
  const work = useNarration((state) => state.work)
  const t = useTexts()
  const { list, at, chosen, typed } = questions
  // The list must not be empty. `at` starts at 0 and `goOn` raises it only while a later question
  // exists, so the index stays within the list.
  const question = list[at]!
  const isLast = at === list.length - 1
  const isAnswered = answerTo(questions, question) !== ''

  const change = (changes: Partial<OpenQuestions>) => work.setWriting({ questions: { ...questions, ...changes } })
  // Unanswered questions drop out in `givenAnswers`, so a skipped one needs no mark: with three
  // questions and only the second answered, one note answer is sent.
  const write = () => void runGenerate(narration, work, { noteAnswers: givenAnswers(questions) })
  // The main button and the skip button share this, as skipping differs only in its label. What
  // was already chosen or typed is kept and still sent.
  const goOn = () => (isLast ? write() : change({ at: at + 1 }))

  return (
    <section aria-label={question.question} className="grid gap-3 rounded-xl border p-3.5">
      <p className="text-xs text-muted-foreground tabular">
        {list.length > 1 && t('script.questionOf', { number: at + 1, count: list.length })}
        {formatMinSec(question.tMs / 1000)}
      </p>
      <h3 className="-mt-1.5 leading-snug font-medium">{question.question}</h3>
      {question.options.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {question.options.map((option) => {
            const isChosen = chosen[question.id]?.includes(option) ?? false
            return (
              <Button
                key={option} size="sm" variant={isChosen ? 'default' : 'secondary'} aria-pressed={isChosen}
                className="h-auto min-h-7 py-1 text-left whitespace-normal"
                onClick={() => change(toggleOption(questions, question.id, option))}
              >
                {isChosen && '✓ '}{option}
              </Button>
            )
          })}
        </div>
      )}
      <Textarea
        key={question.id} rows={2} aria-label={t('script.ownWords')} placeholder={t('script.ownWords')} value={typed[question.id] ?? ''}
        onChange={({ target }) => change({ typed: { ...typed, [question.id]: target.value } })}
      />
      <div className="flex flex-wrap items-center gap-1.5">
        <Button size="sm" disabled={isWriting} onClick={goOn}>
          {t(isWriting ? 'script.writingShort' : isLast ? 'script.writeScript' : 'script.nextQuestion')}
        </Button>
        <Button size="sm" variant="ghost" disabled={isWriting} onClick={goOn}>{t(!isAnswered && !isLast ? 'script.skipThis' : 'script.skip')}</Button>
        {list.length > 1 && !isLast && (
          <Button size="sm" variant="ghost" disabled={isWriting} onClick={write}>{t('script.skipRest')}</Button>
        )}
      </div>
    </section>
  )
}
