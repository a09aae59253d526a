import type { SocketLink } from './page-link'

/** Browser keys that would open further windows, leave the page or show the browser's own panels; most also with Shift. */
const browserKeys = new Set([
  'F5', 'BrowserRefresh', 'F12', 'Control+r', 'Control+n', 'Control+t', 'Control+p', 'Control+s', 'Control+o', 'Control+u', 'Control+h', 'Control+j',
  'Control+d', 'Control+g', 'Control+f', 'Control+e', 'Control+k', 'Control+l', 'Control+F5', 'Alt+ArrowLeft', 'Alt+ArrowRight', 'F3', 'F7',
  'Control++', 'Control+=', 'Control+-', 'Control+0', 'Shift+Escape', 'Control+Shift+c', 'Control+Shift+i', 'Control+Shift+q', 'Control+Shift+w',
  'Control+Shift+Delete', 'Control+BrowserRefresh', 'F1',
])
const typing = 'input, textarea, [contenteditable]:not([contenteditable="false"])'
const controls = `${typing}, button, a, select, label, video, [role="button"], [role="slider"], [role="menuitem"], [data-no-window-drag]`

/** Makes the page behave like a window of an application and not like a page in a browser. */
export function behaveLikeAWindow(link: SocketLink): void {
  keepOnThePage(link)
  dragByMarkedRegions(link)

  // The application's own handlers run before these and see the keys as they are.
  addEventListener('keydown', (event) => {
    if (isBrowserKey(event)) event.preventDefault()
  })
  addEventListener('contextmenu', (event) => {
    const field = (event.target as Element).closest?.(typing)
    if (field && !event.defaultPrevented) {
      stayInField()
      link.post(['edit-menu', event.screenX, event.screenY, hasSelection(field)])
    }
    event.preventDefault()
  })
  // A file dropped beside a drop zone would replace the page.
  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => {
      if (event.defaultPrevented || (event.target as Element).closest?.(typing)) return
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
    })
  }
}

function hasSelection(field: Element): boolean {
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) return field.selectionStart !== field.selectionEnd
  return getSelection()?.isCollapsed === false
}

/** A menu has the keyboard while it is open. The page does not hear of it: some fields take that for the end of typing. */
function stayInField(): void {
  const backInPage = new AbortController()
  const options = { capture: true, signal: backInPage.signal }
  for (const type of ['blur', 'focusout', 'focus', 'focusin']) addEventListener(type, (event) => event.stopImmediatePropagation(), options)
  addEventListener('pointerdown', () => backInPage.abort(), options)
  // What the menu itself does in the field comes as a key without a name.
  addEventListener('keydown', ({ key }) => { if (key) backInPage.abort() }, options)
}

/** By the numbers that the browser goes by: they stand for the key, whatever script it writes and whether Shift is held. */
const signs: Readonly<Record<number, string>> = { 48: '0', 96: '0', 107: '+', 109: '-', 187: '=', 189: '-' }

type Press = Pick<KeyboardEvent, 'key' | 'keyCode' | 'ctrlKey' | 'altKey' | 'shiftKey'>

export function isBrowserKey({ key, keyCode, ctrlKey, altKey, shiftKey }: Press): boolean {
  const isLetter = keyCode >= 65 && keyCode <= 90
  const name = isLetter ? String.fromCharCode(keyCode).toLowerCase() : (signs[keyCode] ?? key)
  const held = `${ctrlKey ? 'Control+' : ''}${altKey ? 'Alt+' : ''}`
  return browserKeys.has(held + name) || (shiftKey && browserKeys.has(`${held}Shift+${name}`))
}

/** Addresses outside go to the host, which decides; no window opens and the page stays. */
function keepOnThePage(link: SocketLink): void {
  const leave = (address: string | URL | undefined) => {
    const url = new URL(address ?? 'about:blank', location.href)
    link.post(['leave', url.href])
  }
  window.open = (address) => {
    leave(address)
    return null
  }
  const followLink = (event: MouseEvent) => {
    const anchor = event.composedPath().find((node): node is HTMLAnchorElement => node instanceof HTMLAnchorElement && !!node.href)
    if (!anchor || event.defaultPrevented || anchor.hasAttribute('download')) return
    const elsewhere = event.button === 1 || event.ctrlKey || event.shiftKey || (anchor.target && anchor.target !== '_self')
    if (!elsewhere && anchor.origin === location.origin) return
    if (anchor.protocol === 'blob:' || anchor.protocol === 'data:' || anchor.protocol === 'javascript:') return
    event.preventDefault()
    leave(anchor.href)
  }
  addEventListener('click', followLink)
  addEventListener('auxclick', followLink)
  navigation.addEventListener('navigate', (event) => {
    if (event.downloadRequest !== null || !event.cancelable) return
    const url = new URL(event.destination.url)
    if (url.origin === location.origin) return
    event.preventDefault()
    leave(url)
  })
}

/** A frameless window is dragged by whatever the page marks with `data-window-drag`, apart from the controls in it. */
function dragByMarkedRegions(link: SocketLink): void {
  addEventListener('pointerdown', (event) => {
    const target = event.target as Element
    const region = target.closest?.('[data-window-drag]')
    if (!region || event.button !== 0 || event.defaultPrevented) return
    const control = target.closest(controls)
    if (control && region.contains(control) && control !== region) return
    region.setPointerCapture(event.pointerId)
    link.post(['drag', 'start', event.screenX, event.screenY])
    const letGo = new AbortController()
    const { signal } = letGo
    let latest: PointerEvent | null = null
    region.addEventListener('pointermove', (move) => {
      const waiting = latest !== null
      latest = move as PointerEvent
      if (waiting) return
      requestAnimationFrame(() => {
        if (latest && !signal.aborted) link.post(['drag', 'move', latest.screenX, latest.screenY])
        latest = null
      })
    }, { signal })
    region.addEventListener('lostpointercapture', (end) => {
      letGo.abort()
      const { screenX, screenY } = latest ?? end as PointerEvent
      link.post(['drag', 'end', screenX, screenY])
    }, { signal })
  })
}
