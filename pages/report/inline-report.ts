// Leads from "Report a bug" to the report sheet, and from there to the companion service.

import { createStore } from 'zustand/vanilla'
import type { JsonRecord } from '../../bridge/records'
import type { PendingReport, ReportSessionInfo, ReportSubmission } from '../../bridge/report-records'
import type { ServiceRepo } from '../../bridge/service-records'
import { getReporterBridge } from '../account/reporter-bridge'
import { buildReportContext, describeEnclosures, type ReportContext } from './report-context'
import type { ReportOptions } from './report-options'
import { pictureOfThePage } from './page-picture'
import { reportBugEvent, takeUnheardRequest } from './report-request'

/** Where reports about this application go. */
export const reportTargetRepo = 'wrenlow/tavrix'

const CANNOT_LOAD = "Couldn't load your repos — check your connection."
const ASSISTANT_UNAVAILABLE = 'The assistant is unavailable — write your report below and send it as normal.'

/**
 * Partial, because a request from the page itself brings neither a picture nor the name of a
 * window.
 */
type ReportRequest = Partial<PendingReport>

export type ReportHostState =
  | { kind: 'idle' }
  | { kind: 'loading' }
  /** Nobody can report now; `message` says why. */
  | { kind: 'gate'; signedOut: boolean; message: string }
  | { kind: 'open'; report: OpenReport }

/** The report host of one window. */
export class InlineReport {
  /**
   * Changes go through `show`, which replaces the state as a whole.
   */
  readonly store = createStore<ReportHostState>(() => ({ kind: 'idle' }))
  /**
   * Remembered while the gate stands, so that signing in goes on with the same picture and source.
   * Closing forgets it.
   */
  private request: ReportRequest = {}
  /** Written in a report that was closed: Escape and a click beside it do so at once. The next one begins with it. */
  unsent = ''

  /** Hears whoever asks for a report, until the answered function is called. */
  start(): () => void {
    const bridge = getReporterBridge()
    const onRequest = (event: Event) => {
      event.preventDefault()
      void this.open()
    }
    window.addEventListener(reportBugEvent, onRequest)
    // Takes up a request made before anything listened, for instance while this code was still
    // loading.
    if (takeUnheardRequest()) void this.open()
    const stops = [
      bridge?.onOpenReport((request) => void this.open(request)),
      bridge?.onAuthChanged(({ loggedIn, tester }) => {
        // Signing in goes on only from the gate. While idle nobody has asked for a report, and one
        // that is loading or open needs no second start.
        if ((loggedIn || tester) && this.store.getState().kind === 'gate') void this.open(this.request)
      }),
    ]
    // Null means that nothing was waiting; a failed call is treated the same way.
    bridge?.takePendingReport().then((request) => request && this.open(request), () => {})
    return () => {
      window.removeEventListener(reportBugEvent, onRequest)
      stops.forEach((stop) => stop?.())
      // Also drops an answer that is still under way, since the state is no longer the one that
      // `open` waits with.
      this.close()
    }
  }

  /**
   * Goes from idle or the gate to loading, and from there to the form or back to a gate. While a
   * report loads or is open, further requests are ignored, so that nothing replaces a form
   * somebody is writing in.
   */
  async open(request: ReportRequest = {}): Promise<void> {
    const bridge = getReporterBridge()
    const { kind } = this.store.getState()
    if (!bridge || kind === 'loading' || kind === 'open') return
    this.request = request
    // A new object for each call, compared by identity below. If the user closes and asks again
    // while the first answer is under way, the state is loading once more but another object, so
    // the first answer is dropped.
    const loading: ReportHostState = { kind: 'loading' }
    this.show(loading)
    const next = await bridge.reportPayload().then((session) => enter(session, request), (): ReportHostState => gate(CANNOT_LOAD))
    // The user has closed it meanwhile.
    if (this.store.getState() === loading) this.show(next)
  }

  /**
   * Called without a text, as by the gate's Close button and on stopping, it keeps what was unsent
   * before. An empty string does clear it.
   */
  close(unsent = this.unsent): void {
    this.unsent = unsent
    this.request = {}
    this.show({ kind: 'idle' })
  }

  /** A report could not be filed after it was closed: the next one begins with it. */
  takeBack(description: string): void {
    // "a" kept and "b" given back become two paragraphs, "a" and "b"; when either is empty, no
    // blank lines are added.
    this.unsent = [this.unsent, description].filter(Boolean).join('\n\n')
  }

  private show(state: ReportHostState): void {
    // `true` replaces the state instead of merging into it. Merging would store a copy, and the
    // identity check in `open` would never hold; it would also leave fields of the former kind
    // behind.
    this.store.setState(state, true)
  }
}

const gate = (message: string, signedOut = false): ReportHostState => ({ kind: 'gate', signedOut, message })

function enter(session: ReportSessionInfo, request: ReportRequest): ReportHostState {
  // Comes first, because an unreachable service may leave the list of repos empty, which further
  // down would read as missing access.
  if (session.unreachable) return gate(CANNOT_LOAD)
  if (session.sessionId === null) {
    return gate(session.authExpired
      ? 'Your Tavrix sign-in expired. Sign in again to file this report.'
      : 'Sign in to Wrenlow to report a bug in Tavrix — or open your QA link and press “Open in Tavrix”.', true)
  }
  // Ignores case: "WRENLOW/tavrix" from the service is the same repo as "wrenlow/tavrix".
  const repo = session.repos.find(({ fullName }) => fullName.toLowerCase() === reportTargetRepo.toLowerCase())
  if (!repo) return gate(`Tavrix bugs go to ${reportTargetRepo}, and this Wrenlow account can't file there yet. Ask the owner to add you to that repo.`)
  return { kind: 'open', report: new OpenReport(session, repo, request) }
}

/** One opened report: what the application knew when it began, and what its sheet can do. */
export class OpenReport {
  /**
   * Gathered once, before the constructor's body runs. The enclosures named to the user and the
   * files sent later thus come from the same record.
   */
  readonly context: ReportContext = buildReportContext()
  readonly options: Omit<ReportOptions, 'onClose'>
  /** In place of the smaller copy of the recording. */
  attachFullQuality = false
  /**
   * Null once it has been handed out, or when the request brought none.
   */
  private screenshot: string | null

  constructor(private readonly session: ReportSessionInfo, private readonly repo: ServiceRepo, private readonly request: ReportRequest) {
    this.screenshot = request.screenshot ?? null
    this.options = {
      report: (type, description, metadata) => this.send({ type, description, metadata }),
      captureScreenshot: () => this.takeScreenshot(),
      reporter: session.reporterName ? { name: session.reporterName, email: null, role: null } : null,
      enclosures: describeEnclosures(this.context),
      assistContext: this.describeForAssistant(),
      ...(repo.aiAssistEnabled && {
        assist: async (turn) => {
          // The answer when the bridge is missing, the call fails or nothing comes back, so the
          // conversation gets a notice instead of a rejection. Neither this function nor the next
          // is offered unless the repo has the assistant enabled.
          const unavailable = { conversationId: null, question: null, report: null, degraded: ASSISTANT_UNAVAILABLE }
          return await getReporterBridge()?.assistReport({ ...turn, repoId: repo.id }).catch(() => null) ?? unavailable
        },
        findSimilarIssues: async (text) => await getReporterBridge()?.findSimilarIssues({ repoId: repo.id, text }).catch(() => null) ?? null,
      }),
    }
  }

  /**
   * The window that asked goes before the one the session names, as they differ when another
   * window passes its request here.
   */
  private get window(): string | null {
    return this.request.source ?? this.session.app.window
  }

  /** The first time that of the window in which the report was asked for. */
  private async takeScreenshot(): Promise<string | null> {
    const { screenshot } = this
    // Emptied before it is returned, so a second call takes a new picture of the page instead of
    // repeating the old one.
    this.screenshot = null
    return screenshot ?? pictureOfThePage()
  }

  private describeForAssistant(): JsonRecord {
    const { version, platform } = this.session.app
    // For example "App: Tavrix desktop 1.2.3 · linux · window Tavrix"; without a window the last
    // part is left out.
    const appLine = `App: Tavrix desktop ${version} · ${platform}${this.window ? ` · window ${this.window}` : ''}`
    const { appState, activity } = this.context
    return {
      product: 'Tavrix desktop app', version, platform, window: this.window, appState: [appLine, ...appState],
      ...(activity.length > 0 && { breadcrumbs: activity }),
    }
  }

  private async send({ type, description, metadata }: Pick<ReportSubmission, 'type' | 'description'> & { metadata?: Record<string, string> }) {
    const bridge = getReporterBridge()
    if (!bridge) return { success: false as const, message: 'Bridge unavailable' }
    const { files, narrationPath, recordingPath, appState, activity, narrationScript } = this.context
    const { version, platform } = this.session.app
    // The form's own metadata is spread first, so the application's values win where names
    // collide. Lists become JSON because metadata holds strings only, and empty ones are left out.
    // Media goes as paths, and the choice of full quality is read now, not when the form opened.
    const filed = await bridge.submitReport({
      repoId: this.repo.id,
      type,
      description,
      metadata: {
        ...metadata,
        product: 'tavrix',
        appVersion: version,
        platform,
        ...(this.window && { appWindow: this.window }),
        ...(activity.length > 0 && { activity: JSON.stringify(activity) }),
        ...(appState.length > 0 && { appState: JSON.stringify(appState) }),
        ...(narrationScript && { narrationScript }),
      },
      ...(files.length > 0 && { appFiles: files }),
      media: [
        ...(narrationPath ? [{ path: narrationPath, kind: 'narration' as const }] : []),
        ...(recordingPath ? [{ path: recordingPath, kind: this.attachFullQuality ? 'recording' as const : 'recording-proxy' as const }] : []),
      ],
    })
    // The literal `success` lets the caller tell the two results apart by type.
    if (!filed.ok) return { success: false as const, message: filed.error }
    const { issueUrl, issueNumber, title } = filed
    return { success: true as const, issueUrl, issueNumber, title, intent: 'create' as const }
  }
}
