/*
 * Lists the chat about the open recording's script, offers an apply button beside each proposal
 * that differs from the current script, and holds the field for the next wish. The typed text, the
 * waiting flag and the error live in the work's refining state and the messages in its draft, so
 * they outlast this component. `sendRefinement` changes all of them, while applying a proposal is
 * left to the caller through `onApply`.
 */
import { PaperPlaneRightIcon } from '@phosphor-icons/react'
import { useEffect, useRef, type KeyboardEvent } from 'react'
import { Button } from '../../shell/ui/button'
import { classes } from '../../shell/ui/classes'
import { Textarea } from '../../shell/ui/fields'
import { Tip } from '../../shell/ui/tip'
import { useNarration, useNarrationPanel, useNarrationWork, useTexts } from '../panel-context'
import { sendRefinement } from './refine-script'
import { Failure } from '../failure'

/** Talks the script over with the AI. Its proposals are taken one by one. */
export function RefineChat({ onApply }: { onApply: (script: string) => void }) {
  const { narration } = useNarrationPanel()
  const work = useNarration((state) => state.work)
  const { script, chat } = useNarrationWork(({ draft }) => draft)
  const { input, isWaiting, error } = useNarrationWork(({ refining }) => refining)
  const t = useTexts()
  // An empty last item of the list serves as the mark to scroll to, so a new message or the
  // waiting line comes into view.
  const end = useRef<HTMLLIElement>(null)
  useEffect(() => {
    // Newer engines answer a promise, which is no way to end an effect.
    void end.current?.scrollIntoView({ block: 'nearest' })
  }, [chat, isWaiting])

  // Enter gets here even while the button is disabled. That does no harm, since `sendRefinement`
  // returns at once when the input is blank or a reply is still awaited.
  const send = () => void sendRefinement(narration, work)
  const sendOnEnter = (event: KeyboardEvent) => {
    // Shift+Enter stays a line break, and an Enter that confirms a composed character, as in
    // Japanese input, must not send the half-written wish.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    // Without this the same Enter would also put a line break into the field.
    event.preventDefault()
    send()
  }
  return (
    <>
      {(chat.length > 0 || isWaiting) && (
        <ol aria-live="polite" className="flex max-h-64 flex-col gap-2 overflow-y-auto">
          {chat.map(({ role, content, script: proposal }, place) => (
            <li
              key={place}
              className={classes(
                'max-w-[88%] rounded-xl px-3 py-2 leading-snug break-words whitespace-pre-wrap select-text',
                role === 'user' ? 'self-end bg-accent-soft' : 'self-start bg-muted',
              )}
            >
              {content}
              {proposal && proposal !== script && (
                <Button variant="outline" size="sm" className={classes('flex', content && 'mt-2')} onClick={() => onApply(proposal)}>{t('script.apply')}</Button>
              )}
            </li>
          ))}
          {isWaiting && <li className="self-start rounded-xl bg-muted px-3 py-2 text-muted-foreground">{t('script.thinking')}</li>}
          <li ref={end} aria-hidden className="-mt-2" />
        </ol>
      )}
      <Failure text={error} />
      <div className="relative">
        <Textarea
          rows={2} className="pr-11" aria-label={t('script.wish')} placeholder={t('script.wish')} value={input}
          onChange={({ target }) => work.setRefining({ input: target.value })} onKeyDown={sendOnEnter}
        />
        <Tip text={t('script.sendHint')}>
          <Button size="icon" className="absolute right-1.5 bottom-3 size-7" aria-label={t('script.send')} disabled={isWaiting || input.trim() === ''} onClick={send}>
            <PaperPlaneRightIcon size={14} weight="fill" />
          </Button>
        </Tip>
      </div>
    </>
  )
}
