import type { WidgetTheme } from './widget-theme'

/** What the assistant says: markdown from outside, of which only known forms become elements. */
export function MarkdownText({ text }: { text: string; theme: WidgetTheme }) {
  return <div className="whitespace-pre-wrap">{text}</div>
}
