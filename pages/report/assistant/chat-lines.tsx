/*
 * Draws the lines of the talk: bubbles for both sides, the card of a known issue, and the dots
 * shown during a wait. A message is sorted by role first and then by kind. The reporter's words
 * and the drafts appear as plain text with their line breaks, while the assistant's other messages
 * are rendered as Markdown in the widget's theme.
 */
import { SparkleIcon as Sparkle, UserIcon } from '@phosphor-icons/react'
import type { ReactNode } from 'react'
import type { AssistMessage } from '../../../bridge/report-records'
import { classes } from '../../shell/ui/classes'
import { MarkdownText } from '../markdown-text'
import { useWidgetTheme } from '../report-layer'
import { initialsOf } from '../reporter-chip'
import type { OfferedIssue } from './conversation'

/** The assistant's mark. */
export const SparkleIcon = ({ size }: { size: number }) => <Sparkle size={size} weight="fill" className="shrink-0 text-accent-text" />

/** `reporter`: the initials, or empty for a nameless one; without it the assistant's. */
function ChatAvatar({ reporter }: { reporter?: string }) {
  // Compares with undefined instead of testing for a falsy value, because an empty string stands
  // for a nameless reporter. That one falls through to the person icon below and must not get the
  // assistant's mark.
  const isAssistant = reporter === undefined
  return (
    <span
      aria-hidden
      className={classes(
        'grid size-6 shrink-0 place-items-center rounded-full text-[10px] font-semibold',
        isAssistant ? 'bg-accent-soft ring-1 ring-accent/50' : 'bg-muted text-muted-foreground',
      )}
    >
      {isAssistant ? <SparkleIcon size={13} /> : reporter || <UserIcon size={13} />}
    </span>
  )
}

/**
 * A flex item won't shrink below its content by default. `min-w-0` together with `wrap-anywhere`
 * lets a long address or log line break inside the bubble instead of widening the row.
 */
const bubble = 'max-w-[82%] min-w-0 rounded-2xl px-3 py-2 leading-normal wrap-anywhere select-text'

export function AssistantLine({ children, className }: { children: ReactNode; className?: string }) {
  return (
    <div className="flex items-start gap-2">
      <ChatAvatar />
      <div className={classes(bubble, 'rounded-tl-md bg-muted', className)}>{children}</div>
    </div>
  )
}

interface ChatMessageBubbleProps {
  message: AssistMessage
  reporterName: string | null | undefined
  /** Says what stands below, in place of an older draft's text. */
  draftNote?: string
}

export function ChatMessageBubble({ message: { role, content, kind }, reporterName, draftNote }: ChatMessageBubbleProps) {
  // Called before the branches so that the hook runs on each render, although only the Markdown
  // branch uses the theme.
  const theme = useWidgetTheme()
  if (role === 'user') {
    return (
      <div className="flex flex-row-reverse items-start gap-2">
        <ChatAvatar reporter={initialsOf(reporterName)} />
        <div className={classes(bubble, 'rounded-tr-md bg-accent whitespace-pre-wrap text-accent-foreground selection:bg-accent-foreground selection:text-accent')}>{content}</div>
      </div>
    )
  }
  if (kind !== 'report') return <AssistantLine><MarkdownText text={content} theme={theme} /></AssistantLine>
  // An empty note counts as none, and the draft's text is shown.
  if (draftNote) return <AssistantLine>{draftNote}</AssistantLine>
  // The draft scrolls inside its box once it is taller than the limit. The tab stop lets keyboard
  // users reach the box and scroll it.
  return (
    <AssistantLine className="border border-accent/40">
      <p className="text-xs font-medium text-muted-foreground">Draft so far</p>
      <p tabIndex={0} className="max-h-40 overflow-y-auto whitespace-pre-wrap">{content}</p>
    </AssistantLine>
  )
}

/** The issue that the report goes onto. `isFull`: with what becomes of the report there. */
export function KnownIssueCard({ issue: { kind, number, title, status }, isFull = false }: { issue: OfferedIssue; isFull?: boolean }) {
  // Kind and size together choose the heading. A related issue 12 reads "Connected to #12" in the
  // small card, while the full card says "Your request goes onto this issue" and puts number and
  // title on a line of their own. The status is shown for duplicates only, and only when there is
  // one.
  const isRelated = kind === 'related'
  const heading = isFull
    ? (isRelated ? 'Your request goes onto this issue' : 'Our team is already on this')
    : (isRelated ? `Connected to #${number}` : `Our team is already on #${number}`)
  return (
    <div className="grid gap-1 rounded-lg border border-warning/40 bg-warning/10 px-3 py-2 wrap-anywhere select-text">
      <p className="font-medium text-warning">{heading}</p>
      {isFull && <p>#{number} {title}</p>}
      {!isRelated && status && <p className="text-xs text-muted-foreground">{status}</p>}
      {isFull && (
        <p className="text-xs text-muted-foreground">
          {isRelated
            ? 'Added as a separate request on it, not a repeat — the team sees both.'
            : 'Your details will be added to it instead of opening a new issue.'}
        </p>
      )}
    </div>
  )
}

/**
 * The dots start 0, 0.2 and 0.4 seconds late, so the blink travels from left to right. The status
 * role lets a screen reader announce the wait, since the dots have no text.
 */
export function ThinkingDots() {
  return (
    <div className="flex items-start gap-2">
      <ChatAvatar />
      <div role="status" aria-label="Thinking" className="flex h-9 items-center gap-1 rounded-2xl rounded-tl-md bg-muted px-3.5">
        {[0, 1, 2].map((dot) => <span key={dot} style={{ animationDelay: `${dot * 0.2}s` }} className="size-1.5 animate-blink rounded-full bg-muted-foreground" />)}
      </div>
    </div>
  )
}
