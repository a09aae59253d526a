/*
 * Takes a script from the click to the finished text. `startScriptWriting` first has the marked
 * spots reviewed, with screenshots where the AI has questions, and either leaves those questions
 * for the user or goes straight on to `runGenerate`, which the question card calls later in the
 * other case. `runGenerate` adds pictures of silent moments, asks the host and stores the result.
 * Progress, notices and errors go to the writing state of the work that was passed in, while a
 * refusal goes to the narration's `access`. Since another recording may be opened during any wait,
 * the steps compare the work with the open one again.
 */
import { errorText } from '../../../bridge/error-text'
import type { WrenlowApi } from '../../../bridge/operations'
import type {
  NarrationLanguage, NoteAnswer, NoteFrame, NoteQuestion, PartsMode, ScriptRequest, VisualContextFrame, ZoomHint,
} from '../../../bridge/script-records'
import { pageObjects } from '../../shell/page-objects'
import { openSteps } from '../captured-steps'
import type { Narration } from '../narration'
import type { NarrationEditor } from '../narration-editor'
import type { NarrationWork } from '../narration-work'
import { notWriting } from '../under-way'
import { voiceGender } from '../voice/voices'
import { formatDurationShort, pluralize } from '../wording'
import { partsModeOf } from './earlier-parts'
import { askQuestions } from './open-questions'
import { pickSilentMoments } from './silent-moments'

const NEEDS_RESTART = 'Quit & relaunch Tavrix — this feature needs a restart.'
const NEEDS_REPOSITORY = 'Select a repo first — the script is written from its QUENBY.md.'
const UNKNOWN = 'unknown error'

/** The host takes the steps of the recording that is open, so the rest would be written from another one's. */
const ANOTHER_OPENED = 'Another recording was opened before this script was written. Generate it again.'

/** What every request about a script says of the film and its narrator. */
export function scriptFacts({ state: { choices } }: Narration, editor: NarrationEditor | null) {
  // Without an editor the duration is undefined and the zooms are an empty list, so a request can
  // still be made.
  return {
    gender: voiceGender(choices.engine, choices.voice),
    style: choices.style,
    durationSec: editor?.timelineDurationSec,
    zooms: (editor?.zoomRegions ?? []).map(({ startMs, endMs, depth, focus }): ZoomHint => ({ startMs, endMs, depth, cx: focus.cx, cy: focus.cy })),
  }
}

/** Reviews the marked spots with the AI, then has the script written, unless there are questions for the user. */
export async function startScriptWriting(narration: Narration, work: NarrationWork): Promise<void> {
  const host = pageObjects.wrenlow
  // Clears what an earlier run left behind, but keeps the flag in case a run is still going on.
  work.setWriting({ ...notWriting, isWriting: work.state.writing.isWriting })
  if (!host?.generateScript) return work.setWriting({ error: NEEDS_RESTART })
  const { access } = narration.state
  if (access?.ok && access.repoId === null) return work.setWriting({ error: NEEDS_REPOSITORY })
  // Taken before the review, which can last a while: whatever the user types during it must count
  // as a change when the script arrives.
  const scriptBefore = work.state.draft.script
  if (host.noteQuestions) {
    work.setWriting({ isWriting: true })
    // A review that throws counts as done, so its failure does not keep the script from being
    // written.
    const isAnswered = await reviewMarkedSpots(narration, work, host.noteQuestions).catch(() => true)
    work.setWriting({ isWriting: false, progress: null })
    // Either questions now wait for the user, whose last answer starts `runGenerate`, or access
    // was refused.
    if (!isAnswered) return
  }
  await runGenerate(narration, work, { scriptBefore })
}

/** Answers whether the script can be written now. */
async function reviewMarkedSpots(narration: Narration, work: NarrationWork, noteQuestions: WrenlowApi['noteQuestions']): Promise<boolean> {
  const editor = narration.editorOf(work)
  work.setWriting({ progress: 'Reviewing your marked spots…' })
  const review = await noteQuestions()
  // A failure with a reason is a refusal and ends the run; one without a reason costs only the
  // review, and writing goes on.
  if (!review.ok && review.reason) {
    narration.store.setState({ access: { ok: false, reason: review.reason, error: review.error } })
    return false
  }
  if (!review.ok) {
    work.setWriting({ notice: `Couldn’t reach the AI to review your marked spots (${review.error || UNKNOWN}) — writing from the events alone.` })
    return true
  }
  let questions = review.questions ?? []
  if (review.degraded) work.setWriting({ notice: 'The AI couldn’t review your marked spots — writing from the events alone.' })

  // The first call went without pictures and tells which spots are unclear; only those are
  // captured, and none without an editor.
  const frames = questions.length > 0 && editor ? await captureSpots(narration, work, questions, editor) : []
  if (frames.length > 0 && narration.state.work === work) {
    work.setWriting({ progress: `Sending ${pluralize(frames.length, 'screenshot')} to the AI to review…` })
    const seen = await noteQuestions(frames)
    if (!seen.ok) {
      questions = []
      work.setWriting({ notice: `Couldn’t send your screenshots to the AI (${seen.error || UNKNOWN}) — writing from the events alone.` })
    } else if (seen.questions) {
      // The second answer replaces the first. An empty list means that the screenshots settled
      // everything and writing can start; if the answer has no list, the earlier questions stand.
      questions = seen.questions
      work.setWriting({ notice: seen.degraded ? 'The AI looked at your screenshots but couldn’t finish — writing from the events alone.' : null })
    }
  }
  if (questions.length > 0) work.setWriting({ questions: askQuestions(questions) })
  return questions.length === 0
}

async function captureSpots(
  narration: Narration, work: NarrationWork, questions: readonly NoteQuestion[], editor: NarrationEditor,
): Promise<NoteFrame[]> {
  const count = questions.length
  work.setWriting({ progress: `${pluralize(count, 'spot')} unclear — grabbing screenshots…` })
  const frames: NoteFrame[] = []
  for (const { id, tMs, label } of questions) {
    // The editor shows another film once another recording is open, so further frames would not
    // belong to these questions.
    if (narration.state.work !== work) break
    work.setWriting({ progress: `📸 Capturing ${formatDurationShort(tMs)} — “${label.slice(0, 28)}”…` })
    const dataUrl = await editor.captureFrame(tMs)
    if (dataUrl) frames.push({ id, dataUrl })
  }
  return frames
}

/**
 * Language and parts mode, where left out, are taken from the current choices and the work when
 * the request is built.
 */
export interface GenerateOptions {
  readonly noteAnswers?: readonly NoteAnswer[]
  readonly lang?: NarrationLanguage
  readonly partsMode?: PartsMode
  /** The text as it was when the script was asked for. */
  readonly scriptBefore?: string
}

/** Has one script written. It lands in the work that it was asked for, in place of the text that stood there then. */
export async function runGenerate(narration: Narration, work: NarrationWork, options: GenerateOptions = {}): Promise<{ script: string } | { error: string }> {
  const host = pageObjects.wrenlow
  if (!host?.generateScript) return { error: 'Script writer unavailable' }
  // The question card passes no earlier text, so there the text at the time of this call is the
  // one to compare with.
  const { scriptBefore = work.state.draft.script } = options
  const editor = narration.editorOf(work)
  const fail = (error: string) => {
    // What it says of the events holds only for a script that was written.
    work.setWriting({ notice: null, error })
    return { error }
  }
  work.setWriting({ isWriting: true, error: null })
  try {
    const visualContext = await captureSilence(narration, work, editor)
    // Checked after the captures, the last wait before the request, and before the steps of the
    // wrong recording can be used.
    if (narration.state.work !== work) return fail(ANOTHER_OPENED)
    const { choices } = narration.state
    const facts = scriptFacts(narration, editor)
    const request: ScriptRequest = {
      ...facts,
      lang: options.lang ?? choices.lang,
      partsMode: options.partsMode ?? partsModeOf(narration.state, work.state),
      ...(options.noteAnswers && { noteAnswers: [...options.noteAnswers] }),
      ...(visualContext.length > 0 && { visualContext }),
    }
    const answer = await host.generateScript(request)
    if (answer.ok && answer.script) {
      const { script } = answer
      // Stored in any case, so the script can still be taken over by hand if it does not replace
      // the text below.
      work.store.setState({ aiScript: { text: script, gender: facts.gender } })
      work.setWriting({ questions: null })
      // What was typed meanwhile stays; the new script is offered beside it.
      if (work.state.draft.script === scriptBefore) work.replaceScript({ script, scriptGender: facts.gender })
      return { script }
    }
    // An answer that is ok but has no script carries neither error nor reason and ends in the
    // general message.
    const { error = '', reason = undefined } = answer.ok ? {} : answer
    if (!reason) return fail(error || 'Script generation failed.')
    // A refusal is shown through `access` and not as a writing error, and it also disables the
    // generate button.
    narration.store.setState({ access: { ok: false, reason, error } })
    work.setWriting({ notice: null })
    return { error: error || 'Script generation failed.' }
  } catch (error) {
    return fail(errorText(error))
  } finally {
    // Runs on each way out of the `try`, early returns included, so the panel does not stay
    // locked.
    work.setWriting({ isWriting: false, progress: null })
  }
}

async function captureSilence(narration: Narration, work: NarrationWork, editor: NarrationEditor | null): Promise<VisualContextFrame[]> {
  if (!editor) return []
  // The editor gives seconds, the moments are in milliseconds: a film of 90 s is passed as 90000.
  const moments = pickSilentMoments(openSteps(narration.state), editor.videoDurationSec * 1000)
  if (moments.length > 0) work.setWriting({ progress: `📸 Capturing ${pluralize(moments.length, 'silent moment')}…` })
  const frames: VisualContextFrame[] = []
  for (const moment of moments) {
    if (narration.state.work !== work) break
    const dataUrl = await editor.captureFrame(moment.tMs)
    // A moment whose capture gives nothing is left out, so the list may be shorter than the
    // moments, or empty.
    if (dataUrl) frames.push({ ...moment, dataUrl })
  }
  work.setWriting({ progress: null })
  return frames
}
