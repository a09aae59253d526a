/*
 * Tests the encryption of texts where no keyring can be reached, so that the key comes from a file
 * in a temporary folder. Helper calls create fresh objects, which remember nothing and thus stand
 * for a restart of the application.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { mountDiskToPullOut } from '../../../testing/small-disk'
import { SecretText } from './secret-text'
import { SessionBus } from './session-bus'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavrix-secret-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  // No socket is expected at this address, so the bus gives no connection and the key file is
  // used.
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere')
})
afterEach(() => void vi.unstubAllEnvs())
const open = (place = folder) => new SecretText(new SessionBus(), 'Tavrix', place)

test('without a keyring, texts are read again after a restart with a key that only the user can read', async () => {
  // Both start without a key file and compete to create it. That both texts can be read later
  // shows that they ended up with the same key.
  const [one, two] = await Promise.all([open().encrypt('Grüße'), open().encrypt('Grüße')])
  expect(one.equals(two)).toBe(false)
  expect(one.includes('Grüße')).toBe(false)
  expect(await open().decrypt(one)).toBe('Grüße')
  expect(await open().decrypt(two)).toBe('Grüße')
  expect(statSync(join(folder, 'secret.key')).mode & 0o777).toBe(0o600)
})

test('a power cut right after the first text leaves its key', async () => {
  const disk = join(folder, 'disk')
  const pullOut = mountDiskToPullOut(disk)
  if (!pullOut) return
  const data = await open(disk).encrypt('token')
  // As whoever stores the text does.
  writeFileSync(join(disk, 'stored'), data, { flush: true })
  const left = join(folder, 'left')
  pullOut(left)
  expect(await open(left).decrypt(readFileSync(join(left, 'stored')))).toBe('token')
})

test('changed, cut and foreign data is refused, and a damaged key is never replaced', async () => {
  const data = await open().encrypt('token')
  const changed = Buffer.from(data)
  // One flipped bit in the encrypted part is enough for the authentication tag to fail.
  changed[changed.length - 1] ^= 1
  const fromKeyring = Buffer.from(data)
  fromKeyring[0] = 1
  // Ten bytes are fewer than the head of 1 + 12 + 16 = 29. The plain text is long enough, but its
  // first byte names no known key place.
  for (const wrong of [changed, data.subarray(0, 10), Buffer.alloc(0), Buffer.from('a plain text of some length, longer than the head'), fromKeyring]) {
    await expect(open().decrypt(wrong)).rejects.toThrow()
  }
  writeFileSync(join(folder, 'secret.key'), 'short')
  await expect(open().encrypt('more')).rejects.toThrow('damaged')
})
