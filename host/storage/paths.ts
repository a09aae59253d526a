import { normalize, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

/** The absolute, normalised form of a path. */
export function resolvePath(path: string): string {
  return normalize(resolve(path))
}

/** The local path that a page means, which may give it as a file address. Null for anything without one. */
export function toLocalPath(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const text = value.trim()
  if (!text) return null
  if (!/^file:\/\//i.test(text)) return text
  try {
    return fileURLToPath(text)
  } catch {
    return text
  }
}
