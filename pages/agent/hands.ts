// An agent's eyes and hands in a page, built as one script of its own: the host runs it where an agent works, also in
// windows that show no page of the bundle.

import { actingAttribute, type AgentHands } from '../../bridge/agent-hands'
import { showCursor } from './cursor'
import { locate } from './locate'
import { scroll } from './scroll'
import { snapshot } from './snapshot'

const hands: AgentHands = {
  snapshot,
  locate,
  showCursor,
  scroll,
  showsText: (text) => document.body.innerText.toLowerCase().includes(text.toLowerCase()),
  takesText() {
    const element = document.activeElement
    return element instanceof HTMLTextAreaElement || (element instanceof HTMLElement && element.isContentEditable)
      || (element instanceof HTMLInputElement && !['button', 'checkbox', 'radio', 'range', 'file', 'submit', 'reset', 'image'].includes(element.type))
  },
  setActing: (acting) => void document.documentElement.toggleAttribute(actingAttribute, acting),
}

export default hands
