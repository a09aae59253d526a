/*
 * Shows a menu as a small HTML page at the pointer and runs the entry that the page answers with.
 * Entries become buttons whose values are their places in the array, so only a short text has to
 * come back from the page. The handlers themselves stay on this side.
 */
import type { MenuEntry, Point, Theme } from '../../desktop'
import type { SystemOptions } from './system-options'
import { documentPage, escapeHtml } from './document-page'

/** Beside the pointer, which is here in physical pixels. Settles when the menu has gone and the chosen entry has run. */
export async function showPopupMenu(
  entries: MenuEntry[], at: Point, { documents, name, theme }: Pick<SystemOptions, 'documents' | 'name' | 'theme'>,
): Promise<void> {
  if (entries.length === 0 || !documents) return
  const popup = await documents.openDocument({ html: popupMenuDocument(entries, theme?.() ?? 'system'), title: name, popupAt: at })
  const answer = await popup.answer
  // An empty answer, as after Escape, chooses nothing. "0" is a text that is not empty, so the
  // first entry still counts.
  const entry = answer ? entries[Number(answer)] : undefined
  if (entry && entry !== 'separator') entry.run()
}

/** A page that calls `answer` with the chosen entry's place. */
function popupMenuDocument(entries: MenuEntry[], theme: Theme): string {
  // Separators keep their place in the count: in Open, separator, Quit, the last button has the
  // value 2, which is also its index in `entries`.
  const rows = entries.map((entry, place) => entry === 'separator' ? '<hr>'
    : `<button role="menuitem" value="${place}"${entry.enabled === false ? ' disabled' : ''}>${escapeHtml(entry.label)}</button>`)
  // Focus is the only highlight, shared by pointer and arrow keys. The steps wrap: with three
  // enabled buttons, ArrowUp on the first gives (0 - 1 + 3) % 3 = 2.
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
