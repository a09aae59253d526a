// The narration studio's questions to the service's AI. All are about the recording that the editor shows.

import { wrenlowOperations as operations } from '../../bridge/operations'
import type { CapturedEvent, CaptureSessionMeta } from '../../bridge/records'
import type {
  CreatedIssue, IssueRequest, NoteFrame, NoteQuestions, RefinedScript, RefineRequest, ScriptParts, ScriptRequest, WrittenScript,
} from '../../bridge/script-records'
import type { ServiceAnswer } from '../../bridge/service-records'
import type { DesktopWindow } from '../../desktop/desktop'
import { handle } from '../bridge'
import { appendDebugLog } from '../debug-log'
import { onBarLeft } from '../windows/hud-window'
import { onQuit } from '../quit'
import { getBridgeOwner } from '../service/bridge-owner'
import {
  createServiceIssue, requestCaptureScript, requestNoteQuestions, requestScriptRefinement, uploadCaptureSession,
} from '../service/script-client'
import { checkServiceAuthExpiry } from '../service/sign-in'
import { getActiveCaptureSession, useFinalizedSessions } from '../steps/capture-session'
import { refreshAiAccess } from './ai-access'
import { keepReadyScript, offerReadyScripts, writeFirstScript } from './first-script'
import { buildIssueContext } from './issue-context'
import { getOpenSteps } from './open-steps'
import {
  beginNextPart, callOffNextPart, clearScriptParts, endSeries, isNextPart, listEarlierParts, readScriptParts, saveScriptPart, titleFromEvents, titleFromScript,
  whenPartsAreSaved,
} from './script-parts'

const log = (text: string) => appendDebugLog('rec', text)
/**
 * The literal type of `ok` lets each caller return this where a `ServiceAnswer` is expected and
 * lets the page tell both outcomes apart by `ok` alone.
 */
const failed = (error: string) => ({ ok: false as const, error })

/**
 * Connects the editor's questions to the functions below and hooks the walkthrough's bookkeeping
 * into recording, bar and quitting. The four questions that go through `checkingOwner` are already
 * running when it receives them: it gets a promise, not a function to call.
 */
export function registerScriptsIpc(): void {
  useFinalizedSessions(writeFirstScript)
  handle(operations.aiAccess, async () => {
    const access = await refreshAiAccess()
    // Only `as` and `repoId` go to the page; `access.auth` stays in the host. A refusal is passed
    // on whole, so the page also gets its `reason`.
    return access.ok ? { ok: true as const, as: access.as, repoId: access.repoId } : access
  })
  handle(operations.noteQuestions, (_page, frames) => checkingOwner(askNoteQuestions(frames ?? [])))
  handle(operations.generateScript, (page, request) => checkingOwner(generateScript(page, request)))
  handle(operations.refineScript, (_page, request) => checkingOwner(refineScript(request)))
  handle(operations.createIssue, (_page, issue) => checkingOwner(createIssue(issue)))
  handle(operations.getIssueContext, buildIssueContext)

  handle(operations.getParts, async () => {
    // The editor asks when it opens.
    void offerReadyScripts().catch((error) => console.warn('A script that waits could not be read:', error))
    // The answer does not wait for the offer above, so a waiting script that cannot be read leaves
    // the list of parts unharmed.
    return getParts()
  })
  // The series ends together with its parts, so a next part announced earlier does not outlive the
  // parts it was to continue.
  handle(operations.clearParts, async () => {
    await clearScriptParts()
    await endSeries()
    return { ok: true as const }
  })
  // A script of nothing but spaces becomes '' and counts as none in `startNextPart`.
  handle(operations.startNextPart, (_page, { script }) => startNextPart(script?.trim() ?? ''))
  // The session is looked up at the moment the bar is left, not at registration: `callOffNextPart`
  // needs it to tell a part that was never recorded from one that was.
  onBarLeft(() => void callOffNextPart(getActiveCaptureSession()))
  onQuit('the parts of a walkthrough', whenPartsAreSaved)
}

/** The service may have refused because the owner's sign-in has ended. All windows then offer to sign in again. */
async function checkingOwner<Data>(asked: Promise<ServiceAnswer<Data>>): Promise<ServiceAnswer<Data>> {
  const answer = await asked
  const owner = getBridgeOwner()
  // Any refusal leads here, even a missing title, since the answer does not say whether the
  // sign-in was the cause. The check is not awaited: the page gets its answer at once, and a
  // sign-out follows later.
  if (!answer.ok && owner) void checkServiceAuthExpiry(owner.token)
  return answer
}

/** The service's own id for the steps; it forgets them, so they are sent anew each time. */
async function upload(events: CapturedEvent[], meta: CaptureSessionMeta | null): Promise<{ ok: true; id: string } | { ok: false; error: string }> {
  // Without steps the service is not called at all; the questions, the script and the chat all
  // stop here with the same message.
  if (!events.length) return failed('No captured events yet.')
  const uploaded = await uploadCaptureSession(events, meta)
  return 'error' in uploaded ? failed(uploaded.error) : { ok: true, ...uploaded }
}

/**
 * Goes the way that the script and the chat go too: access, then the open steps, then their
 * upload, whose id the AI request needs. With no frames it is a text pass.
 */
async function askNoteQuestions(frames: NoteFrame[]): Promise<ServiceAnswer<NoteQuestions>> {
  const access = await refreshAiAccess()
  if (!access.ok) return access
  const { events, session } = await getOpenSteps()
  const steps = await upload(events, session?.meta ?? null)
  if (!steps.ok) return steps
  log(`note-questions: ${frames.length ? `vision pass (${frames.length} frame${frames.length > 1 ? 's' : ''})` : 'text pass'}`)
  const asked = await requestNoteQuestions(access.auth, steps.id, frames)
  if ('error' in asked) return failed(asked.error)
  // A degraded answer is still an `ok` one; the page receives `degraded` along with the rest.
  if (asked.degraded) log(`note-questions: DEGRADED (${asked.degraded}) — asked nothing`)
  return { ok: true, ...asked }
}

/**
 * Writes the script for the open recording, keeps it as that recording's part and, in a parts
 * mode, ends the series. `partsMode` is taken out of the request because 'none' must reach the
 * service as no mode.
 */
async function generateScript(page: DesktopWindow, { partsMode, ...request }: ScriptRequest): Promise<ServiceAnswer<WrittenScript>> {
  const access = await refreshAiAccess()
  if (!access.ok) return access
  if (!access.repoId) return failed('Select a repo first — the script is written from its QUENBY.md.')
  // Read once, before the slow calls. The finished script is saved under this `sessionId` even if
  // another recording has been opened by then.
  const { events, sessionId, session, partId, videoStartedAt, takeName } = await getOpenSteps()
  const frames = request.visualContext ? `, ${request.visualContext.length} silent-stretch frames` : ''
  // The language and style named after `??` are for the log line only; the request itself goes out
  // without them when the page gave none.
  if (events.length) log(`generate-script: uploading ${events.length} events (lang=${request.lang ?? 'hi'}, style=${request.style ?? 'demo'}${frames})`)
  const steps = await upload(events, session?.meta ?? null)
  if (!steps.ok) return steps
  log(`generate-script: calling the script AI (session ${steps.id})`)
  const mode = partsMode === 'none' ? undefined : partsMode
  // Earlier parts are read only when a mode asks for them. `partId` keeps the open recording from
  // being listed as its own predecessor.
  const earlier = mode ? await listEarlierParts(partId) : []
  if (mode) log(`generate-script: ${mode} from ${earlier.length} earlier part(s)`)
  // The page's request is spread first, so the repository and mode settled here win over fields of
  // the same name. Of each earlier part only four fields are sent; its session id and finishing
  // time stay here.
  const written = await requestCaptureScript(access.auth, steps.id, {
    ...request, repoId: access.repoId, partsMode: mode,
    previousParts: earlier.map(({ title, script, events, durationSec }) => ({ title, script, events, durationSec })),
  })
  if ('error' in written) {
    log(`generate-script: failed — ${written.error}`)
    return failed(written.error)
  }
  log(`generate-script: got ${written.script.length} chars from ${written.model ?? 'unknown model'}`)
  // A video without a capture session has no part to be kept under; its script is only returned.
  if (sessionId) await saveScriptPart(sessionId, { script: written.script, events, finalDurationMs: session?.meta?.finalDurationMs })
  // Whoever has left the editor meanwhile finds it there again.
  if (sessionId && page.isGone()) await keepReadyScript({ sessionId, script: written.script, videoStartedAt, takeName })
  // Reached only after success: a failed request returns above and leaves the series open, so the
  // next part can be tried again. A script without a mode leaves it open as well.
  if (mode && await isNextPart(partId, session)) await endSeries()
  return { ok: true, ...written }
}

/**
 * Sends the chat along with freshly uploaded steps. Unlike `generateScript` it saves no part and
 * works without a chosen repository.
 */
async function refineScript(request: RefineRequest): Promise<ServiceAnswer<RefinedScript>> {
  const access = await refreshAiAccess()
  if (!access.ok) return access
  if (!request.messages?.length) return failed('No message to send.')
  const { events, session } = await getOpenSteps()
  const steps = await upload(events, session?.meta ?? null)
  if (!steps.ok) return steps
  log(`refine-script: ${request.messages.length} msgs (session ${steps.id})`)
  const refined = await requestScriptRefinement(access.auth, steps.id, { ...request, repoId: access.repoId ?? undefined })
  if (!('error' in refined)) return { ok: true, ...refined }
  log(`refine-script: failed — ${refined.error}`)
  return failed(refined.error)
}

/**
 * The title is checked before access, so an empty one is refused even when nobody is signed in.
 */
async function createIssue({ title, body }: IssueRequest): Promise<ServiceAnswer<CreatedIssue>> {
  if (!title?.trim()) return failed('Title required.')
  const access = await refreshAiAccess()
  if (!access.ok) return access
  const { session } = await getOpenSteps()
  // `||` and not `??`: a recording begun without a repository carries '', which must fall through
  // to the one chosen now.
  const repoId = session?.repoId || access.repoId
  if (!repoId) return failed('No repo selected for this recording.')
  const tester = session?.tester
  const created = await createServiceIssue(access.auth, { repoId, title, body, testerName: tester?.name, testerEmail: tester?.email })
  if ('error' in created) return failed(created.error)
  log(`create-issue: created as ${access.as}${tester ? ` (tester: ${tester.name})` : ''} → ${created.issueUrl}`)
  return { ok: true, ...created }
}

/**
 * The list carries each script's length instead of its text, and null for a missing title or
 * duration.
 */
async function getParts(): Promise<ScriptParts> {
  const { partId, session } = await getOpenSteps()
  const parts = await listEarlierParts(partId)
  return {
    parts: parts.map(({ sessionId, title = null, durationSec = null, script = '', finishedAt }) =>
      ({ sessionId, title, durationSec, chars: script.length, finishedAt })),
    continuing: await isNextPart(partId, session),
  }
}

async function startNextPart(script: string): Promise<ServiceAnswer> {
  const { events, session, partId } = await getOpenSteps()
  // Saves what the open recording has so far, so that the next part can build on it. With neither
  // script nor steps there is nothing to save, and an existing part is left as it is.
  if (partId && (script || events.length)) {
    // A page's name comes first, the script's opening second: with no page among the steps,
    // "Welcome back. Today we look at exports." gives "Welcome back."
    const title = titleFromEvents(events) ?? titleFromScript(script)
    await saveScriptPart(partId, { script, events, finalDurationMs: session?.meta?.finalDurationMs, title })
  }
  // Asked after the save above, so that the open recording itself counts as something to continue
  // from, even when it is the first.
  if (!(await readScriptParts()).length) {
    return failed("Nothing to continue from yet. Write this recording's script first, then record the next part.")
  }
  await beginNextPart()
  return { ok: true }
}
