import { errorText } from '../../../bridge/error-text'
import type { NarrationLanguage } from '../../../bridge/script-records'
import { pageObjects } from '../../shell/page-objects'
import { reportSlots } from '../../shell/report-slots'
import type { Narration } from '../narration'
import type { NarrationWork } from '../narration-work'
import { followTake } from './pace-video'

declare global {
  interface Window {
    /** The last take that was made in this window. */
    __wlNarrationPath?: string
  }
}

/**
 * Has a script spoken, and paces the video to the voice. The take lands in the work it was asked for, whatever is open by
 * then; only an open recording's video is touched.
 */
export async function voiceScript(narration: Narration, work: NarrationWork, script: string, language: NarrationLanguage): Promise<{ path: string } | { error: string }> {
  const host = pageObjects.appApi
  if (!host?.generateNarration) return { error: 'Voice generation unavailable' }
  if (!script.trim()) return { error: 'Empty script' }

  const { engine, voice, pace } = narration.state.choices
  const settings = { engine, lang: language, voice, pace }
  const { step } = narration.state.studio
  const fail = (error: string) => {
    work.setVoice({ error })
    return { error }
  }
  work.setVoice({ isGenerating: true, askedAtMs: performance.now(), error: null, progress: 'Starting…' })
  const stopListening = host.onNarrationProgress?.((progress) => work.setVoice({ progress }))
  try {
    const answer = await host.generateNarration(script, { ...settings, ...(work.recordingPath !== null && { recordingPath: work.recordingPath }) })
    if (!answer.ok) return fail(answer.error || 'Generation failed')
    const { path, durationSec = null, segments = [] } = answer
    reportSlots.lastNarrationTiming = {
      audioPath: path, audioDurationSec: durationSec, segments, settings, pacing: null, generatedAt: new Date().toISOString(),
    }
    work.setVoice({ pacing: null })
    const isFound = work.setTake(path, voice, durationSec && segments.length > 0 ? { durationSec, segments } : null)
    followTake(narration, work)
    await isFound
    // Who has gone on to another step meanwhile may be writing there, and the rest of the words would be the editor's keys.
    if (narration.editorOf(work) && narration.state.studio.step === step) narration.store.setState(({ studio }) => ({ studio: { ...studio, step: 3 } }))
    window.__wlNarrationPath = path
    return { path }
  } catch (error) {
    return fail(errorText(error))
  } finally {
    stopListening?.()
    work.setVoice({ isGenerating: false, progress: null })
  }
}
