// The mouse hook of macOS and Windows. It may be absent: then positions are missing, and a recording goes on without.

import type { MouseButton, PointerListeners, PointerPlace, PointerWatch } from './pointer'

/**
 * Passes the presses and releases of a global mouse hook to the listeners and remembers where the
 * pointer was last. Each handler runs its event through one function that updates this place, so a
 * press carries its own position, or the previous one when its coordinates are not finite numbers.
 * Handlers are attached before the hook starts and detached before it stops.
 */
interface HookEvent { x?: unknown; y?: unknown; button?: unknown }
interface MouseHook {
  on(event: string, listener: (event: HookEvent) => void): void
  off(event: string, listener: (event: HookEvent) => void): void
  start(): void
  stop(): void
}

let toldFailure = false

/**
 * Any other value, a missing one included, counts as left.
 */
export function classifyMouseButton(button: unknown): MouseButton {
  if (button === 2 || button === 39) return 'right'
  if (button === 3 || button === 38) return 'middle'
  return 'left'
}

async function loadMouseHook(): Promise<MouseHook> {
  // Loaded here and not at the top, so that a module that cannot be loaded ends in the caller's
  // catch and not in a failed import of everything above.
  const module = await import('uiohook-napi') as { uIOhook?: unknown; default?: { uIOhook?: unknown } }
  const hook = (module.uIOhook ?? module.default?.uIOhook ?? module.default) as Partial<MouseHook> | undefined
  if (typeof hook?.on !== 'function' || typeof hook.start !== 'function') throw new Error('The mouse hook cannot be used')
  return hook as MouseHook
}

/** Null when there is no hook; the reason is logged once. */
export async function watchSystemMouse(listeners: PointerListeners): Promise<PointerWatch | null> {
  let last: PointerPlace | null = null
  const take = ({ x, y }: HookEvent) => {
    if (Number.isFinite(x) && Number.isFinite(y)) last = { x: x as number, y: y as number }
    return Promise.resolve(last)
  }
  // Kept in one object because off must be given the same function that on received.
  const handlers = {
    mousemove: take,
    mousedown: (event: HookEvent) => listeners.onPress(classifyMouseButton(event.button), take(event)),
    mouseup: (event: HookEvent) => listeners.onRelease(take(event)),
  }
  try {
    const hook = await loadMouseHook()
    for (const [event, handler] of Object.entries(handlers)) hook.on(event, handler)
    hook.start()
    return {
      locate: () => Promise.resolve(last),
      stop() {
        for (const [event, handler] of Object.entries(handlers)) hook.off(event, handler)
        try {
          hook.stop()
        } catch {
          // It had never come up.
        }
      },
    }
  } catch (error) {
    if (!toldFailure) console.warn('[CursorTelemetry] Global interaction capture unavailable:', error)
    toldFailure = true
    return null
  }
}
