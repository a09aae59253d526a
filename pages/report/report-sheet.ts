import { createStore, type StoreApi } from 'zustand/vanilla'
import { useStore } from 'zustand'
import type { FeedbackKind, SimilarIssueMatch } from '../../bridge/report-records'
import { readAsDataUrl } from '../shell/read-as-data-url'
import { validateReportDescription } from './description-rules'
import { feedbackKindLabel } from './report-kinds'
import type { ReportOptions, ReportSendResult, ReportSeverity } from './report-options'
import { compressImageFile } from './screenshot-compression'

export interface Screenshot {
  readonly dataUrl: string
  /** The page as it was when the sheet opened, perhaps marked since. */
  readonly isPageShot?: true
}

export interface ReportAttachmentFile {
  readonly name: string
  readonly size: number
  readonly dataUrl: string
}

export interface KnownIssue {
  readonly number: number
  /** "related": another wish for the same thing. */
  readonly kind: 'duplicate' | 'related'
}

export interface ReportState {
  /** False until the page has been pictured. */
  readonly isShown: boolean
  readonly isCapturing: boolean
  /** First the type, then the rest. */
  readonly step: 1 | 2
  readonly kind: FeedbackKind
  readonly typePicked: boolean
  readonly description: string
  readonly severity: ReportSeverity | null
  /** Why the report was not sent. */
  readonly validationError: string | null
  readonly severityRefused: boolean

  readonly screenshots: readonly Screenshot[]
  readonly files: readonly ReportAttachmentFile[]
  /** Names of what could not be read, and so is not attached. */
  readonly leftOut: readonly string[]
  /** Names of what is more than a report can carry. */
  readonly tooLarge: readonly string[]
  readonly preview: { readonly screenshot: Screenshot; readonly isZoomed: boolean } | null
  readonly annotated: Screenshot | null

  readonly work: 'checking' | 'sending' | null
  /** Issues that may be the same; the sheet asks before it sends. */
  readonly similarMatches: readonly SimilarIssueMatch[] | null
  /** What the running send was chosen for there. */
  readonly addingTo: KnownIssue | 'new' | null
  /** The last words, once the report is filed. */
  readonly thanks: string | null

  readonly isAssistantOpen: boolean
  readonly assistantUnavailable: boolean
  /** Why the assistant gave way to the form. */
  readonly degradeNotice: string | null
  /** The issue that the assistant found; the report is added to it. */
  readonly knownIssue: KnownIssue | null
  readonly aiConversationId: string | null
}

/** What whoever opens the sheet knows already. */
export interface ReportPrefill { description?: string; type?: FeedbackKind }

interface SendOptions {
  /** In place of what the assistant found. */
  target?: KnownIssue | 'new'
  skipSimilar?: boolean
}

const SIMILAR_LIMIT_MS = 2500
const CAPTURE_LIMIT_MS = 3000
const MOST_MATCHES = 3
/** Of all files together. They travel as text, and with twice as much the page runs out of memory. */
const MOST_BYTES = 100 * 1024 * 1024
const THANKS_MS = 2000
/** There is more to read when the service explains a wait. */
const QUEUED_THANKS_MS = 6000

/** One opening of the report sheet. Answers and timers that outlast it change nothing any more. */
export class ReportSheet {
  readonly store: StoreApi<ReportState>
  private capture: Promise<void> | null = null
  private reading: Promise<unknown> = Promise.resolve()
  private readonly timers = new Set<number>()
  private isClosed = false
  private isLeftSending = false
  /** The assistant's: hands over what was said to it. */
  beforeClose: (() => void) | null = null

  constructor(readonly options: ReportOptions, { description = '', type }: ReportPrefill = {}) {
    this.store = createStore<ReportState>(() => ({
      isShown: false, isCapturing: false, step: type ? 2 : 1, kind: type ?? 'BUG', typePicked: type !== undefined, description,
      severity: null, validationError: null, severityRefused: false,
      screenshots: [], files: [], leftOut: [], tooLarge: [], preview: null, annotated: null,
      work: null, similarMatches: null, addingTo: null, thanks: null,
      isAssistantOpen: false, assistantUnavailable: false, degradeNotice: null, knownIssue: null, aiConversationId: null,
    }))
    this.capture = this.takePageShot().finally(() => {
      this.capture = null
      this.set({ isCapturing: false })
      this.show()
    })
  }

  get state(): ReportState {
    return this.store.getState()
  }

  private set(changes: Partial<ReportState>): void {
    if (!this.isClosed) this.store.setState(changes)
  }

  private after(ms: number, run: () => void): void {
    const timer = window.setTimeout(() => {
      this.timers.delete(timer)
      run()
    }, ms)
    this.timers.add(timer)
  }

  /** Ends the whole report. */
  close(): void {
    if (this.isClosed) return
    this.beforeClose?.()
    this.isClosed = true
    const { work, thanks, description } = this.state
    this.isLeftSending = work === 'sending'
    this.timers.forEach((timer) => clearTimeout(timer))
    this.options.onClose?.(thanks || this.isLeftSending ? '' : description)
  }

  private show(): void {
    if (!this.state.isShown) this.set({ isShown: true, isAssistantOpen: this.options.assist !== undefined })
  }

  private async takePageShot(): Promise<void> {
    const onRedraw = () => {
      this.set({ isCapturing: true })
      this.show()
    }
    try {
      const picture = await this.options.captureScreenshot?.({ onRedraw })
      if (!picture) return
      const dataUrl = await compressImageFile(await (await fetch(picture)).blob())
      const others = this.state.screenshots.filter((other) => other.dataUrl !== dataUrl)
      this.set({ screenshots: [{ dataUrl, isPageShot: true }, ...others] })
    } catch {
      // The report goes without it.
    }
  }

  // What the report is about.

  pickKind(kind: FeedbackKind): void {
    this.set({ kind, typePicked: true, step: 2 })
  }

  backToKinds(): void {
    this.set({ step: 1 })
  }

  setDescription(description: string): void {
    this.set({ description, validationError: null, severityRefused: false })
  }

  setSeverity(severity: ReportSeverity): void {
    this.set({ severity, validationError: null, severityRefused: false })
  }

  // What goes with it.

  /** Pictures together, other files as each is read. */
  addFiles(files: Iterable<File>): Promise<void> {
    let room = MOST_BYTES - this.state.files.reduce((sum, { size }) => sum + size, 0)
    const fits = ({ size, type }: File) => {
      // Pictures are made smaller.
      if (type.startsWith('image/')) return size <= MOST_BYTES
      if (size > room) return false
      room -= size
      return true
    }
    const given = [...files]
    const all = given.filter(fits)
    const tooLarge = given.filter((file) => !all.includes(file)).map(({ name }) => name)
    const leaveOut = (file: File) => this.set({ leftOut: [...this.state.leftOut, file.name] })
    const pictures = all.filter(({ type }) => type.startsWith('image/')).map((file) => compressImageFile(file).catch(() => leaveOut(file)))
    const others = all.filter(({ type }) => !type.startsWith('image/')).map(async (file) => {
      try {
        const dataUrl = await readAsDataUrl(file)
        this.set({ files: [...this.state.files, { name: file.name, size: file.size, dataUrl }] })
      } catch {
        leaveOut(file)
      }
    })
    this.set({ leftOut: [], tooLarge })
    const added = Promise.all([
      ...others,
      Promise.all(pictures).then((read) => {
        const screenshots = read.filter((dataUrl) => typeof dataUrl === 'string').map((dataUrl) => ({ dataUrl }))
        this.set({ screenshots: [...this.state.screenshots, ...screenshots] })
      }),
    ]).then(() => {})
    this.reading = Promise.all([this.reading, added])
    return added
  }

  removeScreenshot(screenshot: Screenshot): void {
    this.set({ screenshots: this.state.screenshots.filter((other) => other !== screenshot) })
  }

  removeAllScreenshots(): void {
    this.set({ screenshots: [] })
  }

  removeFile(file: ReportAttachmentFile): void {
    this.set({ files: this.state.files.filter((other) => other !== file) })
  }

  openPreview(screenshot: Screenshot): void {
    this.set({ preview: { screenshot, isZoomed: false } })
  }

  zoomPreview(isZoomed: boolean): void {
    const { preview } = this.state
    if (preview) this.set({ preview: { ...preview, isZoomed } })
  }

  closePreview(): void {
    this.set({ preview: null })
  }

  annotate(screenshot: Screenshot): void {
    this.set({ annotated: screenshot })
  }

  cancelAnnotation(): void {
    this.set({ annotated: null })
  }

  saveAnnotation(dataUrl: string): void {
    const { annotated, screenshots, preview } = this.state
    if (!annotated) return
    const marked = { ...annotated, dataUrl }
    this.set({
      annotated: null,
      screenshots: screenshots.map((other) => (other === annotated ? marked : other)),
      preview: preview?.screenshot === annotated ? { ...preview, screenshot: marked } : preview,
    })
  }

  /** One layer back, and at last out. */
  goBack(): void {
    const { annotated, preview } = this.state
    if (annotated) this.cancelAnnotation()
    else if (preview?.isZoomed) this.zoomPreview(false)
    else if (preview) this.closePreview()
    else this.close()
  }

  // The assistant. What it finds out outlasts it.

  openAssistant(): void {
    this.set({ isAssistantOpen: true, typePicked: true, degradeNotice: null })
  }

  /** The form takes over. */
  closeAssistant(): void {
    this.set({ isAssistantOpen: false })
  }

  /** It cannot help. `retryable`: later it may. */
  degrade(degradeNotice: string, { retryable = false } = {}): void {
    this.set({ isAssistantOpen: false, assistantUnavailable: !retryable, degradeNotice })
  }

  /** Keeps what the reporter said to the assistant: what does not stand in the description as lines of its own is added to it. */
  addMissingLines(said: readonly string[]): void {
    const stands = (text: string, lines: string) => `\n${text}\n`.includes(`\n${lines}\n`)
    const description = said.reduce((text, lines) => (stands(text, lines.trim()) ? text : `${text.trimEnd()}\n${lines.trim()}`), this.state.description)
    this.setDescription(description.trimStart())
  }

  setKnownIssue(knownIssue: KnownIssue | null): void {
    this.set({ knownIssue })
  }

  setConversation(aiConversationId: string): void {
    this.set({ aiConversationId })
  }

  // Sending.

  async send({ target, skipSimilar = false }: SendOptions = {}): Promise<void> {
    const { work, thanks, kind, aiConversationId } = this.state
    const description = this.state.description.trim()
    if (this.isClosed || work || thanks || !description || !this.isComplete(description)) return
    if (target === 'new') this.setKnownIssue(null)
    const issue = target === 'new' ? null : target ?? this.state.knownIssue

    let isFiled = false
    try {
      if (!skipSimilar && !target && !issue && !aiConversationId && await this.findsSimilar(description)) return
      this.set({ work: 'sending', addingTo: target ?? null, validationError: null })
      await Promise.all([this.reading, this.capture && Promise.race([this.capture, wait(CAPTURE_LIMIT_MS)])])
      if (this.isClosed) return
      const answer = await this.options.report(kind, description, this.metadata(issue))
      isFiled = answer.success
      if (answer.success) this.thank(answer, issue)
      else this.set({ validationError: answer.message || 'Could not send — please try again.' })
    } catch {
      this.set({ validationError: 'Could not send — please try again.' })
    } finally {
      this.set({ work: null, addingTo: null })
      if (this.isLeftSending && !isFiled) this.options.onReturned?.(description)
    }
  }

  private isComplete(description: string): boolean {
    const refusal = validateReportDescription(description)
    const severityRefused = !refusal && this.state.kind === 'BUG' && !this.state.severity
    if (!refusal && !severityRefused) return true
    this.set({ validationError: refusal ?? 'Pick how bad it is before sending.', severityRefused, step: 2 })
    return false
  }

  /** A slow or silent service keeps nobody from reporting. */
  private async findsSimilar(description: string): Promise<boolean> {
    const { findSimilarIssues } = this.options
    if (!findSimilarIssues) return false
    this.set({ work: 'checking' })
    const matches = await Promise.race([findSimilarIssues(description).catch(() => null), wait(SIMILAR_LIMIT_MS)])
    if (!matches?.length) return false
    this.set({ similarMatches: matches.slice(0, MOST_MATCHES) })
    return true
  }

  private metadata(issue: KnownIssue | null): Record<string, string> | undefined {
    const { screenshots, files, kind, severity, aiConversationId } = this.state
    const metadata = {
      ...(screenshots.length > 0 && { screenshots: JSON.stringify(screenshots.map(({ dataUrl }) => dataUrl)) }),
      ...(files.length > 0 && { attachments: JSON.stringify(files) }),
      ...(kind === 'BUG' && severity && { severity }),
      ...(issue && { duplicateIssueNumber: String(issue.number) }),
      ...(issue?.kind === 'related' && { duplicateKind: 'related' }),
      ...(aiConversationId && { aiConversationId }),
    }
    return Object.keys(metadata).length ? metadata : undefined
  }

  private thank({ issueNumber, status, message }: ReportSendResult & { success: true }, issue: KnownIssue | null): void {
    const queued = status === 'QUEUED' && message ? message : null
    const added = issue && issueNumber === issue.number && `Added to #${issue.number}${issue.kind === 'related' ? ' as a related request' : ''}. Thank you!`
    this.set({ thanks: queued ?? (added || `${feedbackKindLabel(this.state.kind)} sent. Thank you!`) })
    this.after(queued ? QUEUED_THANKS_MS : THANKS_MS, () => this.close())
  }
}

const wait = (ms: number) => new Promise<null>((done) => setTimeout(done, ms, null))

export const useReport = <Value>(sheet: ReportSheet, select: (state: ReportState) => Value) => useStore(sheet.store, select)
