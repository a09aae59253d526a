/*
 * Leads one talk through its phases and keeps its state in a Zustand store. What the reporter says
 * is added to the messages, `takeTurn` sends the whole list through the sheet's `assist` option,
 * and `take` turns the reply into a question, a draft, a solved ending or a return to the form.
 * Description, severity and attachments stay with the sheet, which is read afresh for each
 * request. Events gather along the way and leave with the next turn or when the talk ends. `start`
 * ties the talk to the sheet, and the function it returns must be called to untie it.
 */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { AssistEvent, AssistMessage, AssistReply, FeedbackKind, SimilarIssueMatch } from '../../../bridge/report-records'
import type { ReportSeverity } from '../report-options'
import type { ReportAttachmentFile, ReportSheet, Screenshot } from '../report-sheet'
import { isAffirmative, isConfirmationPrompt, YES_THATS_IT } from './confirmation'
import { keepRecentScreenshots, selectReadableFiles } from './readable-attachments'

/**
 * A reply brings the two sorts of match in separate fields, so `take` adds the kind to tell them
 * apart afterwards.
 */
export type OfferedIssue = SimilarIssueMatch & { kind: 'duplicate' | 'related' }

export interface ConversationState {
  readonly phase: 'type' | 'severity' | 'chat' | 'draft' | 'solved'
  readonly messages: readonly AssistMessage[]
  /** Typed, and not sent yet. */
  readonly composer: string
  readonly isThinking: boolean
  /** Ready answers to the last question. */
  readonly options: readonly string[]
  readonly knownIssue: OfferedIssue | null
  readonly solved: string
  /** Seconds until the draft is filed by itself. */
  readonly countdown: number | null
}

const UNAVAILABLE = 'The assistant is unavailable — write your report below and send it as normal.'
const NOTHING_TO_ADD = 'The assistant had nothing to add — write your report below and send it as normal.'
const SECONDS_TO_STOP = 3

/** One talk with the assistant, from the opening of its sheet to the end of it. Nothing that comes later changes anything. */
export class Conversation {
  readonly store
  private conversationId: string | null = null
  /** As it came, before the reporter changed it. */
  private lastDraft: string | null = null
  /**
   * Events not sent yet, in the order they happened. Senders take them out with `splice(0)`, so
   * none goes out twice.
   */
  private events: AssistEvent[] = []
  /** What stands in the form is the first message. */
  private readonly continuesForm: boolean
  private timer = 0
  private isOver = false

  constructor(private readonly report: ReportSheet) {
    // Has to be set before the store is created, because the first state is computed from it at
    // once. If the type was already picked, the description becomes the first message. If not, it
    // is put into the message field for the reporter to send.
    this.continuesForm = report.state.typePicked
    this.store = createStore<ConversationState>(() => ({
      phase: !this.continuesForm ? 'type' : this.needsSeverity ? 'severity' : 'chat',
      messages: [], composer: this.continuesForm ? '' : report.state.description, isThinking: false, options: [], knownIssue: null, solved: '', countdown: null,
    }))
  }

  /** Goes on from what stands in the form. The answered function ends it. */
  start(): () => void {
    // If a bug still lacks its severity, the phase is not 'chat' yet, and `pickSeverity` sends the
    // description later.
    if (this.state.phase === 'chat') this.tellDescription()
    const unsubscribe = this.report.store.subscribe((now, before) => {
      // A report that is being sent or has been sent ends the countdown without logging a stop,
      // since nobody objected.
      if (now.work || now.thanks) this.endCountdown()
      // Catches attachment changes that don't come through this class. After `addFiles` and the
      // remove methods it finds the countdown already over and logs nothing more.
      if (now.screenshots !== before.screenshots || now.files !== before.files) this.stopAutoFile('changed attachments')
    })
    // A solved matter leaves no text behind in the form. Otherwise closing keeps the words that no
    // draft has taken up.
    this.report.beforeClose = () => (this.state.phase === 'solved' ? this.report.setDescription('') : this.report.addMissingLines(this.unusedWords()))
    return () => {
      this.report.beforeClose = null
      // A reply may still be on its way. `takeTurn` looks at this flag after waiting and drops the
      // reply.
      this.isOver = true
      this.endCountdown()
      unsubscribe()
    }
  }

  get state(): ConversationState {
    return this.store.getState()
  }

  private set(changes: Partial<ConversationState>): void {
    this.store.setState(changes)
  }

  private log(type: string, detail?: string): void {
    this.events.push({ type, at: Date.now(), ...(detail !== undefined && { detail }) })
  }

  private get needsSeverity(): boolean {
    // Asked for bugs only. A draft without a needed severity doesn't start the countdown either.
    return this.report.state.kind === 'BUG' && !this.report.state.severity
  }

  // Before the talk.

  pickKind(kind: FeedbackKind): void {
    this.report.pickKind(kind)
    this.set({ phase: this.needsSeverity ? 'severity' : 'chat' })
  }

  pickSeverity(severity: ReportSeverity): void {
    this.report.setSeverity(severity)
    this.set({ phase: 'chat' })
    if (this.continuesForm) this.tellDescription()
  }

  private tellDescription(): void {
    const content = this.report.state.description.trim()
    // With a blank description nothing is sent, and the chat waits for the first message.
    if (content) void this.takeTurn([{ role: 'user', content }])
  }

  // The talk.

  compose(composer: string): void {
    this.stopAutoFile('typing a change')
    this.set({ composer })
  }

  submitComposer(): void {
    const { composer, messages, options, isThinking } = this.state
    if (isThinking || !composer.trim()) return
    // Emptied before the turn begins. Text left here would keep a confirmed draft from counting
    // down and would be counted a second time among the unused words. The messages and options
    // were read before this, as `takeTurn` clears the options that the confirmation test needs.
    this.set({ composer: '' })
    this.say(composer, isConfirmationPrompt(messages, options) && isAffirmative(composer))
  }

  tapStarter(text: string): void {
    this.log('starter_tap', text)
    this.say(text)
  }

  tapOption(text: string): void {
    this.log('option_tap', text)
    // Tapping this one option is a confirmation by itself, while the other options are ordinary
    // answers.
    this.say(text, text === YES_THATS_IT)
  }

  /** `confirms`: the draft that this brings is filed by itself unless the reporter objects. */
  private say(text: string, confirms = false): void {
    const content = text.trim()
    if (!content || this.state.isThinking) return
    const said = this.state.phase === 'draft' ? this.leaveDraft() : this.state.messages
    void this.takeTurn([...said, { role: 'user', content }], confirms)
  }

  /** The assistant sees what the reporter made of its draft. */
  private leaveDraft(): AssistMessage[] {
    const { messages } = this.state
    const draft = this.report.state.description.trim()
    this.log('keep_chatting', this.isDraftEdited ? 'after editing' : undefined)
    this.set({ phase: 'chat' })
    // Only the newest draft is replaced by the text as it now stands in the form, in a copy of the
    // list. If the reporter has emptied the form, the assistant's own wording stays.
    const last = messages.findLastIndex(({ kind }) => kind === 'report')
    return messages.map((message, index) => (index === last && draft ? { ...message, content: draft } : message))
  }

  private get isDraftEdited(): boolean {
    // Both sides are trimmed, so added blank space at the ends doesn't count as an edit.
    return this.report.state.description.trim() !== this.lastDraft?.trim()
  }

  private async takeTurn(messages: readonly AssistMessage[], confirms = false): Promise<void> {
    this.endCountdown()
    this.set({ messages, options: [], isThinking: true })
    // Taken out before the wait, so that events logged meanwhile collect for the next sending. If
    // the turn fails, these go back in front of the newer ones and the order in time holds.
    const events = this.events.splice(0)
    const reply = await this.ask(messages, events)
    if (this.isOver) return
    this.set({ isThinking: false })
    // Any `degraded` other than null ends the talk, even an empty string, which then gets the
    // general notice.
    if (!reply || reply.degraded !== null) {
      this.events.unshift(...events)
      return this.giveUp(reply?.degraded || UNAVAILABLE, reply?.retryable)
    }
    this.take(reply, confirms)
  }

  /** Null when there is no answer. */
  private async ask(messages: readonly AssistMessage[], events: AssistEvent[]): Promise<AssistReply | null> {
    const { screenshots, files, kind } = this.report.state
    const seen = keepRecentScreenshots(screenshots)
    const read = selectReadableFiles(files)
    // The `await` matters: without it a rejected promise would leave this function uncaught
    // instead of becoming null.
    try {
      return await this.report.options.assist!({
        messages: [...messages],
        conversationId: this.conversationId,
        screenshots: seen.map(({ dataUrl }) => dataUrl),
        ...(read.length > 0 && { files: read.map(({ file, content }) => ({ name: file.name, content })) }),
        context: {
          ...this.report.options.assistContext,
          reportType: kind,
          imageSources: seen.map(({ isPageShot }) => (isPageShot ? 'page' : 'attached')),
          canReportWrenlow: false,
        },
        ...(events.length > 0 && { events }),
      })
    } catch {
      return null
    }
  }

  private take({ conversationId, duplicate, related, solved, report, question, options = [] }: AssistReply, confirms: boolean): void {
    // A reply without an id leaves the earlier one in force.
    if (conversationId) {
      this.conversationId = conversationId
      this.report.setConversation(conversationId)
    }
    // A duplicate wins if both are given. The result is set on each usable reply, null included,
    // so a match from an earlier turn doesn't linger. Both stores get the same value.
    const knownIssue: OfferedIssue | null = duplicate ? { ...duplicate, kind: 'duplicate' } : related ? { ...related, kind: 'related' } : null
    this.set({ knownIssue })
    this.report.setKnownIssue(knownIssue)

    const { messages } = this.state
    // The first that is present wins: solved, then draft, then question. A reply with none of them
    // ends the talk.
    if (solved) this.set({ solved, phase: 'solved' })
    else if (report) {
      // The sheet gets the text before the phase changes, because the draft panel shows the
      // sheet's description. The countdown below needs a confirmed summary, no known issue, no
      // missing severity and an empty message field.
      this.report.setDescription(report)
      this.lastDraft = report
      this.log('draft_shown')
      this.set({ messages: [...messages, { role: 'assistant', content: report, kind: 'report' }], phase: 'draft' })
      // Whoever has begun to write something else is not done.
      if (confirms && !knownIssue && !this.needsSeverity && !this.state.composer.trim()) this.countDown(SECONDS_TO_STOP)
    } else if (question) this.set({ messages: [...messages, { role: 'assistant', content: question }], options })
    else this.giveUp(NOTHING_TO_ADD)
  }

  // What goes with the report.

  addFiles(files: readonly File[]): void {
    this.stopAutoFile('changed attachments')
    // Two pictures and a log file are logged as `image_added` with "2" and `file_added` with "1".
    const images = files.filter(({ type }) => type.startsWith('image/')).length
    if (images) this.log('image_added', String(images))
    if (images < files.length) this.log('file_added', String(files.length - images))
    void this.report.addFiles(files)
  }

  removeImage(image: Screenshot): void {
    this.stopAutoFile('changed attachments')
    this.log('image_removed', image.isPageShot ? 'page capture' : 'attached')
    this.report.removeScreenshot(image)
  }

  removeFile(file: ReportAttachmentFile, isRead: boolean): void {
    this.stopAutoFile('changed attachments')
    this.log('file_removed', isRead ? 'read' : 'not read')
    this.report.removeFile(file)
  }

  // The draft.

  private countDown(countdown: number): void {
    this.set({ countdown })
    // Each step sets the timer for the next. From 3 it shows 3, 2 and 1 for a second each and
    // files after the third second. Only one timer is pending at a time, so clearing the latest
    // stops the whole chain.
    this.timer = window.setTimeout(() => (countdown > 1 ? this.countDown(countdown - 1) : this.fileDraft({ isAutomatic: true })), 1000)
  }

  private endCountdown(): void {
    clearTimeout(this.timer)
    if (this.state.countdown !== null) this.set({ countdown: null })
  }

  stopAutoFile(reason: 'typing a change' | 'edited the draft' | 'changed attachments' | 'pressed stop'): void {
    // Lets callers call this on each keystroke: without a running countdown nothing changes and
    // nothing is logged.
    if (this.state.countdown === null) return
    this.endCountdown()
    this.log('auto_file_stopped', reason)
  }

  editDraft(text: string): void {
    this.stopAutoFile('edited the draft')
    this.report.setDescription(text)
  }

  fileDraft({ isAutomatic = false } = {}): void {
    // The order counts. The timer is stopped so that it can't file again, and the event is logged
    // before the flush so that it goes out with the others.
    this.endCountdown()
    this.log('draft_sent', isAutomatic ? 'auto-filed' : this.isDraftEdited ? 'edited' : 'as drafted')
    this.flushEvents()
    void this.report.send({ skipSimilar: true })
  }

  // The end.

  /** Back to the form. */
  close(event: 'closed' | 'write_myself', detail?: string): void {
    // Logged before `leave`, which flushes the events.
    this.log(event, detail)
    this.leave()
    this.report.closeAssistant()
  }

  private giveUp(notice: string, retryable = false): void {
    this.leave()
    this.report.degrade(notice, { retryable })
  }

  private leave(): void {
    this.flushEvents()
    this.report.addMissingLines(this.unusedWords())
  }

  /** What the reporter wrote that no draft has taken up. */
  private unusedWords(): string[] {
    const { messages, composer } = this.state
    // Without a draft the index is -1, so the slice starts at 0 and takes all messages. With the
    // last draft at index 3 it starts at 4.
    const since = messages.slice(messages.findLastIndex(({ kind }) => kind === 'report') + 1)
    return [...since.filter(({ role }) => role === 'user').map(({ content }) => content), composer.trim()].filter(Boolean)
  }

  /** Tells the service what happened since the last turn; nobody waits for it. */
  private flushEvents(): void {
    // Before the service has given an id, the events stay in the list.
    if (!this.conversationId || !this.events.length) return
    const events = this.events.splice(0)
    const { conversationId } = this
    this.report.options.assist!({ messages: [], conversationId, events, screenshots: [], context: null }).catch(() => {})
  }
}

/**
 * The component renders again when the selected value changes by identity, so `select` should
 * return a stored or primitive value and not build a new object each time.
 */
export const useConversation = <Value>(conversation: Conversation, select: (state: ConversationState) => Value) => useStore(conversation.store, select)
