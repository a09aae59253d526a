/*
 * Drives the update manager through checking, downloading, reminding, installing and failing, with
 * made-up parts around it. The updater's download stays open until the test moves it through load,
 * and delivered notices gather in a list whose phases show what the user saw, null meaning that
 * the notice was taken away. Time is faked, so hours of waiting pass at once, and settle lets
 * promises run on. The log and the record of a pending update are real files in the tests' own
 * data folder.
 */
import { eventually } from '../../testing/eventually'
import { userDataDir } from '../../testing/own-user-data'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { UpdateToastPayload } from '../../bridge/update-records'
import type { DownloadProgress } from '../../desktop/desktop'
import { version as running } from '../../package.json'
import { removePendingUpdate } from './pending-update'
import { downloadingNotice, MIB } from './update-notices'
import { UpdateManager, type UpdateManagerParts } from './update-manager'

const pendingPath = join(userDataDir, 'pending-update.json')
const log = () => readFileSync(join(userDataDir, 'updater.log'), 'utf8')

let notices: (UpdateToastPayload | null)[]
/**
 * Handles of the latest download. They are there as soon as startUpdateDownload has called the
 * updater, so a test must start a download before it uses them.
 */
let load: { progress(step: DownloadProgress): void; finish(): void; fail(error: Error): void }
/**
 * Each percent is one MiB of a hundred: step(97) leaves 3 MiB.
 */
const step = (percent: number): DownloadProgress => ({ percent, transferredBytes: percent * MIB, totalBytes: 100 * MIB, bytesPerSecond: MIB })

const updater = {
  check: vi.fn(async (): Promise<string | null> => '9.1.0'),
  download: vi.fn((onProgress: (progress: DownloadProgress) => void) => new Promise<string>((resolve, reject) => {
    load = { progress: onProgress, finish: () => resolve('/archive'), fail: reject }
  })),
  install: vi.fn(async () => {}),
  stop: async () => {},
}
const install = vi.fn<UpdateManagerParts['install']>(async () => true)
/**
 * Answers the number of the button that was pressed. What a number means depends on the box: 0
 * accepts an available update, but in the question about running work 0 leaves the work alone and
 * 1 goes ahead.
 */
const ask = vi.fn(async () => 1)
const isWorking = vi.fn(() => false)
/**
 * Each call makes a manager with a state of its own around the shared mocks; parts replaces some
 * of them for one test.
 */
const create = (parts: Partial<UpdateManagerParts> = {}) => new UpdateManager({
  updater, install, ask, isWorking,
  deliver: async (notice) => {
    notices.push(notice)
    return true
  },
  ...parts,
})
/**
 * Moves the clock by nothing, which still lets waiting promises run on.
 */
const settle = () => vi.advanceTimersByTimeAsync(0)
const phases = () => notices.map((notice) => notice?.phase ?? null)

beforeEach(() => {
  notices = []
  // Forgets the calls but not a lasting answer given by mockReturnValue or mockRejectedValue, so a
  // test that sets one puts it back itself.
  vi.clearAllMocks()
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

test('finds a release at the start, loads it when told to, and installs it at once', async () => {
  const manager = create()
  let find = (_version: string) => {}
  // The check is held open until find is called, so that the manager can be seen, and asked again,
  // while it is checking.
  updater.check.mockReturnValueOnce(new Promise((resolve) => { find = resolve }))
  await manager.start()
  expect(manager.summary.status).toBe('checking')
  await manager.runUpdateCheck({ manual: true })
  expect(log()).toContain('Skipped update check because a previous check is still running.')
  find('9.1.0')
  await settle()
  expect(manager.summary).toMatchObject({ status: 'available', availableVersion: '9.1.0', currentVersion: running })

  // This promise is awaited before load.finish, so it has to answer while the download is still
  // running.
  const answer = manager.startUpdateDownload({ installAfterDownload: true })
  expect(await manager.startUpdateDownload()).toEqual({ success: false, message: 'This update is already downloading.' })
  load.progress(step(97))
  expect(await answer).toEqual({ success: true })
  expect(manager.summary).toMatchObject({ status: 'downloading', progressPercent: 97 })
  // 100 MiB less the 97 loaded leaves 3.
  expect(notices.at(-1)).toMatchObject({ detail: '3.0 MB left before Tavrix restarts.', remainingBytes: 3 * MIB })
  load.finish()
  await settle()
  expect(install).toHaveBeenCalledWith({ version: '9.1.0', archive: '/archive' }, expect.any(Function), expect.any(Function))
  // One 'downloading' comes from the start and one from the progress step; null takes the notice
  // away for the install.
  expect(phases()).toEqual(['available', 'downloading', 'downloading', null])
})

test('an update that the user keeps waiting stays ready', async () => {
  // False is the installer's answer when the application did not quit.
  install.mockResolvedValueOnce(false)
  const manager = create()
  await manager.runUpdateCheck({ manual: false })
  void manager.startUpdateDownload({ installAfterDownload: true })
  load.finish()
  await settle()
  expect(manager.summary.status).toBe('ready')
  // The next check finds the same release, which need not be loaded again, or nobody to ask.
  await manager.runUpdateCheck({ manual: false })
  expect(manager.summary.status).toBe('ready')
  // A failed check must not lose the release that has already been loaded.
  updater.check.mockRejectedValueOnce(new Error('Nobody answers.'))
  await manager.runUpdateCheck({ manual: false })
  expect(manager.summary.status).toBe('ready')
  expect(await manager.startUpdateDownload()).toEqual({ success: false, message: 'This update has already been downloaded.' })
  await manager.installUpdateNow()
  // The first install followed the download by itself, the second was asked for here.
  expect(install).toHaveBeenCalledTimes(2)
})

test('what is put away comes back: a found update in hours, a loaded one in minutes, a running download when it is done', async () => {
  const manager = create()
  expect(manager.scheduleUpdateReminder()).toEqual({ success: false, message: 'No update reminder is ready yet.' })
  await manager.runUpdateCheck({ manual: false })
  manager.dismiss()
  // Three hours bring back a found release. A loaded one, further down, takes five minutes.
  await vi.advanceTimersByTimeAsync(3 * 60 * 60_000)
  expect(phases()).toEqual(['available', null, 'available'])

  notices = []
  void manager.startUpdateDownload({ installAfterDownload: true })
  manager.dismiss()
  load.progress(step(50))
  load.finish()
  await settle()
  manager.dismiss()
  await vi.advanceTimersByTimeAsync(5 * 60_000)
  // Progress after the dismissal shows nothing. The end of the download does, and it asks with
  // 'ready' instead of installing, although installAfterDownload was set: who put the notice away
  // is not to be surprised by a restart.
  expect(phases()).toEqual(['downloading', null, 'ready', null, 'ready'])
  expect(install).not.toHaveBeenCalled()
})

test('a skipped version is not offered again in this run', async () => {
  const manager = create()
  expect(manager.skip()).toMatchObject({ success: false })
  await manager.runUpdateCheck({ manual: false })
  expect(manager.skip()).toEqual({ success: true })
  await manager.runUpdateCheck({ manual: false })
  updater.check.mockResolvedValueOnce('9.2.0')
  await manager.runUpdateCheck({ manual: false })
  // The second check found 9.1.0 again and stayed silent; skipping holds for that version, not for
  // a later one.
  expect(notices.map((notice) => notice?.version ?? null)).toEqual(['9.1.0', null, '9.2.0'])
})

test('the end of the application takes the notice along, and a download that it breaks off is no failure', async () => {
  const manager = create()
  await manager.runUpdateCheck({ manual: false })
  void manager.startUpdateDownload()
  await manager.stop()
  // The failure arrives after stop, as from a download that was broken off, and must not add an
  // 'error' to the phases.
  load.fail(new Error('Aborted'))
  await settle()
  expect(phases()).toEqual(['available', 'downloading', null])
})

test('a check without an answer changes nothing, and only who asked for it hears of it', async () => {
  const manager = create()
  const before = manager.summary
  updater.check.mockRejectedValue(new Error('Nobody answers.'))
  await manager.runUpdateCheck({ manual: false })
  expect(manager.summary).toEqual(before)
  expect(log()).toContain('Update check failed. Error: Nobody answers.')
  // An inline check leaves its failure in the summary for whoever shows it there, whereas a manual
  // one opens a box.
  await manager.runUpdateCheck({ manual: false, inline: true })
  expect(manager.summary).toEqual({ ...before, checkFailure: 'Nobody answers.' })
  expect(ask).not.toHaveBeenCalled()
  await manager.runUpdateCheck({ manual: true })
  expect(ask).toHaveBeenCalledWith(expect.objectContaining({ title: 'Update Check Failed', detail: 'Nobody answers.' }))
  // Takes back the lasting rejection set above, which would otherwise fail the checks of the tests
  // that follow.
  updater.check.mockReset().mockResolvedValue('9.1.0')
})

test('a recording or an export is neither ended by an update nor disturbed by its notices', async () => {
  const manager = create()
  isWorking.mockReturnValue(true)
  await manager.runUpdateCheck({ manual: false })
  void manager.startUpdateDownload({ installAfterDownload: true })
  load.finish()
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  // The release found during the work was not announced. 'downloading' appears because the
  // download was asked for, and 'ready' is held back although ten minutes have passed.
  expect(phases()).toEqual(['downloading'])
  expect(install).not.toHaveBeenCalled()
  expect(manager.summary.status).toBe('ready')

  // The user may want it all the same.
  ask.mockResolvedValueOnce(0)
  // Answered with 0, so the work goes on and nothing is installed.
  await manager.installUpdateNow()
  expect(install).not.toHaveBeenCalled()
  isWorking.mockReturnValue(false)
  // Once the work is over, a minute is enough for the withheld notice to appear.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(phases()).toEqual(['downloading', null, 'ready'])
  // Work is reported for a single question, and the usual answer 1 lets the install go ahead.
  isWorking.mockReturnValueOnce(true)
  await manager.installUpdateNow()
  expect(install).toHaveBeenCalledOnce()

  // That was said of the work at that moment. What begins while the update unpacks goes on.
  const mayRestart = () => install.mock.lastCall![2]()
  // The user agreed to end the work that was running when this install began, so new work does not
  // take back the permission.
  isWorking.mockReturnValue(true)
  expect(mayRestart()).toBe(true)
  // This time no work is running when the install begins, so nobody is asked. Work that starts
  // afterwards has no consent, and the restart is refused.
  isWorking.mockReturnValueOnce(false)
  await manager.installUpdateNow()
  expect(mayRestart()).toBe(false)
  isWorking.mockReturnValue(false)
})

test('failures are told, and lead on', async () => {
  const manager = create()
  await manager.runUpdateCheck({ manual: false })
  const answer = manager.startUpdateDownload()
  // The system's wording is replaced by a sentence that tells the user what to do.
  load.fail(new Error('ENOSPC: no space left on device, write'))
  expect(await answer).toEqual({ success: false, message: 'The disk is full. Free some space and try again.' })
  expect(notices.at(-1)).toMatchObject({ phase: 'error', primaryAction: 'install-and-restart', detail: expect.stringContaining('The disk is full.') })
  // A failed download can be tried again as a download, while the failed install below leads back
  // to the install.
  expect(manager.summary.canRetry).toBe('download')

  void manager.startUpdateDownload({ installAfterDownload: true })
  // With the code NOT_READY the archive is not to blame, so the same install is offered again.
  install.mockRejectedValueOnce(Object.assign(new Error('Missing on this machine: ffmpeg'), { code: 'NOT_READY' }))
  load.finish()
  await eventually(() => expect(manager.summary).toMatchObject({ status: 'error', canRetry: 'install' }))
  expect(notices.at(-1)).toMatchObject({ primaryAction: 'install-and-restart', detail: 'Missing on this machine: ffmpeg' })

  void manager.startUpdateDownload({ installAfterDownload: true })
  // Any other failure here counts against the update itself: there is no retry, and the notice
  // leads to the installer instead.
  install.mockRejectedValueOnce(new Error('The downloaded update is version 0.0.9, expected 9.1.0.'))
  load.finish()
  await eventually(() => expect(manager.summary).toMatchObject({ status: 'error', canRetry: undefined }))
  expect(notices.at(-1)).toMatchObject({ primaryAction: 'download-installer', installerUrl: expect.stringContaining('/latest/Tavrix') })
  expect(existsSync(pendingPath)).toBe(false)
})

// Each row holds the record left behind, the summary expected from it and the line in the log. The
// install worked if the running version equals the record's "to".
test.each([
  [{ from: '0.0.1', to: running, at: '' }, { from: '0.0.1', to: running, ok: true }, `Relaunched on ${running} (updated from 0.0.1).`],
  [{ from: running, to: '9.0.0', at: '' }, { from: running, to: '9.0.0', ok: false }, `Install of 9.0.0 did not land; still on ${running}.`],
])('the start after an update %o tells how it went, once', async (pending, lastInstall, line) => {
  writeFileSync(pendingPath, JSON.stringify(pending))
  // The second manager plays the start after the next, when the record has been removed.
  const [manager, next] = [create(), create()]
  await manager.start()
  expect(manager.summary.lastInstall).toEqual(lastInstall)
  expect(log()).toContain(line)
  // A window is there.
  await removePendingUpdate()
  await next.start()
  expect(next.summary.lastInstall).toBeNull()
  await Promise.all([manager.stop(), next.stop()])
})

test('a notice makes way for a take, and comes back after it', async () => {
  const manager = create()
  await manager.runUpdateCheck({ manual: false })
  isWorking.mockReturnValue(true)
  manager.makeWay()
  // Making way twice takes the notice away once: the phases below hold a single null.
  manager.makeWay()
  // Ten minutes of work pass without the notice coming back.
  await vi.advanceTimersByTimeAsync(600_000)
  expect(phases()).toEqual(['available', null])
  isWorking.mockReturnValue(false)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(phases()).toEqual(['available', null, 'available'])
})

test('asks by a box where no notice arrives, and only who wanted to know', async () => {
  // Nothing can be delivered, so a box is the one way left to reach the user.
  const manager = create({ deliver: async () => false })
  await manager.runUpdateCheck({ manual: false })
  expect(ask).not.toHaveBeenCalled()
  // Button 0 accepts the update, which starts the download and, once that has finished, the
  // install.
  ask.mockResolvedValueOnce(0)
  await manager.runUpdateCheck({ manual: true })
  await settle()
  expect(ask).toHaveBeenCalledWith(expect.objectContaining({ title: 'Update Available' }))
  load.finish()
  await settle()
  expect(install).toHaveBeenCalled()

  vi.stubEnv('TAVRIX_DISABLE_AUTO_UPDATES', '1')
  // Without an updater the manager stays idle, and a manual check explains why instead of looking
  // for a release.
  const without = create({ updater: null })
  await without.start()
  await without.runUpdateCheck({ manual: true })
  expect(without.summary.status).toBe('idle')
  expect(ask).toHaveBeenLastCalledWith(expect.objectContaining({ title: 'Updates Not Enabled', detail: expect.stringContaining('TAVRIX_DISABLE_AUTO_UPDATES=1') }))
  expect(log()).toContain('packaged=false mas=no disabled=yes')
})

test('a preview goes through every notice and installs nothing', async () => {
  const manager = create()
  await manager.showPreview()
  expect(await manager.startUpdateDownload()).toEqual({ success: true })
  await vi.advanceTimersByTimeAsync(1500)
  // The list shows the percentage where a notice has one and its phase otherwise. The made-up
  // download rises in steps of 20, and 'ready' stands where 100 would be.
  expect(notices.map((notice) => notice?.progressPercent ?? notice?.phase)).toEqual(['available', 0, 20, 40, 60, 80, 'ready'])
  expect(notices.every((notice) => notice?.isPreview && notice.version === '9.9.9')).toBe(true)
  await manager.installUpdateNow()
  expect(manager.notice).toBeNull()
  expect(install).not.toHaveBeenCalled()

  await manager.runUpdateCheck({ manual: false })
  // A real release is waiting now, so the preview is refused and leaves its notice in place.
  expect([await manager.showPreview(), manager.notice?.version]).toEqual([false, '9.1.0'])
})

// The percentage alone decides the first two texts. In the last row more has arrived than was
// expected, 5 bytes of 2, and the rest reads as zero, not as a negative number.
test.each([
  [{ percent: 100 }, 'Finishing the update download.'],
  [{ percent: 20 }, 'Downloading the update now.'],
  [{ percent: 20, transferredBytes: 5, totalBytes: 2 }, '0.0 MB left'],
])('a download at %o reads "%s"', (progress, text) => {
  expect(downloadingNotice({ version: '2.0.0', currentVersion: '1.0.0' }, progress).detail).toContain(text)
})
