// What the application loads from the maker's server is only used with the maker's signature. The public key comes with
// each release.

import { createPublicKey, verify } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { APP_ROOT } from './storage/folders'

/** An Ed25519 key as PEM, put there when a release is packaged. */
export const releaseKeyPath = join(APP_ROOT, 'release-key.pem')

/** Null when this build has no key, and nothing can be checked. */
export async function isSignedByMaker(content: Uint8Array, signature: Uint8Array): Promise<boolean | null> {
  const pem = await readFile(releaseKeyPath).catch(() => null)
  if (!pem) return null
  try {
    return verify(null, content, createPublicKey(pem), signature)
  } catch (error) {
    console.error('A signature could not be checked:', error)
    return false
  }
}
