import { scriptWishKey, type ReadyScript, type ScriptWish } from '../../../bridge/script-records'
import { matchRecordingToEvents } from '../../model/recording-link'
import { writeAppSetting } from '../../shell/app-setting'
import { pageObjects } from '../../shell/page-objects'
import { whenState } from '../../shell/when-state'
import { refreshSteps } from '../follow-steps'
import type { Narration } from '../narration'
import { voiceGender } from '../voice/voices'

/** The host has a script written as soon as a recording ends, and knows no choice of this page. */
function tellWish({ state: { choices: { lang, style, engine, voice } } }: Narration): void {
  writeAppSetting(scriptWishKey, { lang, style, gender: voiceGender(engine, voice) } satisfies ScriptWish)
}

/** Offers the scripts that the service writes by itself after a recording, each with its own recording. Answers how to stop. */
export function followReadyScripts(narration: Narration): () => void {
  const take = async (ready: ReadyScript) => {
    const text = ready.script.trim()
    if (text === '') return
    // The service can be faster than the editor.
    await whenState(narration.store, ({ work }) => matchRecordingToEvents(work.recordingPath, ready) === 'same')
    const { work } = narration.state
    if (work.state.aiScript?.text === text) return
    work.store.setState({ aiScript: { text, gender: null } })
    narration.openStudio(1)
    await refreshSteps(narration)
  }
  tellWish(narration)
  const ends = [
    narration.store.subscribe(({ choices }, before) => {
      if (choices !== before.choices) tellWish(narration)
    }),
    pageObjects.wrenlow?.onScriptReady?.((ready) => void take(ready)),
  ]
  return () => ends.forEach((end) => end?.())
}
