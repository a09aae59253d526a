/*
 * Draws the chat that writes a report, as a dialog over the page. The sheet holds what the chat
 * shares with the form, and one Conversation holds the talk itself. Header, Talk and ChatFooter
 * receive both objects and subscribe to the values they show, while taps and clicks go back as
 * calls on the conversation. The conversation's phase decides what Talk shows: the choice of type,
 * the severity, the chat, the draft or a solution. Once the sheet has its thanks, the footer and
 * the draft give way to them.
 */
import { XIcon } from '@phosphor-icons/react'
import { useEffect, useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { Button } from '../../shell/ui/button'
import { feedbackKindLabel, feedbackKinds, severities, severityLabels } from '../report-kinds'
import { ReportLayer } from '../report-layer'
import { useReport, type ReportSheet } from '../report-sheet'
import { Chip, Chips } from './chat-chips'
import { ChatFooter } from './chat-footer'
import { AssistantLine, ChatMessageBubble, KnownIssueCard, SparkleIcon, ThinkingDots } from './chat-lines'
import { Conversation, useConversation } from './conversation'
import { DraftPanel } from './draft-panel'

interface AssistantReportSheetProps {
  /** Everything that it shares with the form, and all that it can do to the report. Its `options.assist` is there. */
  sheet: ReportSheet
  /** The host's own control for the header. */
  projectSlot?: ReactNode
}

/** Writes the report in a short chat. It is there only while `isAssistantOpen`; what it began ends with it. */
export function AssistantReportSheet({ sheet, projectSlot }: AssistantReportSheetProps) {
  // The initializer runs once per mount, so redraws keep the same talk. A different `sheet` passed
  // later would not reach it.
  const [conversation] = useState(() => new Conversation(sheet))
  const thanks = useReport(sheet, (state) => state.thanks)
  // Whatever `start` answers is handed to React as the effect's cleanup, so it has to be a
  // function or nothing.
  useEffect(() => conversation.start(), [conversation])
  return (
    <ReportLayer>
      <div className="size-full animate-fade-in bg-black/50" onClick={() => conversation.close('closed')} />
      <div
        role="dialog"
        aria-modal
        aria-label="Describe your report with AI"
        className={[
          'absolute inset-y-0 right-0 flex w-110 max-w-full animate-[appear_0.2s_var(--ease-settle)] flex-col border-l bg-popover shadow-high [--from-x:24px] [&_button]:[--ring:var(--foreground)]',
          // On a narrow screen it comes from below.
          'max-[641px]:top-auto max-[641px]:max-h-[88vh] max-[641px]:w-full max-[641px]:rounded-t-2xl max-[641px]:border-l-0 max-[641px]:[--from-x:0] max-[641px]:[--from-y:24px]',
        ].join(' ')}
      >
        <Header sheet={sheet} conversation={conversation} projectSlot={projectSlot} />
        <Talk sheet={sheet} conversation={conversation} />
        {!thanks && <ChatFooter sheet={sheet} conversation={conversation} />}
      </div>
    </ReportLayer>
  )
}

/**
 * The objects are passed whole and each part selects from them, so a change redraws the parts that
 * read it and not the whole dialog.
 */
interface Parts { sheet: ReportSheet; conversation: Conversation }

function Header({ sheet, conversation, projectSlot }: Parts & { projectSlot: ReactNode }) {
  // Besides hiding the summary while the type is still open, the phase goes into the detail of
  // 'write_myself', for example "header, chat", which tells where the user left.
  const phase = useConversation(conversation, (state) => state.phase)
  const kind = useReport(sheet, (state) => state.kind)
  const severity = useReport(sheet, (state) => state.severity)
  // Severity counts for bugs only. For other kinds, or before one is picked, that entry is falsy
  // and the filter drops it, so no lone dot is left behind.
  const about = [feedbackKindLabel(kind), kind === 'BUG' && severity && severityLabels[severity]].filter(Boolean).join(' · ')
  return (
    <header className="flex items-start gap-2 border-b px-4 pt-4 pb-3">
      <div className="grid min-w-0 flex-1 gap-1">
        <h2 className="flex min-h-8 items-center gap-2 text-base font-semibold">
          <SparkleIcon size={16} />
          Describe it with AI
          <span className="rounded-full bg-accent-soft px-1.5 py-px text-[11px] font-medium text-accent-text">Beta</span>
        </h2>
        {phase !== 'type' && <p className="text-xs text-muted-foreground">{about}</p>}
        {projectSlot}
      </div>
      <Button variant="outline" size="sm" className="mt-0.5" aria-label="Write it myself instead" onClick={() => conversation.close('write_myself', `header, ${phase}`)}>
        Write it myself
      </Button>
      <Button variant="ghost" size="icon" aria-label="Close" className="-mr-1" onClick={() => conversation.close('closed')}>
        <XIcon size={17} />
      </Button>
    </header>
  )
}

/**
 * Offered only before the first message; the tapped text itself is handed to the conversation.
 */
const starters = ['Something on this page is broken', 'It did the wrong thing', 'I wish it could…']
/**
 * Counted in characters. A single option of 25 or more puts all of them in a column.
 */
const LONGEST_IN_A_ROW = 24

/** Everything that has been said, the newest at the bottom. */
function Talk({ sheet, conversation }: Parts) {
  // What is being typed concerns only its field.
  const { phase, messages, isThinking, options, knownIssue, solved, countdown } = useConversation(conversation, useShallow(({ composer: _, ...rest }) => rest))
  // The selector builds a new string each time, but strings compare by value, so an unchanged text
  // causes no redraw. It stays falsy until the report is sent.
  const thanks = useReport(sheet, (state) => state.thanks && `${feedbackKindLabel(state.kind)} sent. Thank you!`)
  // Marks the radio chip that is already chosen when the severity question is shown.
  const severity = useReport(sheet, (state) => state.severity)
  // A name of blanks only becomes an empty string, which `greet` treats like no name.
  const reporterName = sheet.options.reporter?.name?.trim()
  // Uses the first name and lowers the text's first letter, as it now follows the greeting: "Tell
  // me…" becomes "Hi Ada — tell me…". The text must not be empty, because its first character is
  // read.
  const greet = (text: string) => (reporterName ? `Hi ${reporterName.split(' ')[0]} — ${text[0].toLowerCase()}${text.slice(1)}` : text)
  const area = useRef<HTMLDivElement>(null)
  // A layout effect scrolls before the browser paints, so new lines don't first appear out of
  // view. The countdown is not among the dependencies: its ticks must not pull down a reader who
  // has scrolled up.
  useLayoutEffect(() => {
    // The browser limits this to the largest possible offset, which is the bottom.
    area.current!.scrollTop = area.current!.scrollHeight
  }, [messages, isThinking, phase, thanks])

  // It is the user's turn. Starters, the known issue and the answer options hang on this, so they
  // vanish while an answer is under way and can't be tapped twice for one question.
  const isWaiting = phase === 'chat' && !isThinking
  return (
    <div ref={area} className="flex min-h-0 flex-1 flex-col overflow-y-auto max-[641px]:min-h-45">
      <div className="mt-auto grid grid-cols-1 gap-3 p-4">
        {phase === 'type' && (
          <>
            <AssistantLine>{greet("What do you want to do? Pick one and I'll take it from there.")}</AssistantLine>
            <Chips role="group" aria-label="Type" takesFocus>
              {feedbackKinds.map((kind) => <Chip key={kind} onClick={() => conversation.pickKind(kind)}>{feedbackKindLabel(kind)}</Chip>)}
            </Chips>
          </>
        )}
        {phase === 'severity' && (
          <>
            <AssistantLine>How bad is it?</AssistantLine>
            <Chips role="radiogroup" aria-label="Severity" takesFocus>
              {severities.map((each) => (
                <Chip key={each} role="radio" aria-checked={each === severity} onClick={() => conversation.pickSeverity(each)}>{severityLabels[each]}</Chip>
              ))}
            </Chips>
          </>
        )}
        {isWaiting && !messages.length && (
          <>
            <AssistantLine>
              {greet('Tell me what went wrong in your own words. I can already see your screenshot and what you clicked, so skip the boring parts.')}
            </AssistantLine>
            <Chips>{starters.map((text) => <Chip key={text} onClick={() => conversation.tapStarter(text)}>{text}</Chip>)}</Chips>
          </>
        )}
        <div role="log" className="contents">
          {messages.map((message, index) => (
            <ChatMessageBubble
              key={index}
              message={message}
              reporterName={reporterName}
              draftNote={phase === 'draft' && index === messages.length - 1
                ? `Here's your report — ${countdown === null ? 'have a read.' : "I'll file it unless you want to change something."}`
                : undefined}
            />
          ))}
        </div>
        {isWaiting && knownIssue && <div className="ml-8"><KnownIssueCard issue={knownIssue} /></div>}
        {isWaiting && options.length > 0 && (
          <Chips isColumn={options.some((option) => option.length > LONGEST_IN_A_ROW)}>
            {options.map((option, index) => <Chip key={index} onClick={() => conversation.tapOption(option)}>{option}</Chip>)}
          </Chips>
        )}
        {isThinking && <ThinkingDots />}
        {phase === 'draft' && !thanks && <DraftPanel sheet={sheet} conversation={conversation} />}
        {phase === 'solved' && (
          <>
            <AssistantLine className="whitespace-pre-wrap">{solved}</AssistantLine>
            <p className="ml-8 text-xs text-muted-foreground">Nothing was filed — you are all set.</p>
          </>
        )}
        {thanks && <p role="status" className="py-6 text-center text-base font-semibold text-accent-text">{thanks}</p>}
      </div>
    </div>
  )
}
