// What coding agents ask of the narration. They get the panel's state as it is, and have done what its buttons do.

import { errorText } from '../../bridge/error-text'
import type { StudioAnswer, StudioRequest } from '../../bridge/studio-records'
import { soundLengthSec } from '../media/sound-length'
import { isFiniteNumber } from '../model/values'
import { recordEditorAction } from '../shell/action-log'
import { pageObjects } from '../shell/page-objects'
import { translate } from '../shell/translate'
import { openSteps } from './captured-steps'
import type { Narration } from './narration'
import type { NarrationWork } from './narration-work'
import { overhangOf } from './placed-take'
import { runGenerate } from './script/script-writing'
import { voiceScript } from './voice/voice-script'

/** The host repeats a request until it is answered, and the panel may go and come back meanwhile. */
const handledIds = new Set<string>()

/** Answers how to stop. */
export function answerAutomation(narration: Narration): () => void {
  const host = pageObjects.wrenlow
  const stop = host?.onAutomation?.((request) => {
    // The id is noted before the work starts, so a repeat that arrives while a slow generation is
    // still running is dropped instead of starting a second one. The set lives outside the
    // function, so it outlasts a panel that is closed and opened again.
    if (handledIds.has(request.id)) return
    handledIds.add(request.id)
    // An error thrown on the way becomes an ok: false answer, because the host goes on repeating a
    // request that gets none.
    void carryOut(narration, request)
      .catch((error): StudioAnswer => ({ ok: false, error: errorText(error) }))
      .then((answer) => host.automationResult(request.id, answer))
  })
  return () => stop?.()
}

async function carryOut(narration: Narration, { action, args = {} }: StudioRequest): Promise<StudioAnswer> {
  // The work is taken once, before anything is awaited, so a long action stays with the recording
  // that was open when the request came.
  const { work, choices } = narration.state
  const lang = args.lang || choices.lang
  // A language named in the request also becomes the panel's own choice. An empty one falls back
  // to what is chosen there.
  if (lang !== choices.lang) narration.choose({ lang })
  switch (action) {
    case 'state': return { ok: true, lang: choices.lang, ...await describe(narration, work) }
    case 'generate-script': {
      narration.openStudio(1)
      const partsMode = args.parts === 'continue' || args.parts === 'rewrite-all' ? args.parts : 'none'
      const written = await runGenerate(narration, work, { lang, partsMode })
      return 'error' in written ? { ok: false, ...written } : { ok: true, ...written }
    }
    case 'set-script': {
      const { text = '' } = args
      // Blank text is refused before the studio opens, so the present script stays. Accepted text
      // is kept untrimmed: two spaces, "Hi" and one more space count as 5 chars.
      if (!text.trim()) return { ok: false, error: 'Empty script' }
      narration.openStudio(1)
      work.replaceScript({ script: text, scriptGender: null })
      return { ok: true, chars: text.length }
    }
    case 'generate-audio': {
      const take = await voiceScript(narration, work, work.state.draft.script, lang)
      if ('error' in take) return { ok: false, ...take }
      // The length is null when the sound cannot be read, and the answer is still ok because the
      // take exists.
      return { ok: true, audioPath: take.path, audioDurationSec: await soundLengthSec(take.path) }
    }
    case 'add-audio-to-video': return addAudio(narration, work, args.startSec)
    default: return { ok: false, error: `Unknown action ${String(action)}` }
  }
}

/**
 * A video length of 0 is told as null. The audio counts as added only if the timeline holds this
 * very path, so an earlier take lying there gives false.
 */
async function describe(narration: Narration, work: NarrationWork) {
  const { audioPath } = work.state.draft
  const audioDurationSec = audioPath === null ? null : await soundLengthSec(audioPath)
  const editor = narration.editorOf(work)
  return {
    script: work.state.draft.script,
    capturedSteps: openSteps(narration.state).length,
    videoDurationSec: editor?.videoDurationSec || null,
    audioPath,
    audioDurationSec,
    audioAddedToVideo: audioPath !== null && editor?.narrationOnTimeline?.audioPath === audioPath,
  }
}

async function addAudio(narration: Narration, work: NarrationWork, wantedSec: number | undefined): Promise<StudioAnswer> {
  const { audioPath } = work.state.draft
  if (audioPath === null || !narration.editorOf(work)) return { ok: false, error: 'Generate the audio first.' }
  const durationSec = await soundLengthSec(audioPath)
  if (durationSec === null) return { ok: false, error: 'Could not read the audio length.' }
  // Looked up a second time because reading the length takes a while, and the user may have opened
  // another recording. Without this the take could land on the wrong video.
  const editor = narration.editorOf(work)
  if (!editor) return { ok: false, error: 'Another recording was opened before the audio could be added.' }
  // A missing or non-finite start becomes 0, and so does a negative one such as -3.
  const startSec = isFiniteNumber(wantedSec) ? Math.max(0, wantedSec) : 0
  work.store.setState({ startSec })
  // A start of 50 and a take of 20 give an end of 70 to hold against the timeline's length. An
  // overhang does not stop the adding, it just puts a warning in the answer.
  const overhang = overhangOf(startSec + durationSec, editor.timelineDurationSec)
  editor.startAction()
  editor.addNarration(audioPath, startSec, durationSec)
  recordEditorAction('narration-added-to-timeline', { startSec, durationSec, remote: true })
  narration.openStudio(3)
  return { ok: true, startSec, durationSec, ...(overhang && { warning: translate('en', 'editor.narration.place.overhang', undefined, overhang) }) }
}
