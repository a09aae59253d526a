// The host's two objects, as the page's own code reaches them. Extensions run in the same page and find their names too.

import type { AppApi, WrenlowApi } from '../../bridge/operations'

interface PageObjects {
  appApi?: AppApi
  wrenlow?: WrenlowApi
}

/** The page's own references, from before any extension's code. */
let kept: PageObjects | null = null

export const pageObjects = {
  get appApi() {
    return kept ? kept.appApi : globalThis.window?.appApi
  },
  get wrenlow() {
    return kept ? kept.wrenlow : globalThis.window?.wrenlow
  },
}

let extensionsStarting = 0

/** Puts guards in the place of both objects. They are empty while an extension is loaded and starts, and else the objects. */
export function installBridgeApiGuard(): void {
  if (kept) return
  const { appApi, wrenlow } = window
  kept = { appApi, wrenlow }
  for (const [name, object] of Object.entries(kept)) {
    if (object) Object.defineProperty(window, name, { value: guarded(object), writable: false, configurable: false, enumerable: true })
  }
}

const guarded = <Guarded extends object>(object: Guarded): Guarded => new Proxy(object, {
  get: (target, name) => (extensionsStarting > 0 ? undefined : Reflect.get(target, name)),
  has: (target, name) => extensionsStarting === 0 && Reflect.has(target, name),
  ownKeys: (target) => (extensionsStarting > 0 ? [] : Reflect.ownKeys(target)),
  getOwnPropertyDescriptor: (target, name) => (extensionsStarting > 0 ? undefined : Reflect.getOwnPropertyDescriptor(target, name)),
})

/** For as long as an extension is loaded and starts: it reaches the host through its own API alone. */
export async function withoutPageObjects<Answer>(start: () => Promise<Answer>): Promise<Answer> {
  extensionsStarting += 1
  try {
    return await start()
  } finally {
    extensionsStarting -= 1
  }
}
