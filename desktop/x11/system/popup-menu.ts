import type { MenuEntry, Theme } from '../../desktop'
import { documentPage, escapeHtml } from './document-page'

/** A page that calls `answer` with the chosen entry's place. */
export function popupMenuDocument(entries: MenuEntry[], theme: Theme): string {
  const rows = entries.map((entry, place) => entry === 'separator' ? '<hr>'
    : `<button role="menuitem" value="${place}"${entry.enabled === false ? ' disabled' : ''}>${escapeHtml(entry.label)}</button>`)
  return documentPage({
    theme,
    style: `
      body { width: max-content; min-width: 160px; max-width: 420px; padding: 4px; border: 1px solid var(--edge); overflow: hidden }
      button { display: block; width: 100%; height: 32px; padding: 0 12px; border: 0; border-radius: 6px; background: none; color: inherit; font: inherit; text-align: left; white-space: nowrap; overflow: hidden; text-overflow: ellipsis }
      button:disabled { color: var(--quiet); opacity: .6 }
      button:focus { outline: 0; background: var(--hover) }
      hr { margin: 4px 8px; border: 0; border-top: 1px solid var(--edge) }`,
    body: `<main role="menu">${rows.join('')}</main>`,
    script: `
      const entries = [...document.querySelectorAll('button:not(:disabled)')]
      for (const entry of entries) {
        entry.onclick = () => answer(entry.value)
        entry.onpointermove = () => entry.focus()
      }
      addEventListener('keydown', (event) => {
        if (event.key === 'Escape') answer('')
        const step = { ArrowUp: -1, ArrowDown: 1 }[event.key]
        if (!step) return
        const at = entries.indexOf(document.activeElement)
        entries[at < 0 ? (step > 0 ? 0 : entries.length - 1) : (at + step + entries.length) % entries.length]?.focus()
      })`,
  })
}
