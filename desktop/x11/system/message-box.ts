/*
 * Builds the page of a message box: a sign for its kind, the message, an optional detail and the
 * buttons. Each button carries its place in the caller's list as its value, and the page's script
 * hands that value to `answer`. Escape hands over an empty text instead, which keeps a dismissal
 * apart from place 0. The script also runs the keyboard, since the focus must stay among the
 * buttons and, where it scrolls, the text.
 */
import type { MessageBox, Theme } from '../../desktop'
import { documentPage, escapeHtml } from './document-page'

/**
 * Strokes in a 24 by 24 box, laid over a pale disc of the same colour. The steps of .01 are dots:
 * round line ends make them visible.
 */
const SIGNS = {
  info: { colour: '#2563eb', path: 'M12 11v6M12 7.5v.01' },
  question: { colour: '#2563eb', path: 'M9.2 9.2a2.9 2.9 0 1 1 4.3 2.6c-1 .6-1.5 1.1-1.5 2.2M12 17.3v.01' },
  warning: { colour: '#d97706', path: 'M12 7v6M12 16.8v.01' },
  error: { colour: '#dc2626', path: 'M9 9l6 6M15 9l-6 6' },
}

/** A whole page that calls `answer` with the pressed button's place, or with nothing when dismissed. */
export function messageBoxDocument(box: MessageBox, theme: Theme): string {
  // A place outside the list marks no button. The script then focuses the last one in the
  // document, which after the reversal below is place 0.
  const preferred = box.defaultButton ?? 0
  // Null for a box without a kind, which then shows no picture and needs no room beside it.
  const sign = box.kind && box.kind !== 'none' ? SIGNS[box.kind] : null
  const signPicture = sign && `<svg viewBox="0 0 24 24" fill="none" stroke="${sign.colour}" stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">`
    + `<circle cx="12" cy="12" r="11" fill="${sign.colour}" fill-opacity=".14" stroke="none"/><path d="${sign.path}"/></svg>`
  // The first one stands rightmost, where the hand expects the answer that goes on.
  const buttons = box.buttons.map((label, place) =>
    `<button value="${place}"${place === preferred ? ' class="preferred"' : ''}>${escapeHtml(label)}</button>`).reverse()
  // A lone message is moved down 9 pixels so that its first line of 22 stands level with the
  // middle of the 40 pixel sign: (40 - 22) / 2. With a detail below, the text starts at the top.
  // In the script, adding the length before the remainder lets a step back wrap around: among
  // three buttons, from 0 by -1 gives 2. The text joins the Tab round only when it overflows, and
  // while it has the focus the arrow keys are left to scroll it.
  return documentPage({
    theme,
    title: box.title,
    style: `
      body { width: 440px; max-height: 640px; display: flex; flex-direction: column }
      main { flex: 0 1 auto; min-height: 0; overflow: auto; display: flex; gap: 16px; padding: 24px 24px 0 }
      svg { flex: none; width: 40px; height: 40px }
      section { min-width: 0; padding-top: ${sign && !box.detail ? 9 : 0}px }
      h1 { font-size: 15px; line-height: 22px; font-weight: 600 }
      h1, p { white-space: pre-wrap; overflow-wrap: anywhere }
      p { margin-top: 6px; color: var(--quiet); user-select: text }
      footer { flex: none; display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; padding: 24px 24px 20px }
      button { min-width: 80px; height: 34px; padding: 0 14px; border: 1px solid var(--edge); border-radius: 8px; background: var(--button); color: var(--text); font: inherit; font-weight: 500 }
      button:hover { background: var(--hover) }
      button.preferred { background: #2563eb; border-color: #2563eb; color: #fff }
      button.preferred:hover { background: #1d4ed8 }
      main:focus { outline: 0 }
      button:focus { outline: 2px solid #2563eb; outline-offset: 2px }`,
    body: `
      <main role="alertdialog" aria-labelledby="message" aria-describedby="detail">${signPicture ?? ''}
        <section><h1 id="message">${escapeHtml(box.message)}</h1>${box.detail ? `<p id="detail">${escapeHtml(box.detail)}</p>` : ''}</section>
      </main>
      <footer>${buttons.join('')}</footer>`,
    script: `
      const buttons = [...document.querySelectorAll('button')]
      for (const button of buttons) button.onclick = () => answer(button.value)
      const preferred = document.querySelector('.preferred') ?? buttons.at(-1)
      preferred.focus()
      // In the page's own hands Tab is as quick as the keys after it; the engine takes a turn around its window.
      const text = document.querySelector('main')
      text.tabIndex = -1
      const moveFocus = (among, step) =>
        among[(among.indexOf(document.activeElement) + step + among.length) % among.length].focus()
      addEventListener('keydown', (event) => {
        if (event.key === 'Escape') answer('')
        const step = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }[event.key]
        if (step && document.activeElement !== text) moveFocus(buttons, step)
        if (event.key === 'Tab') {
          event.preventDefault()
          moveFocus(text.scrollHeight > text.clientHeight ? [text, ...buttons] : buttons, event.shiftKey ? -1 : 1)
        }
        // A click beside the buttons takes the focus away; Enter still means the default.
        if (event.key === 'Enter' && !buttons.includes(document.activeElement)) preferred.click()
      })`,
  })
}
