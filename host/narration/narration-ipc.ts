// The channels by which pages have scripts spoken.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { narrationTesterRoot, type NarrationResult } from '../../bridge/narration-records'
import { appApiOperations as operations } from '../../bridge/operations'
import type { OkResult } from '../../bridge/records'
import type { DesktopWindow } from '../../desktop/desktop'
import { handle, send } from '../bridge'
import { loadRecordingNotes, saveRecordingNotes } from '../library/recording-notes'
import { addressOnPageServer } from '../windows/page-address'
import { whenPageIsGone } from '../windows/page-gone'
import { resolveRendererFilePath } from '../page-server'
import { getDesktop } from '../running-desktop'
import { revealWindow, whenPainted } from '../windows/windows'
import { generateNarration } from './generate-narration'
import { localVoicesDir } from './local-voices'

const TESTER_PAGE = 'narration-tester.html'

export function registerNarrationIpc(): void {
  // `recordingPath` is split off because it is for keeping the take, not for speaking it.
  handle(operations.generateNarration, async (page, script, { recordingPath, ...options } = {}) => {
    // Turns false if the page goes while the script is spoken. `finally(release)` ends the watch
    // however the narration turns out.
    let hasAsker = true
    const release = whenPageIsGone(page, () => { hasAsker = false })
    const answer = await generateNarration(script, options, (progress) => send(page, operations.onNarrationProgress, progress)).finally(release)
    // A page that is still there gets the answer itself, so null clears a take kept earlier; for a
    // page that is gone the take is noted. A failed narration leaves the notes alone.
    if (recordingPath && answer.ok) await keepTake(recordingPath, hasAsker ? null : takeNote(answer, options.voice))
    return answer
  })
  handle(operations.openNarrationTester, openNarrationTester)
  handle(operations.hasNarrationTester, hasTesterPage)
}

/**
 * Cuts the prefix off by its length without looking at it, so `requestPath` must begin with
 * `narrationTesterRoot`.
 */
export const findNarrationTesterFile = (requestPath: string) =>
  resolveRendererFilePath(localVoicesDir(), requestPath.slice(narrationTesterRoot.length))

/**
 * Local voices give neither length nor segments, so their `timing` is null.
 */
const takeNote = ({ path, durationSec, segments }: NarrationResult & { ok: true }, voice?: string) =>
  ({ audioPath: path, takeVoice: voice, timing: durationSec && segments?.length ? { durationSec, segments } : null })

/** The editor offers it when the recording is opened again. Null when a page has got a later one. */
async function keepTake(recordingPath: string, newTake: ReturnType<typeof takeNote> | null): Promise<void> {
  const { notes } = await loadRecordingNotes(recordingPath)
  // With nothing to keep and nothing to clear, the notes are not written.
  if (!newTake && !notes?.newTake) return
  const kept = await saveRecordingNotes(recordingPath, { newTake }, notes)
  if (!kept.success) console.warn('A voice could not be kept with its recording:', kept.error)
}

const hasTesterPage = () => existsSync(join(localVoicesDir(), TESTER_PAGE))

/**
 * The promise stays after the window has closed or its opening has failed; `openNarrationTester`
 * sorts out both before it opens another.
 */
let tester: Promise<DesktopWindow> | null = null

/** Whoever develops the local voices tries them there. The page is theirs, too. */
async function openNarrationTester(): Promise<OkResult> {
  const open = await tester?.catch(() => null)
  if (open && !open.isGone()) {
    revealWindow(open)
    return { ok: true }
  }
  // Asked after the open window, which is thus revealed even if the page's file has gone since.
  if (!hasTesterPage()) {
    return { ok: false, error: `The narration tester is for developing voices, and ${TESTER_PAGE} is not in the tts folder.` }
  }
  tester = getDesktop().openWindow({
    url: addressOnPageServer(`${narrationTesterRoot}/${TESTER_PAGE}`), title: 'Narration Tester',
    bounds: { width: 460, height: 580 }, background: '#0f0f12',
  })
  const window = await tester
  whenPainted(window, () => window.show())
  return { ok: true }
}
