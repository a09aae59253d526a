/*
 * Draws the foot of the chat by the phase of the conversation: nothing while type or severity is
 * being picked, a Done button once the matter is solved, and otherwise the attachments and the
 * message field, joined by the filing controls when there is a draft. Typing and clicks are passed
 * to the conversation, and the components draw themselves again from its store and the sheet's.
 * They hold no state of their own beyond a ref to the field.
 */
import { PaperPlaneRightIcon, StopIcon } from '@phosphor-icons/react'
import { useEffect, useRef, type KeyboardEvent } from 'react'
import { Button } from '../../shell/ui/button'
import { Textarea } from '../../shell/ui/fields'
import { useReport, type ReportSheet } from '../report-sheet'
import { AttachmentRow } from './attachment-row'
import { useConversation, type Conversation } from './conversation'

interface Props { sheet: ReportSheet; conversation: Conversation }

export function ChatFooter({ sheet, conversation }: Props) {
  const phase = useConversation(conversation, (state) => state.phase)
  // Hides the way back to the form until something has been said. Leaving that way carries the
  // reporter's words over into the form.
  const hasBegun = useConversation(conversation, (state) => state.messages.length > 0)
  // The hooks stand above this return because React needs the same hooks in the same order on each
  // render.
  if (phase === 'type' || phase === 'severity') return null
  return (
    <footer className="grid gap-2.5 border-t px-4 pt-3 pb-[max(0.75rem,env(safe-area-inset-bottom))]">
      {phase === 'solved'
        ? <Button autoFocus size="lg" onClick={() => sheet.close()}>Done</Button>
        : (
            <>
              <AttachmentRow sheet={sheet} conversation={conversation} />
              <Composer conversation={conversation} />
              {sheet.options.enclosures && <p className="text-xs text-muted-foreground">{sheet.options.enclosures}</p>}
              {phase === 'draft' && <Filing sheet={sheet} conversation={conversation} />}
            </>
          )}
      {phase === 'chat' && hasBegun && (
        <button
          type="button"
          onClick={() => conversation.close('write_myself', 'footer')}
          className="mx-auto rounded text-xs text-muted-foreground underline-offset-2 hover:text-foreground hover:underline"
        >
          Not getting it? Fill the form yourself →
        </button>
      )}
    </footer>
  )
}

function Composer({ conversation }: { conversation: Conversation }) {
  const text = useConversation(conversation, (state) => state.composer)
  const isThinking = useConversation(conversation, (state) => state.isThinking)
  const isDraft = useConversation(conversation, (state) => state.phase === 'draft')
  const field = useRef<HTMLTextAreaElement>(null)
  // It lost the keyboard to nobody when the turn began.
  useEffect(() => {
    // The field is disabled during a turn and so loses focus. It takes focus back only when
    // nothing else in the dialog has it, so a reporter who moved to another control stays there.
    // In the draft phase it claims nothing.
    const panel = field.current?.closest('[role=dialog]')
    if (!isThinking && !isDraft && !panel?.contains(document.activeElement)) field.current?.focus()
  }, [isThinking, isDraft])
  const onKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter goes on to make a new line. While an input method is composing, Enter accepts
    // the suggested characters and must not send a half-written message.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    // A held key repeats. The repeats are swallowed above, so they add no new lines, and they send
    // nothing either.
    if (!event.repeat) conversation.submitComposer()
  }
  // The button is disabled on the same conditions that `submitComposer` tests. The Enter key
  // doesn't pass through the button, so the test there is needed too.
  return (
    <div className="flex items-end gap-2">
      <Textarea
        ref={field}
        rows={1}
        value={text}
        disabled={isThinking}
        aria-label="Message"
        placeholder={isDraft ? 'Anything to change? Tell me here…' : 'Type your answer…'}
        onChange={(event) => conversation.compose(event.target.value)}
        onKeyDown={onKeyDown}
        className="field-sizing-content max-h-32 min-h-9 py-2"
      />
      <Button size="icon" aria-label="Send message" title="Send message" disabled={isThinking || !text.trim()} className="size-9" onClick={() => conversation.submitComposer()}>
        <PaperPlaneRightIcon size={17} weight="fill" />
      </Button>
    </div>
  )
}

function Filing({ sheet, conversation }: Props) {
  // Null means that no countdown runs, and the draft then waits for a click. While it runs, the
  // large button files at once, and `fileDraft` ends the countdown first so that the timer can't
  // file a second time.
  const countdown = useConversation(conversation, (state) => state.countdown)
  const issue = useConversation(conversation, (state) => state.knownIssue)
  const error = useReport(sheet, (state) => state.validationError)
  const isSending = useReport(sheet, (state) => state.work !== null)
  // A draft that the reporter has emptied can't be sent with the button.
  const isBlank = useReport(sheet, (state) => !state.description.trim())
  // The light bar grows for 3000 ms, the length of the conversation's `SECONDS_TO_STOP`, so the
  // two have to change together. It stays mounted while the number goes 3, 2, 1, and so runs
  // through once instead of starting anew each second.
  return (
    <>
      {error && <p role="alert" className="text-destructive-text">{error}</p>}
      {countdown === null
        ? (
            <Button size="lg" disabled={isSending || isBlank} onClick={() => conversation.fileDraft()}>
              {isSending ? 'Sending…' : issue ? `Add to #${issue.number}` : 'Send Report'}
            </Button>
          )
        : (
            <div className="flex gap-2">
              <Button size="lg" className="relative flex-1 overflow-hidden" onClick={() => conversation.fileDraft()}>
                <span aria-hidden className="absolute inset-0 origin-left bg-white/25 transition-transform duration-3000 ease-linear starting:scale-x-0" />
                <span className="tabular relative">Filing in {countdown}s…</span>
              </Button>
              <Button variant="outline" size="lg" aria-label="Stop — don't send" title="Stop — don't send" className="w-10 px-0" onClick={() => conversation.stopAutoFile('pressed stop')}>
                <StopIcon size={16} weight="fill" />
              </Button>
            </div>
          )}
    </>
  )
}
