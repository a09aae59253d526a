// A captured step in words: as a row of the list, as what shows when the pointer rests there, and as a sentence of an issue.

import type { CapturedEvent } from '../../../bridge/records'
import { recordOrEmpty } from '../../model/values'

const elementRoleNames: Readonly<Record<string, string>> = {
  a: 'Link', button: 'Button', input: 'Text field', textarea: 'Text box', select: 'Dropdown', label: 'Field label',
  h1: 'Heading', h2: 'Heading', h3: 'Heading', h4: 'Heading', p: 'Paragraph', img: 'Image',
}

const quoted = (text: string) => `"${text}"`
/**
 * A missing duration counts as 0; 1499 gives 1 and 1500 gives 2.
 */
const wholeSeconds = (ms = 0) => Math.round(ms / 1000)

/** What is known of the element; empty texts say nothing. */
const factsOf = ({ meta }: CapturedEvent): Readonly<Record<string, string>> =>
  Object.fromEntries(Object.entries(recordOrEmpty(meta)).flatMap(([name, value]) => {
    // Values that aren't strings are dropped like blank ones, so a fact that is present is trimmed
    // and never empty.
    const text = typeof value === 'string' ? value.trim() : ''
    return text === '' ? [] : [[name, text]]
  }))

/**
 * Keyed by event type. Most fallbacks use || so that an empty label gives way as a missing one
 * does.
 */
const labels: Readonly<Record<string, (event: CapturedEvent) => string>> = {
  navigate: ({ label, url }) => label || url || 'Page',
  idle: ({ durationMs }) => `Idle ${wholeSeconds(durationMs)}s`,
  input: ({ label, tag, preview }) => `Typed in ${label || tag || 'field'}${preview ? `: ${quoted(preview)}` : ''}`,
  select: ({ label = '' }) => `Selected: ${quoted(label.slice(0, 40))}`,
  keydown: ({ label = '' }) => `Key: ${label}`,
  scroll: () => 'Scrolled',
  copy: ({ label }) => (label ? `Copied: ${quoted(label.slice(0, 40))}` : 'Copy'),
  paste: () => 'Paste',
  note: ({ label }) => `📌 Explain: ${label || 'this'}`,
  hover: ({ label }) => `Hovered: ${label || 'element'}`,
  page: ({ label }) => `Read the screen: ${label || 'this page'}`,
  mutate: ({ label }) => label || 'Bulk change on canvas',
}

/**
 * A click with a label shows the label alone. Types without an entry above come here too and get
 * the prefix.
 */
const clickLabel = ({ type, label }: CapturedEvent) => (type === 'click' && label) || `Click: ${label || 'element'}`

/**
 * Asking for an own property keeps a type such as 'toString' from finding a method that each
 * object inherits.
 */
export const eventLabel = (event: CapturedEvent): string => (Object.hasOwn(labels, event.type) ? labels[event.type]! : clickLabel)(event)

/** Everything that helps to recognise the place, a line each. */
export function eventTooltip(event: CapturedEvent): string {
  const { type, label, preview, durationMs, url } = event
  const facts = factsOf(event)
  const { tag = '', inputType, heading = '', section = '', context, controls, href } = facts
  // A known tag gets its plain name, otherwise the role goes before the tag: a div with the role
  // 'tab' reads 'tab'. With neither, the text is empty and its line falls away.
  const kind = elementRoleNames[tag] ?? (facts.role || tag)
  const text = facts.fullText ?? facts.text
  // The set names a heading that equals its section only once.
  const inside = [...new Set([heading, section])].filter((each) => each !== '' && each !== 'section')
  const pointed = { note: 'Explain', hover: 'Hovered' }[type]
  // Lines whose condition fails come out as false, empty, 0 or undefined, and the filter removes
  // them before joining.
  return [
    pointed ? `${pointed}: ${label || '(nothing under the pointer)'}` : label || type,
    kind && `Pointed at: ${kind}${inputType ? ` (${inputType})` : ''}`,
    text && text !== label && `Its text: ${text}`,
    preview && `Selected: ${preview}`,
    inside.length > 0 && `Inside: ${inside.join(' · ')}`,
    context && `Around it: ${context}`,
    controls && `Buttons inside: ${controls}`,
    href && `Goes to: ${href}`,
    type === 'note' && durationMs && `Held Shift ${(durationMs / 1000).toFixed(1)}s`,
    type !== 'navigate' && url && `Page: ${url}`,
  ].filter(Boolean).join('\n')
}

/** One line of Markdown that shows the text as it is. */
export function escapeMarkdownLabel(text: string, limit = 120): string {
  const line = text.replace(/\s+/g, ' ').trim()
  // Cut before escaping, so added backslashes don't count and none is parted from its sign. With
  // the limit of 120, a text of 121 keeps 119 characters and gets the ellipsis.
  const short = line.length > limit ? `${line.slice(0, limit - 1)}…` : line
  return short.replace(/[\\`*_[\]<>|#]/g, '\\$&')
}

export function stepSentence(event: CapturedEvent): string {
  const { type, note, preview } = event
  // Quoted and escaped already, or empty. Empty lets the sentences below drop a whole phrase:
  // 'Pasted into "Name"' becomes 'Pasted'.
  const label = event.label ? quoted(escapeMarkdownLabel(event.label)) : ''
  const { role, tag } = factsOf(event)
  // Here the role goes before the tag, unlike in the tooltip: a div with the role 'button' and the
  // label Save gives 'Clicked "Save" button'.
  const element = role ?? tag
  switch (type) {
    case 'click': return `Clicked ${label || '(unlabelled element)'}${element ? ` ${element}` : ''}`
    case 'input': return preview ? `Typed ${quoted(escapeMarkdownLabel(preview))}${label && ` into ${label}`}` : `Changed ${label || 'a field'}`
    case 'select': return `Selected ${label || 'text'}`
    case 'keydown': return `Pressed ${label || 'a key'}`
    case 'navigate': return `Opened ${label || 'a page'}`
    case 'copy': return `Copied${label && ` ${label}`}`
    case 'paste': return `Pasted${label && ` into ${label}`}`
    case 'note': return `Marked ${label || 'this'} (${escapeMarkdownLabel(note || 'note', 30)})`
    // Types without a sentence of their own, such as 'scroll', are named as they are.
    default: return `${type}${label && ` ${label}`}`
  }
}
