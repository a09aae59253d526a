// The channels by which pages have scripts spoken.

import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { narrationTesterRoot, type NarrationResult } from '../../bridge/narration-records'
import { appApiOperations as operations } from '../../bridge/operations'
import type { OkResult } from '../../bridge/records'
import type { DesktopWindow } from '../../desktop/desktop'
import { handle, send } from '../bridge'
import { loadRecordingNotes, saveRecordingNotes } from '../library/recording-notes'
import { addressOnPageServer } from '../page-address'
import { whenPageIsGone } from '../page-gone'
import { resolveRendererFilePath } from '../page-server'
import { getDesktop } from '../running-desktop'
import { revealWindow, whenPainted } from '../windows'
import { generateNarration } from './generate-narration'
import { localVoicesDir } from './local-voices'

const TESTER_PAGE = 'narration-tester.html'

export function registerNarrationIpc(): void {
  handle(operations.generateNarration, async (page, script, { recordingPath, ...options } = {}) => {
    let hasAsker = true
    const release = whenPageIsGone(page, () => { hasAsker = false })
    const answer = await generateNarration(script, options, (progress) => send(page, operations.onNarrationProgress, progress))
    release()
    if (!hasAsker && recordingPath && answer.ok) await keepTake(recordingPath, answer, options.voice)
    return answer
  })
  handle(operations.openNarrationTester, openNarrationTester)
  handle(operations.hasNarrationTester, hasTesterPage)
}

export const findNarrationTesterFile = (requestPath: string) =>
  resolveRendererFilePath(localVoicesDir(), requestPath.slice(narrationTesterRoot.length))

/** The editor offers it when the recording is opened again. */
async function keepTake(recordingPath: string, { path, durationSec, segments }: NarrationResult & { ok: true }, voice?: string): Promise<void> {
  const newTake = { audioPath: path, takeVoice: voice, timing: durationSec && segments?.length ? { durationSec, segments } : null }
  const { notes } = await loadRecordingNotes(recordingPath)
  const kept = await saveRecordingNotes(recordingPath, { newTake }, notes)
  if (!kept.success) console.warn(`The voice ${path} could not be kept with its recording:`, kept.error)
}

const hasTesterPage = () => stat(join(localVoicesDir(), TESTER_PAGE)).then(() => true, () => false)

let tester: Promise<DesktopWindow> | null = null

/** Whoever develops the local voices tries them there. The page is theirs, too. */
async function openNarrationTester(): Promise<OkResult> {
  const open = await tester?.catch(() => null)
  if (open && !open.isGone()) {
    revealWindow(open)
    return { ok: true }
  }
  if (!await hasTesterPage()) {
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
