/*
 * Wraps a caller's style, body and script into one complete HTML page, returned as text. The theme
 * becomes an attribute of the root element: dark selects the dark palette, system leaves the
 * choice to the media query, and light keeps the first rule. Only the title is escaped here; the
 * other parts go in as they are, so callers must pass their texts through the escaping function
 * first.
 */
import type { Theme } from '../../desktop'

/**
 * Both palettes must set the same names: the light one applies to every page, and a name that the
 * dark one lacks would keep its light value.
 */
const LIGHT = 'color-scheme: light; --page: #fff; --text: #18181b; --quiet: #52525b; --button: #f4f4f5; --hover: #e4e4e7; --edge: #e4e4e7'
const DARK = 'color-scheme: dark; --page: #18181b; --text: #fafafa; --quiet: #a1a1aa; --button: #27272a; --hover: #3f3f46; --edge: #3f3f46'

/** The frame of the desktop's own small pages: colours of the user's theme, and nothing loaded from anywhere. */
export function documentPage({ theme, title = '', style, body, script }: { theme: Theme; title?: string; style: string; body: string; script: string }): string {
  // Backslashes meant for the page's script are doubled, since this template takes one away.
  return `<!doctype html>
<html lang="en" data-theme="${theme}">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'">
<title>${escapeHtml(title)}</title>
<style>
  :root { ${LIGHT} }
  :root[data-theme=dark] { ${DARK} }
  @media (prefers-color-scheme: dark) { :root[data-theme=system] { ${DARK} } }
  * { box-sizing: border-box; margin: 0 }
  body { background: var(--page); color: var(--text); font: 14px/20px "Inter Variable", Inter, system-ui, "Segoe UI", Roboto, "Noto Sans", "DejaVu Sans", sans-serif; user-select: none; cursor: default }
${style}
</style>
<body>
${body}
<script>
  addEventListener('contextmenu', (event) => event.preventDefault())
  // The engine's own keys. What the text says may be copied.
  addEventListener('keydown', (event) => {
    const copies = event.ctrlKey && !event.shiftKey && (event.key === 'a' || event.key === 'c')
    if (!copies && (event.ctrlKey || /^F\\d/.test(event.key) || (event.shiftKey && event.key === 'Escape'))) event.preventDefault()
  })
${script}
</script>
`
}

/**
 * Covers both kinds of quotes too, so the result also fits inside a quoted attribute.
 */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`)
}
