// Keeps the application current: looks for a newer release at the start and every few hours, tells the user, and loads and
// installs it when the user says so.

import { errorText } from '../../bridge/error-text'
import type { SuccessResult } from '../../bridge/records'
import type { UpdateStatusSummary, UpdateToastPayload } from '../../bridge/update-records'
import type { DownloadProgress, MessageBox, ReleaseUpdater } from '../../desktop/desktop'
import { plainFailure } from '../storage/plain-failure'
import { appVersion, getInstallerInfo, isPackaged } from '../release'
import { readLastInstall, removePendingUpdate } from './pending-update'
import {
  availableNotice, downloadErrorNotice, downloadingNotice, installErrorNotice, installingNotice, MIB, readyNotice, REMIND_MS,
} from './update-notices'
import { logUpdate } from './updater-log'

/**
 * Six hours. An interval first fires after its whole period, so start() runs one check by itself
 * beforehand.
 */
const CHECK_MS = 6 * 60 * 60_000
/**
 * For a release that is already loaded, so the user is asked again much sooner than the three
 * hours of REMIND_MS.
 */
const READY_REMIND_MS = 5 * 60_000
/** After a recording or an export, the user hears soon what was kept back for it. */
const WORKING_REMIND_MS = 60_000

/**
 * Stored in `available` like a real version, so reminders and notices work for the preview too.
 */
const PREVIEW_VERSION = '9.9.9'
/**
 * The preview shows 0, 20, 40, 60 and 80 percent; the fifth step reaches 100 and turns into the
 * ready notice after 1.5 seconds.
 */
const PREVIEW_STEP = 20
const PREVIEW_STEP_MS = 300

/**
 * Null withdraws the notice. False, or a rejection, which publishUpdateNotice turns into false,
 * lets the manager fall back to a message box where the user has to decide.
 */
export type DeliverUpdateNotice = (notice: UpdateToastPayload | null) => Promise<boolean>

/**
 * Held in memory only. `archive` is what the updater's download resolved to; the manager passes it
 * on to install() without reading it.
 */
export interface DownloadedRelease {
  version: string
  archive: string
}

export interface UpdateManagerParts {
  /** Null where this copy cannot be updated. */
  updater: ReleaseUpdater | null
  /** Whether the notice has reached the user. */
  deliver: DeliverUpdateNotice
  /**
   * Resolves to the index of the chosen button, so the order of `buttons` and the numbers compared
   * with the answer must change together.
   */
  ask(box: Omit<MessageBox, 'parent'>): Promise<number>
  /** Whether a recording or an export runs: a restart would end it, and a notice would be in the film. */
  isWorking(): boolean
  /** Puts the release in place and ends the application; false when it stays open. `tell` says what is going on. */
  install(release: DownloadedRelease, tell: (detail?: string) => Promise<boolean>, mayRestart: () => boolean): Promise<boolean>
}

/**
 * A release goes from `available` through `downloading` to `downloaded` and `installing`. These
 * fields decide which calls are accepted; `summary` reports the state to the pages, and `notice`
 * is also read back to tell a preview from a real update.
 */
export class UpdateManager {
  /**
   * Replaced as a whole by summarise(), so an object handed out earlier doesn't change afterwards.
   */
  summary: UpdateStatusSummary = { status: 'idle', currentVersion: appVersion, availableVersion: null }
  /**
   * The last notice published, whether or not it was delivered; dismiss() goes by its phase.
   */
  notice: UpdateToastPayload | null = null
  private checking = false
  /**
   * Stays set while the version is loaded and afterwards, so a failed download can be started
   * again.
   */
  private available: string | null = null
  private downloaded: DownloadedRelease | null = null
  /**
   * The preview sets this too, which keeps real checks from running in the middle of it.
   */
  private downloading = false
  private installing = false
  /** The user has put the notice of a running download away. */
  private quiet = false
  /** Not offered again in this run. */
  private skipped: string | null = null
  /**
   * Withdrawn when the user dismisses, defers or skips: the restart then needs a new consent.
   */
  private installsAfterDownload = false
  private stopped = false
  private nextCheck: NodeJS.Timeout | undefined
  private reminder: NodeJS.Timeout | undefined
  private preview: NodeJS.Timeout | undefined

  constructor(private readonly parts: UpdateManagerParts) {}

  /**
   * The check is not awaited, so whoever waits for start() waits for the record of the last
   * install but not for the network.
   */
  async start(): Promise<void> {
    if (!this.parts.updater) return
    this.summarise({ lastInstall: await readLastInstall() })
    void this.runUpdateCheck({ manual: false })
    this.nextCheck = setInterval(() => void this.runUpdateCheck({ manual: false }), CHECK_MS)
  }

  async stop(): Promise<void> {
    // In Node, clearTimeout also ends intervals, and it accepts undefined for timers that were
    // never set.
    for (const timer of [this.nextCheck, this.reminder, this.preview]) clearTimeout(timer)
    // Nobody could answer it any more.
    if (this.notice) await this.publishUpdateNotice(null)
    // Set only after the notice is withdrawn, because publishUpdateNotice delivers nothing once
    // this is true.
    this.stopped = true
    await this.parts.updater?.stop()
  }

  /** `inline`: asked for in Home's header, which shows the answer. */
  async runUpdateCheck({ manual, inline = false }: { manual: boolean; inline?: boolean }): Promise<void> {
    const { updater } = this.parts
    if (!updater) return this.refuseCheck(manual)
    if (this.checking) return logUpdate('Skipped update check because a previous check is still running.')
    // A check would overwrite the progress in the summary, and offer() could drop the release that
    // is being installed.
    if (this.downloading || this.installing) return logUpdate('Skipped update check because an update is on its way.')
    this.checking = true
    // Kept so that a failed check can put back what the summary said before 'checking' replaced
    // it.
    const { status, availableVersion, detail, canRetry } = this.summary
    this.summarise({ status: 'checking', availableVersion: null, detail: 'Checking for updates...' })
    logUpdate(`Starting ${manual ? 'manual' : 'automatic'} update check.`)
    try {
      const version = await updater.check()
      logUpdate('Update check request completed.')
      if (version) await this.offer(version, manual)
      else await this.beUpToDate()
    } catch (error) {
      // Nothing was tried that could have failed, and what was found or loaded before can be installed all the same.
      const reason = errorText(error)
      // If 2.0.0 was 'ready' before, the summary is 'ready' for 2.0.0 again. Only an inline check
      // leaves its reason in the summary.
      this.summarise({ status, availableVersion, detail, canRetry, checkFailure: inline ? reason : undefined })
      logUpdate('Update check failed.', error)
      console.error('Auto-update check failed:', reason)
      // Not awaited: otherwise `checking` would stay true, and further checks would be skipped,
      // until the user closed the box.
      if (manual) void this.parts.ask({ kind: 'warning', title: 'Update Check Failed', message: 'Tavrix couldn’t check for updates.', detail: reason, buttons: ['OK'] })
    } finally {
      this.checking = false
    }
  }

  /**
   * An automatic check only leaves a log line; a manual one gets a box whose detail depends on
   * whether the environment variable is exactly '1'.
   */
  private refuseCheck(manual: boolean): void {
    const disabled = process.env.TAVRIX_DISABLE_AUTO_UPDATES === '1'
    logUpdate(`Skipped update check because auto-updates are unavailable. packaged=${isPackaged} mas=no disabled=${disabled ? 'yes' : 'no'}`)
    if (!manual) return
    void this.parts.ask({
      kind: 'info',
      title: 'Updates Not Enabled',
      message: 'Auto-updates are only available in packaged releases.',
      detail: disabled ? 'This build disabled auto-updates through TAVRIX_DISABLE_AUTO_UPDATES=1.'
        : 'Development builds do not ship the packaged update metadata that the updater needs.',
      buttons: ['OK'],
    })
  }

  /**
   * Takes the first case that fits: already loaded, skipped, held back during a recording or
   * export, or announced now. An automatic check opens no box itself; a manual one does when the
   * notice was not delivered.
   */
  private async offer(version: string, manual: boolean): Promise<void> {
    logUpdate(`Update available: version=${version}`)
    this.available = version
    if (this.downloaded?.version === version) {
      this.summariseReady(version)
      return manual ? this.tellReady(version) : undefined
    }
    // If 2.0.0 was loaded and 2.1.0 is found now, 2.0.0 is given up, so that the next install
    // can't put the older one in place.
    this.downloaded = null
    this.summarise({ status: 'available', availableVersion: version, detail: `Tavrix ${version} is available.` })
    if (version === this.skipped) return
    // Nothing has to be stored for later: the reminder builds its notice from `available` when it
    // fires.
    if (!manual && this.parts.isWorking()) return this.remindIn(WORKING_REMIND_MS)
    if (await this.publishUpdateNotice(availableNotice(this.facts(version)))) return
    if (manual) void this.askAboutUpdate()
  }

  private async beUpToDate(): Promise<void> {
    logUpdate('No update available.')
    // With both cleared, dueNotice() gives null, so a reminder that is still running ends without
    // a notice.
    this.available = this.downloaded = null
    this.summarise({ status: 'up-to-date', availableVersion: null, detail: `Tavrix ${appVersion} is up to date.` })
    await this.publishUpdateNotice(null)
  }

  /** Answers as soon as the download runs, or why it does not. */
  async startUpdateDownload({ installAfterDownload = false } = {}): Promise<SuccessResult> {
    // Must come first: the preview's version is in `available` and would otherwise go to the real
    // updater.
    if (this.notice?.isPreview) return this.downloadPreview()
    const { available: version, parts: { updater } } = this
    if (!version || !updater) return { success: false, message: 'No update is ready to download.' }
    if (this.downloaded?.version === version) return { success: false, message: 'This update has already been downloaded.' }
    if (this.downloading) return { success: false, message: 'This update is already downloading.' }
    clearTimeout(this.reminder)
    this.downloading = true
    this.quiet = false
    // A request to install that was made before is kept when this call doesn't ask for it.
    this.installsAfterDownload ||= installAfterDownload
    logUpdate(`Starting update download for ${version}.`)
    this.summarise({ status: 'downloading', availableVersion: version, detail: `Downloading Tavrix ${version}`, progressPercent: 0 })
    void this.publishUpdateNotice(downloadingNotice(this.facts(version), { percent: 0, transferredBytes: 0 }))
    // A promise settles once, so the first of progress, completion and failure answers the caller.
    // A download that breaks off at 40 percent has already answered with success; its failure
    // shows in the summary and the notice.
    return new Promise((answer) => {
      updater.download((progress) => {
        answer({ success: true })
        this.showProgress(version, progress)
      }).then(async (archive) => {
        // Needed when the download ends without any progress report. It comes before
        // completeDownload, which may go on to install and would keep the caller waiting.
        answer({ success: true })
        await this.completeDownload({ version, archive })
      }).catch((error) => answer({ success: false, message: this.failDownload(version, error) }))
    })
  }

  private showProgress(version: string, progress: DownloadProgress): void {
    this.summarise({ status: 'downloading', availableVersion: version, detail: `Downloading Tavrix ${version}`, progressPercent: progress.percent })
    logUpdate(`Download progress for ${version}: ${progress.percent.toFixed(1)}%`)
    // The summary above follows each report, while the notice stays away once the user has
    // dismissed it.
    if (!this.quiet) void this.publishUpdateNotice(downloadingNotice(this.facts(version), progress))
  }

  /**
   * Returns the reason so that it can also answer the caller. `available` is left alone, which is
   * what makes the retry possible.
   */
  private failDownload(version: string, error: unknown): string {
    const reason = plainFailure(errorText(error))
    this.downloading = this.quiet = this.installsAfterDownload = false
    this.summarise({ status: 'error', availableVersion: version, detail: reason, canRetry: 'download' })
    logUpdate(`Update download failed for ${version}.`, error)
    void this.publishUpdateNotice(downloadErrorNotice(this.facts(version), reason))
    return reason
  }

  private async completeDownload(release: DownloadedRelease): Promise<void> {
    const { version } = release
    logUpdate(`Update downloaded: version=${version}`)
    // Read before the next line clears the flag. During a recording or export the release is not
    // installed; tellReady() then puts the question off as well.
    const installsNow = this.installsAfterDownload && version !== this.skipped && !this.parts.isWorking()
    this.downloading = this.quiet = this.installsAfterDownload = false
    // The user skipped this version while it was loading: it is not kept in `downloaded`, so it is
    // neither offered nor installed.
    if (version === this.skipped) return this.summarise({ status: 'idle', availableVersion: null })
    this.available = version
    this.downloaded = release
    clearTimeout(this.reminder)
    this.summariseReady(version)
    if (!installsNow) return this.tellReady(version)
    logUpdate(`Auto-installing downloaded update: version=${version}`)
    await this.installUpdateNow()
  }

  private summariseReady(version: string): void {
    this.summarise({ status: 'ready', availableVersion: version, detail: `Tavrix ${version} is ready to install.` })
  }

  /**
   * Unlike offer(), this opens the box after an automatic check's download too, since a loaded
   * release needs an answer.
   */
  private async tellReady(version: string): Promise<void> {
    if (this.parts.isWorking()) return this.remindIn(WORKING_REMIND_MS)
    if (!await this.publishUpdateNotice(readyNotice(this.facts(version)))) void this.askAboutUpdate()
  }

  async installUpdateNow(): Promise<void> {
    // In a preview the install button only closes it.
    if (this.notice?.isPreview) return this.resetPreview()
    if (this.installing) return
    // Taken once, before the question. A user who agreed to end the work is not held up by it
    // later, while work begun during the install still prevents the restart.
    const endsWork = this.parts.isWorking()
    if (endsWork && !await this.mayEndWork()) {
      this.scheduleUpdateReminder({ delayMs: WORKING_REMIND_MS })
      return
    }
    // A reminder firing during the install would replace the installing notice with the ready one.
    clearTimeout(this.reminder)
    this.quiet = this.installsAfterDownload = false
    // The word 'update' only fills the texts when no version is known; the check for a missing
    // release below then fails the install.
    const version = this.downloaded?.version ?? this.available ?? 'update'
    this.installing = true
    this.summarise({ status: 'installing', availableVersion: this.downloaded?.version ?? this.available, detail: `Installing Tavrix ${version}` })
    logUpdate('Installing downloaded update.')
    try {
      // Thrown inside the try so that a missing release is reported like any other failed install.
      if (!this.downloaded) throw new Error('The downloaded update is missing.')
      // Awaited, so the old notice is withdrawn before install() publishes its own through `tell`.
      await this.publishUpdateNotice(null)
      const tell = (detail?: string) => this.publishUpdateNotice(installingNotice(this.facts(version), detail))
      // It stays open for what was begun while it unpacked, and for a user who keeps the editor: the next start is the new version's.
      if (!await this.parts.install(this.downloaded, tell, () => endsWork || !this.parts.isWorking())) {
        // The release stays in `downloaded`, so the same one is offered again after five minutes.
        this.summariseReady(version)
        this.remindIn(READY_REMIND_MS)
      }
    } catch (error) {
      // The install may have recorded a pending update before it failed, so that record goes
      // first.
      await removePendingUpdate()
      const reason = plainFailure(errorText(error))
      // Otherwise startUpdateDownload would refuse with 'already been downloaded', and a retry
      // could not load it again.
      this.downloaded = null
      // This code alone means that trying again can help. An error with another code or none leads
      // to the installer's address instead.
      const isCurable = (error as NodeJS.ErrnoException).code === 'NOT_READY'
      this.summarise({ status: 'error', availableVersion: this.available, detail: reason, canRetry: isCurable ? 'install' : undefined })
      logUpdate(`Install of ${version} failed: ${reason}`, error)
      void this.publishUpdateNotice(installErrorNotice(this.facts(version), reason, isCurable ? null : getInstallerInfo().installerUrl))
    } finally {
      this.installing = false
    }
  }

  /**
   * Button 1 is 'Restart Anyway'. The default and the cancel button are both 0, so confirming by
   * habit or closing the box keeps the work running.
   */
  private async mayEndWork(): Promise<boolean> {
    return await this.parts.ask({
      kind: 'warning',
      title: 'Install Update',
      message: 'Tavrix is still recording or exporting.',
      detail: 'A restart ends it: a recording is kept up to that moment, an unfinished export is lost. Otherwise you are asked again when it is done.',
      buttons: ['Later', 'Restart Anyway'],
      defaultButton: 0,
      cancelButton: 0,
    }) === 1
  }

  /** What the user would be reminded of now. */
  private dueNotice(): UpdateToastPayload | null {
    // Checked first because `available` is set as well once a release is loaded, and offering the
    // download again would be refused.
    if (this.downloaded) return readyNotice(this.facts(this.downloaded.version))
    return this.available && !this.downloading ? availableNotice(this.facts(this.available)) : null
  }

  /** `asBox`: the user was asked by a box before, as notices don't arrive here. */
  scheduleUpdateReminder({ delayMs = REMIND_MS, asBox = false } = {}): SuccessResult {
    // Also the answer during a download, when nothing is due; makeWay() relies on it to know that
    // it must withdraw the notice itself.
    if (!this.dueNotice()) return { success: false, message: 'No update reminder is ready yet.' }
    clearTimeout(this.reminder)
    this.installsAfterDownload = false
    void this.publishUpdateNotice(null)
    this.remindIn(delayMs, { asBox })
    return { success: true }
  }

  /**
   * There is one reminder at a time: a new one replaces the one before, whatever delay was left.
   */
  private remindIn(delayMs: number, { asBox = false } = {}): void {
    clearTimeout(this.reminder)
    this.reminder = setTimeout(async () => {
      // Tries again every minute until the work is over, and keeps `asBox` so that the form of the
      // question isn't lost.
      if (this.parts.isWorking()) return this.remindIn(WORKING_REMIND_MS, { asBox })
      // Built when the timer fires, not when it was set: a newer version found meanwhile is the
      // one offered, and after a skip there is none.
      const notice = this.dueNotice()
      if (notice && (asBox || !await this.publishUpdateNotice(notice))) void this.askAboutUpdate()
    }, delayMs)
  }

  dismiss(): SuccessResult {
    const { notice } = this
    if (notice?.isPreview) this.resetPreview()
    else if (this.downloading) {
      // Whoever puts the progress away is no longer restarted without being asked; the finished
      // download leads to tellReady().
      this.installsAfterDownload = false
      this.quiet = true
      void this.publishUpdateNotice(null)
    } else if (notice?.phase === 'ready') return this.scheduleUpdateReminder({ delayMs: READY_REMIND_MS })
    else if (notice?.phase === 'available' || notice?.phase === 'error') return this.scheduleUpdateReminder()
    else void this.publishUpdateNotice(null)
    return { success: true }
  }

  /** A take begins: a notice on the screen would be in it. It comes back afterwards. */
  makeWay(): void {
    if (!this.notice || this.installing) return
    // Hides the progress for the rest of a running download. No reminder is needed then, because
    // completeDownload() speaks up by itself.
    this.quiet = this.downloading
    // A reminder that was scheduled has withdrawn the notice already, so only the other cases do
    // it here.
    if (this.downloading || !this.scheduleUpdateReminder({ delayMs: WORKING_REMIND_MS }).success) void this.publishUpdateNotice(null)
  }

  skip(): SuccessResult {
    const version = this.downloaded?.version ?? this.available
    if (!version) return { success: false, message: 'No update is available to skip.' }
    this.skipped = version
    if (this.downloaded?.version === version) this.downloaded = null
    if (this.available === version) this.available = null
    this.installsAfterDownload = false
    // What is being loaded comes to its end unseen.
    this.quiet = this.downloading
    // During a download the summary goes on showing progress; completeDownload() sets it to idle
    // at the end.
    if (!this.downloading) this.summarise({ status: 'idle', availableVersion: null })
    clearTimeout(this.reminder)
    void this.publishUpdateNotice(null)
    return { success: true }
  }

  /** The box that stands in for a notice. */
  private async askAboutUpdate(): Promise<void> {
    // Both values are read before the box opens, so the answer is handled by what the user was
    // asked, even if the state changes meanwhile.
    const version = this.downloaded?.version ?? this.available
    const isReady = this.downloaded !== null
    const answer = await this.parts.ask({
      kind: 'info',
      title: isReady ? 'Update Ready' : 'Update Available',
      message: isReady ? `Tavrix ${version} has been downloaded.` : `Tavrix ${version} is available.`,
      detail: 'Install and restart now, or remind me later.',
      buttons: ['Install & Restart', 'Later'],
      defaultButton: 0,
      cancelButton: 1,
    })
    // Closing the box counts as 'Later'. Only a loaded release is asked about by a box again;
    // otherwise a notice is tried first.
    if (answer !== 0) this.scheduleUpdateReminder({ asBox: isReady })
    else if (isReady) await this.installUpdateNow()
    else await this.startUpdateDownload({ installAfterDownload: true })
  }

  /**
   * A failed delivery is logged and becomes false, which is why callers may leave the promise
   * unawaited.
   */
  publishUpdateNotice(notice: UpdateToastPayload | null): Promise<boolean> {
    if (this.stopped) return Promise.resolve(false)
    this.notice = notice
    return this.parts.deliver(notice).catch((error) => {
      logUpdate('The update notice could not be shown.', error)
      return false
    })
  }

  /** Shows how an update is offered, in any build; nothing is loaded or installed. */
  async showPreview(): Promise<boolean> {
    // It would take the place of a real one.
    if (this.installing || ((this.downloading || this.available) && !this.notice?.isPreview)) return false
    // Stops a preview that is still running, so that a second call starts from the beginning.
    this.forgetPreview()
    this.available = PREVIEW_VERSION
    // Takes the primary action out of the notice, since `_` receives it and the rest is published.
    const { primaryAction: _, ...notice } = availableNotice(this.facts(PREVIEW_VERSION))
    return this.publishUpdateNotice({ ...notice, detail: 'This is a development preview of the in-app update toast.', isPreview: true })
  }

  private downloadPreview(): SuccessResult {
    clearInterval(this.preview)
    this.downloading = true
    this.quiet = false
    const facts = this.facts(PREVIEW_VERSION)
    const totalBytes = 20 * MIB
    let percent = 0
    const show = () => {
      // At 40 percent this gives 8 of 20 MIB, which the notice shows as 12.0 MB left.
      const progress = { percent, transferredBytes: totalBytes * percent / 100, totalBytes, bytesPerSecond: 5 * MIB }
      if (!this.quiet) void this.publishUpdateNotice({ ...downloadingNotice(facts, progress), isPreview: true })
    }
    show()
    this.preview = setInterval(() => {
      percent += PREVIEW_STEP
      // At 100 the interval ends instead, and the ready notice follows.
      if (percent < 100) return show()
      clearInterval(this.preview)
      this.downloading = false
      void this.publishUpdateNotice({
        ...readyNotice(facts), isPreview: true,
        detail: 'Development preview: the update is ready to install. No real update will be installed.',
      })
    }, PREVIEW_STEP_MS)
    return { success: true }
  }

  private forgetPreview(): void {
    clearTimeout(this.reminder)
    clearInterval(this.preview)
    // `skipped` is cleared too, because skipping a preview leaves its version there.
    this.available = this.downloaded = this.skipped = null
    this.downloading = this.quiet = this.installsAfterDownload = false
  }

  private resetPreview(): void {
    this.forgetPreview()
    void this.publishUpdateNotice(null)
  }

  private summarise(change: Partial<UpdateStatusSummary>): void {
    // `checkFailure` and `canRetry` last for one change unless it names them again, so an old
    // error can't cling to a new status. Other fields, such as `lastInstall`, carry over.
    this.summary = { ...this.summary, checkFailure: undefined, canRetry: undefined, ...change, currentVersion: appVersion }
  }

  private facts(version: string) {
    return { version, currentVersion: appVersion }
  }
}
