import type { SocketLink } from './page-link'

/** Browser keys that would open further windows, leave the page or show the browser's own panels. */
const browserKeys = new Set([
  'F5', 'F12', 'Control+r', 'Control+n', 'Control+t', 'Control+p', 'Control+s', 'Control+o', 'Control+u', 'Control+h', 'Control+j',
  'Control+d', 'Control+g', 'Control+f', 'Control+e', 'Control+k', 'Control+l', 'Control+F5', 'Alt+ArrowLeft', 'Alt+ArrowRight', 'F3', 'F7',
  'Control++', 'Control+=', 'Control+-', 'Control+0',
])
const typing = 'input, textarea, [contenteditable]:not([contenteditable="false"])'
const controls = `${typing}, button, a, select, label, video, [role="button"], [role="slider"], [role="menuitem"], [data-no-window-drag]`

/** Makes the page behave like a window of an application and not like a page in a browser. */
export function behaveLikeAWindow(link: SocketLink): void {
  keepOnThePage(link)
  dragByMarkedRegions(link)

  // The application's own handlers run before these and see the keys as they are.
  addEventListener('keydown', (event) => {
    if (browserKeys.has(keyName(event))) event.preventDefault()
  })
  // Zooming the page would tear it from its window's outline. Only while the key is down, so that scrolling stays quick.
  const keepScale = (event: WheelEvent) => event.preventDefault()
  addEventListener('keydown', ({ key }) => { if (key === 'Control') addEventListener('wheel', keepScale, { passive: false }) })
  for (const type of ['keyup', 'blur'] as const) {
    addEventListener(type, (event) => {
      if (!(event instanceof KeyboardEvent) || event.key === 'Control') removeEventListener('wheel', keepScale)
    })
  }
  addEventListener('contextmenu', (event) => {
    if (!(event.target as Element).closest?.(typing)) event.preventDefault()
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

function keyName(event: KeyboardEvent): string {
  const shifted = event.shiftKey && !event.ctrlKey ? 'Shift+' : ''
  const key = event.key.length === 1 ? event.key.toLowerCase() : event.key
  return `${event.ctrlKey ? 'Control+' : ''}${event.altKey ? 'Alt+' : ''}${shifted}${key}`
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
