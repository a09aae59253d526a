import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Variant } from 'dbus-next'
import type { BusTarget, SessionBus } from './session-bus'

// Texts are encrypted with AES-256-GCM. The first byte tells where the key lies, so that texts written before a keyring
// was there can still be read.
const KEYRING = 1
const KEY_FILE = 2
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16

/** Text that only this user can read again; with a keyring, only while that is open. */
export class SecretText {
  private readonly keyring: Keyring
  private keyringKey: Promise<Buffer | null> | null = null

  constructor(bus: SessionBus, name: string, private readonly userDataDir: string) {
    this.keyring = new Keyring(bus, name)
  }

  async encrypt(text: string): Promise<Buffer> {
    const keyringKey = await this.readKeyring()
    const key = keyringKey ?? this.fileKey()
    const nonce = randomBytes(NONCE_BYTES)
    const cipher = createCipheriv('aes-256-gcm', key, nonce)
    const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([Buffer.of(keyringKey ? KEYRING : KEY_FILE), nonce, cipher.getAuthTag(), body])
  }

  async decrypt(data: Buffer): Promise<string> {
    const place = data[0]
    if (data.length < 1 + NONCE_BYTES + TAG_BYTES || (place !== KEYRING && place !== KEY_FILE)) throw new Error('This is not encrypted text of this application.')
    const key = place === KEYRING ? await this.readKeyring() : this.fileKey()
    if (!key) throw new Error('The keyring that holds the key is locked or missing.')
    const nonce = data.subarray(1, 1 + NONCE_BYTES)
    const tag = data.subarray(1 + NONCE_BYTES, 1 + NONCE_BYTES + TAG_BYTES)
    const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_BYTES })
    decipher.setAuthTag(tag)
    try {
      return Buffer.concat([decipher.update(data.subarray(1 + NONCE_BYTES + TAG_BYTES)), decipher.final()]).toString('utf8')
    } catch (error) {
      throw new Error('This text was changed, or encrypted with another key.', { cause: error })
    }
  }

  /** Kept once read; a keyring that is closed now may be open at the next try. */
  private async readKeyring(): Promise<Buffer | null> {
    this.keyringKey ??= this.keyring.key().catch(() => null)
    const key = await this.keyringKey
    if (!key) this.keyringKey = null
    return key
  }

  private fileKey(): Buffer {
    const path = join(this.userDataDir, 'secret.key')
    const stored = readKeyFile(path)
    if (stored) return stored
    mkdirSync(this.userDataDir, { recursive: true, mode: 0o700 })
    const draft = `${path}.${process.pid}`
    // On the disk before it has its name: one that a power cut has emptied would keep every sign-in from being stored.
    writeFileSync(draft, randomBytes(KEY_BYTES), { mode: 0o600, flush: true })
    try {
      // Never replaces a key that somebody else has written meanwhile.
      linkSync(draft, path)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    } finally {
      rmSync(draft, { force: true })
    }
    return readKeyFile(path)!
  }
}

function readKeyFile(path: string): Buffer | null {
  let key: Buffer
  try {
    key = readFileSync(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
  if (key.length !== KEY_BYTES) throw new Error(`The key file is damaged: ${path}`)
  return key
}

const SERVICE: BusTarget = { service: 'org.freedesktop.secrets', path: '/org/freedesktop/secrets', interface: 'org.freedesktop.Secret.Service' }
const COLLECTION = '/org/freedesktop/secrets/aliases/default'
/** The path that the service gives where there is nothing: no object, no question to the user. */
const NOTHING = '/'

/** The application's key in the desktop's secret service. */
class Keyring {
  constructor(private readonly bus: SessionBus, private readonly name: string) {}

  /** Null when no keyring is open; never makes the desktop ask for a password. */
  async key(): Promise<Buffer | null> {
    if (!await this.bus.has(SERVICE.service)) return null
    const [, session] = await this.bus.call(SERVICE, 'OpenSession', { signature: 'sv', body: ['plain', new Variant('s', '')] }) as [unknown, string]
    const attributes = { application: this.name.toLowerCase(), purpose: 'encryption' }
    const [open, locked] = await this.bus.call(SERVICE, 'SearchItems', { signature: 'a{ss}', body: [attributes] }) as [string[], string[]]
    let item = open[0]
    if (!item && locked[0]) {
      const [unlocked] = await this.bus.call(SERVICE, 'Unlock', { signature: 'ao', body: [[locked[0]]] }) as [string[], string]
      if (!unlocked[0]) return null
      item = unlocked[0]
    }
    if (item) {
      const [secret] = await this.bus.call({ ...SERVICE, path: item, interface: 'org.freedesktop.Secret.Item' }, 'GetSecret', { signature: 'o', body: [session] }) as [[string, Buffer, Buffer, string]]
      const key = Buffer.from(secret[2].toString('latin1'), 'base64')
      return key.length === KEY_BYTES ? key : null
    }
    return this.create(session, attributes)
  }

  private async create(session: string, attributes: Record<string, string>): Promise<Buffer | null> {
    const key = randomBytes(KEY_BYTES)
    const [item] = await this.bus.call({ ...SERVICE, path: COLLECTION, interface: 'org.freedesktop.Secret.Collection' }, 'CreateItem', {
      signature: 'a{sv}(oayays)b',
      body: [
        {
          'org.freedesktop.Secret.Item.Label': new Variant('s', `${this.name} key`),
          'org.freedesktop.Secret.Item.Attributes': new Variant('a{ss}', attributes),
        },
        [session, Buffer.alloc(0), Buffer.from(key.toString('base64'), 'latin1'), 'text/plain'],
        false,
      ],
    }) as [string, string]
    return item === NOTHING ? null : key
  }
}
