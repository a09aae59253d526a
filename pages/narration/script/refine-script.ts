/*
 * Sends a chat message about the script to the host and finds what a proposal changes.
 * `sendRefinement` adds the user's line first and then sends the whole chat with the current
 * script; the reply is stored as a further line with its proposal, and the script itself stays
 * untouched until someone applies it.
 */
import { errorText } from '../../../bridge/error-text'
import type { ChatLine } from '../../../bridge/script-records'
import { pageObjects } from '../../shell/page-objects'
import type { Narration } from '../narration'
import type { ScriptChatMessage } from '../narration-draft'
import type { NarrationWork } from '../narration-work'
import { scriptFacts } from './script-writing'

/** Sends what is typed. The reply joins the chat that it was asked in. */
export async function sendRefinement(narration: Narration, work: NarrationWork): Promise<void> {
  const { refining, draft } = work.state
  const content = refining.input.trim()
  if (content === '' || refining.isWaiting) return
  const host = pageObjects.wrenlow
  if (!host?.refineScript) return work.setRefining({ error: 'Quit & relaunch Tavrix — chat needs a restart.' })
  // Reads the chat anew each time, because the reply is added after a wait and must not overwrite
  // lines stored meanwhile.
  const say = (message: ScriptChatMessage) => work.edit({ chat: [...work.state.draft.chat, message] })
  say({ role: 'user', content })
  work.setRefining({ input: '', isWaiting: true, error: null })
  try {
    const answer = await host.refineScript({
      ...scriptFacts(narration, narration.editorOf(work)),
      lang: narration.state.choices.lang,
      messages: work.state.draft.chat.map((message): ChatLine => ({ role: message.role, content: message.content })),
      currentScript: draft.script,
    })
    if (!answer.ok) return work.setRefining({ error: answer.error || 'Refine failed.' })
    const script = answer.script || null
    say({ role: 'assistant', content: answer.reply?.trim() || (script ? 'Updated the script.' : ''), script })
  } catch (error) {
    work.setRefining({ error: errorText(error) })
  } finally {
    work.setRefining({ isWaiting: false })
  }
}

/** The stretch of a text in which it differs from the one before. */
export function changedRange(before: string, after: string): [start: number, end: number] {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let same = 0
  // The limit keeps the common end from overlapping the common start. From "one two" to "one big
  // two" the start is 4 and the common end 3, giving [4, 8], which is "big ".
  while (same < shorter - start && before.at(-1 - same) === after.at(-1 - same)) same++
  return [start, after.length - same]
}
