/*
 * Puts together the studio's script step: options and generate button, review questions, the
 * script field and the refining chat. The text lives in the work's draft, so typing, a generated
 * script and an applied proposal all meet there and come back through `script`. Generating runs in
 * `startScriptWriting`, whose progress, notice, error and questions are read from the writing
 * state. An applied proposal takes a further path: its changed stretch is remembered, and selected
 * once the field has the new text.
 */
import { SparkleIcon } from '@phosphor-icons/react'
import { useLayoutEffect, useRef, type KeyboardEvent } from 'react'
import { pressedKey } from '../../shell/shortcuts'
import { Button } from '../../shell/ui/button'
import { Textarea } from '../../shell/ui/fields'
import { Tip } from '../../shell/ui/tip'
import { AccessNotice } from '../access-notice'
import { Failure } from '../failure'
import { useNarration, useNarrationPanel, useNarrationWork, useTexts } from '../panel-context'
import { QuestionCard } from './question-card'
import { RefineChat } from './refine-chat'
import { changedRange } from './refine-script'
import { ScriptOptions } from './script-options'
import { startScriptWriting } from './script-writing'
import { useGrownField } from './use-grown-field'

/** The studio's first step: has the script written, or takes what the user writes. */
export function ScriptStep() {
  const { narration } = useNarrationPanel()
  const work = useNarration((state) => state.work)
  // Access that is not yet known counts as not refused, so the buttons work before the first
  // answer.
  const isRefused = useNarration(({ access }) => access?.ok === false)
  const { script, chat } = useNarrationWork(({ draft }) => draft)
  const { isWriting, error, progress, notice, questions } = useNarrationWork(({ writing }) => writing)
  const aiScript = useNarrationWork((state) => state.aiScript)
  const t = useTexts()
  const field = useRef<HTMLTextAreaElement>(null)
  // A ref and not state, since it only carries the range from `apply` to the layout effect and
  // must cause no render.
  const toSelect = useRef<[number, number] | null>(null)
  useGrownField(field, script)

  const isBlank = script.trim() === ''
  const write = () => void startScriptWriting(narration, work)
  const apply = (proposal: string) => {
    // Has to come before the replacement, while `script` is still the old text to compare with.
    toSelect.current = changedRange(script, proposal)
    work.replaceScript({ script: proposal })
  }
  const takeAiScript = ({ text, gender }: NonNullable<typeof aiScript>) => {
    work.replaceScript({ script: text, scriptGender: gender })
    field.current?.focus()
  }
  /** The field itself knows only what was typed. */
  const undo = (event: KeyboardEvent) => {
    const isUndo = pressedKey(event) === 'z' && (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey
    // The browser's own undo is held back only if the work had a script to take back; otherwise
    // the key keeps its usual effect on typed text.
    if (isUndo && work.takeBackScript()) event.preventDefault()
  }
  // Only once the new text stands in the field can it be selected there.
  useLayoutEffect(() => {
    // Runs on typed changes too, but only `apply` sets a range, so the cursor is left alone while
    // the user types.
    if (!toSelect.current || !field.current) return
    showRange(field.current, ...toSelect.current)
    // Cleared so that the next keystroke does not select the same stretch again.
    toSelect.current = null
  }, [script])

  return (
    <>
      {(isBlank || isWriting) && (
        <div className="grid grid-cols-1 gap-2">
          <ScriptOptions />
          <Tip text={t('script.generateHint')}>
            <Button size="lg" className="px-3" disabled={isWriting || isRefused} onClick={write}>
              <SparkleIcon size={16} weight="fill" className={isWriting ? 'animate-blink' : undefined} />
              {t(!isWriting ? 'script.generate' : progress ? 'script.working' : 'script.writing')}
            </Button>
          </Tip>
        </div>
      )}
      {(progress ?? notice) && <p role="status" className="text-xs leading-snug text-muted-foreground">{progress ?? notice}</p>}
      <AccessNotice />
      <Failure text={error} />
      {questions && <QuestionCard questions={questions} isWriting={isWriting} />}
      {aiScript && aiScript.text !== script.trim() && (
        <Tip text={t('script.useAiScriptHint')}>
          <Button variant="secondary" onClick={() => takeAiScript(aiScript)}>{t('script.useAiScript')}</Button>
        </Tip>
      )}
      <Textarea
        ref={field} aria-label={t('studio.steps.script')} placeholder={t('script.placeholder')} value={script}
        className="min-h-[140px] shrink-0 leading-relaxed"
        onChange={({ target }) => work.edit({ script: target.value })}
        onKeyDown={undo}
      />
      {(script !== '' || chat.length > 0) && (
        <section aria-label={t('script.refine')} className="grid gap-2">
          <h3 className="flex h-6 items-center justify-between text-[13px] font-semibold">
            {t('script.refine')}
            {!isBlank && !isWriting && (
              <Tip text={t('script.rewriteHint')}>
                <Button variant="ghost" size="sm" disabled={isRefused} onClick={write}>{t('script.rewrite')}</Button>
              </Tip>
            )}
          </h3>
          {!isBlank && !isWriting && <ScriptOptions />}
          <RefineChat onApply={apply} />
        </section>
      )}
      <Button variant="secondary" disabled={isBlank} className="self-end" onClick={() => narration.openStudio(2)}>{t('script.next')}</Button>
    </>
  )
}

/** Selects a stretch, with its first line a third of the way down. */
function showRange(field: HTMLTextAreaElement, start: number, end: number): void {
  // The browser's own scrolling is held back because the position is worked out below.
  field.focus({ preventScroll: true })
  field.setSelectionRange(start, end)
  // A field that holds only what comes before tells where the stretch begins.
  const before = field.cloneNode() as HTMLTextAreaElement
  before.value = field.value.slice(0, start)
  // With no height of its own, the copy's `scrollHeight` is that of its text and not of its box.
  Object.assign(before.style, { minHeight: '0', height: '0' })
  // Only an element in the document has a layout; beside the original it gets the same
  // surroundings and so wraps its lines alike.
  field.after(before)
  // If the text before takes 600 px and the field shows 300, it scrolls to 500 and the stretch
  // begins 100 px below the top edge. Near the start of the text the result is negative, which the
  // browser treats as 0.
  field.scrollTop = before.scrollHeight - field.clientHeight / 3
  before.remove()
}
