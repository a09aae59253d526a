/*
 * Checks viewUpdate as a table: each row gives a partial host summary and partial user activity,
 * and the texts, the dot and the pill expected from them. The single test body fills in the
 * defaults, calls the function once and compares the parts. Cases in which several conditions hold
 * together fix which one wins, such as an old failed installation during a new check, or a
 * download that can be retried after an installation that failed.
 */
import { expect, test } from 'vitest'
import type { UpdateStatusSummary } from '../../bridge/update-records'
import { viewUpdate, type UpdateActivity } from './update-view'

/**
 * Both records fit a running version of 1.1.0: the first installation arrived at it, the second
 * tried to leave it for 1.2.0 and did not succeed. They must keep agreeing with the currentVersion
 * set in the test below.
 */
const [updated, notInstalled] = [{ from: '1.0.0', to: '1.1.0', ok: true }, { from: '1.1.0', to: '1.2.0', ok: false }]

/** What the host says and what the user does; then message, action (an asterisk: disabled), dot and pill. */
const rows: [Partial<UpdateStatusSummary> | null, Partial<UpdateActivity>, string, string, boolean, string | null][] = [
  [null, {}, 'Check whether a newer version is out.', 'Check for updates', false, null],
  [{ status: 'idle' }, { hasChecked: true }, 'Updates only work in an installed build.', 'Check for updates', false, null],
  [{ status: 'checking' }, {}, 'Check whether a newer version is out.', 'Check for updates', false, null],
  [{ status: 'checking', lastInstall: notInstalled }, {}, 'Check whether a newer version is out.', 'Check for updates', false, null],
  [{ status: 'checking' }, { checking: true }, 'Checking for updates…', 'Checking…*', false, null],
  [{ status: 'up-to-date' }, {}, "You're on the latest version.", 'Check for updates', false, null],
  [{ status: 'up-to-date', checkFailure: 'Nobody answers.' }, { hasChecked: true }, "Couldn't check for updates. Nobody answers.", 'Check for updates', false, null],
  [{ status: 'up-to-date', lastInstall: updated }, {}, 'Updated from 1.0.0 to 1.1.0.', 'Check for updates', false, 'Updated to 1.1.0 (Updated from 1.0.0 to 1.1.0)'],
  [{ status: 'available', availableVersion: '1.2.0' }, {}, 'Version 1.2.0 is available.', 'Update to 1.2.0', true, 'Update to 1.2.0 (New version: 1.1.0 → 1.2.0)'],
  [{ status: 'available', availableVersion: '1.2.0' }, { acting: true }, 'Version 1.2.0 is available.', 'Update to 1.2.0*', true, 'Starting… (New version: 1.1.0 → 1.2.0)'],
  [{ status: 'downloading', availableVersion: '1.2.0', progressPercent: 42.6 }, {}, 'Downloading 1.2.0… 43%', 'Check for updates*', false, 'Updating · 43% (Downloading 1.1.0 → 1.2.0)'],
  [{ status: 'ready', availableVersion: '1.2.0' }, {}, 'Version 1.2.0 is downloaded — restart to finish.', 'Restart to update', true, 'Restart to update (New version: 1.1.0 → 1.2.0)'],
  [{ status: 'installing', availableVersion: '1.2.0' }, {}, 'Installing 1.2.0…', 'Check for updates*', false, 'Installing… (Installing 1.1.0 → 1.2.0 — Tavrix will close and reopen.)'],
  [{ status: 'error', availableVersion: '1.2.0', detail: 'The disk is full.' }, {}, "The last update didn't install. The disk is full.", 'Download installer', true,
    'Update failed (Update failed (1.1.0 → 1.2.0): The disk is full. Download the installer instead.)'],
  [{ status: 'error', availableVersion: '1.2.0', detail: 'The download broke off.', canRetry: 'download', lastInstall: notInstalled }, {}, "The update couldn't be downloaded. The download broke off.", 'Update to 1.2.0', true,
    'Update failed (Update failed (1.1.0 → 1.2.0): The download broke off. Click to load it again.)'],
  [{ status: 'error', availableVersion: '1.2.0', detail: 'Missing on this machine: ffmpeg', canRetry: 'install' }, {}, "The last update didn't install. Missing on this machine: ffmpeg", 'Try again', true,
    'Update failed (Update failed (1.1.0 → 1.2.0): Missing on this machine: ffmpeg. Click to try again.)'],
  [{ status: 'error' }, {}, "The last update didn't install.", 'Download installer', true, 'Update failed (Update failed: unknown error. Download the installer instead.)'],
  [{ status: 'up-to-date', lastInstall: notInstalled }, {}, "The last update didn't install.", 'Download installer', true,
    "Update failed (The update to 1.2.0 didn't install — you're still on 1.1.0. Download the installer instead.)"],
]

// The first three placeholders of the title take summary, activity and message, so a failing row
// is named by its input and its expected text.
test.each(rows)('%o with %o reads "%s"', (summary, activity, message, action, dot, pill) => {
  // A null summary passes through the && untouched, so the first row tests the time before the
  // host has answered. Other rows are laid over an idle status with no version on offer, and a row
  // names only what differs from that.
  const view = viewUpdate(
    summary && { status: 'idle', currentVersion: '1.1.0', availableVersion: null, ...summary },
    { checking: false, hasChecked: false, acting: false, ...activity },
  )
  expect(view.message).toBe(message)
  // The asterisk folds the disabled flag into the label: a running check gives "Checking…" and
  // disabled, which reads "Checking…*". A button wrongly enabled thus fails the row just as a
  // wrong label does.
  expect(view.actionLabel + (view.disabled ? '*' : '')).toBe(action)
  expect(view.dot).toBe(dot)
  // Label and tooltip are joined into one string, so 42.6 percent is expected as "Updating · 43%
  // (Downloading 1.1.0 → 1.2.0)". Without a pill the && yields null, which must match the row's
  // null exactly.
  expect(view.pill && `${view.pill.label} (${view.pill.tooltip})`).toBe(pill)
})
