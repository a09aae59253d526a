// Settings of the pages that must hold in the next window too. The host keeps them; a page reads them at once.

import { pageObjects } from './page-objects'

/** The stored value; null when there is none or no host. */
export function readAppSetting(key: string): unknown {
  const host = pageObjects.appApi
  if (!host?.getAppSetting || !host.setAppSetting) return null
  try {
    return host.getAppSetting(key) ?? null
  } catch {
    return null
  }
}

/** Whether the host has taken the value. */
export function writeAppSetting(key: string, value: unknown): boolean {
  const host = pageObjects.appApi
  if (!host?.getAppSetting || !host.setAppSetting) return false
  try {
    return host.setAppSetting(key, value)
  } catch {
    return false
  }
}

/** The copy kept beside the page's origin, for a page without a host. */
export function readPageSetting(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Reports what other windows write, also to a window that waits hidden. Answers how to stop. */
export function onPageSetting(key: string, changed: (value: string) => void): () => void {
  const listener = (event: StorageEvent) => {
    if (event.key === key && event.newValue !== null) changed(event.newValue)
  }
  window.addEventListener('storage', listener)
  return () => window.removeEventListener('storage', listener)
}

export function removePageSetting(key: string): void {
  try {
    localStorage.removeItem(key)
  } catch {
    // Then it was never written either.
  }
}

/** Whether there was room for the value. */
export function writePageSetting(key: string, value: string): boolean {
  try {
    localStorage.setItem(key, value)
    return true
  } catch {
    return false
  }
}
