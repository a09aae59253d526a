import { useSyncExternalStore } from 'react'
import { extensionHost } from '../../extensions/extension-host'

let changes = 0
extensionHost.onChange(() => {
  changes += 1
})
const subscribe = (listener: () => void) => extensionHost.onChange(listener)

/** The page's extension host, for a view that is drawn anew whenever an extension starts, stops, brings something or is set. */
export function useExtensionHost() {
  useSyncExternalStore(subscribe, () => changes)
  return extensionHost
}
