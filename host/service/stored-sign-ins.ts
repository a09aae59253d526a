// The two sign-ins that outlast a restart: the owner's, and that of a tester whom an owner has invited.

import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod/mini'
import type { AuthStatus } from '../../bridge/service-records'
import { USER_DATA_DIR } from '../storage/folders'
import { readSecretFile, writeSecretFile } from '../storage/secret-file'

/**
 * An empty text is refused, so a stored sign-in without a token, id or name counts as none.
 */
const filled = z.string().check(z.minLength(1))
/**
 * A damaged choice of repository must not cost the sign-in: a stored selectedRepoId of 7 reads as
 * undefined and the rest stays valid.
 */
const optionalText = z.catch(z.optional(z.string()), undefined)
const chosenRepo = { selectedRepoId: optionalText, selectedRepoName: optionalText }

const serviceAuth = z.object({ token: filled, userId: filled, name: filled, ...chosenRepo })
export type ServiceAuth = z.infer<typeof serviceAuth>

const testerSession = z.object({ sessionId: filled, name: filled, email: z.catch(z.string(), ''), ...chosenRepo })
export type TesterSession = z.infer<typeof testerSession>

/**
 * Keeps one sign-in in memory and on disk. Memory changes at once and the writes follow in a
 * queue, so a reader sees a new sign-in before the disk has it.
 */
class StoredSignIn<Person extends ServiceAuth | TesterSession> {
  private held: Person | null = null
  /**
   * Lets load see whether what it has read is out of date. If a load starts at 0 and a save makes
   * it 1 meanwhile, the file's older content is not put over the new person.
   */
  private changes = 0
  private lastWrite: Promise<void> = Promise.resolve()
  private readonly path: string

  constructor(fileName: string, private readonly what: string, private readonly check: z.ZodMiniType<Person>) {
    this.path = join(USER_DATA_DIR, fileName)
  }

  /** Read again while there is none: the system may give its key out only later. */
  async load(): Promise<Person | null> {
    // Taken before the first await, since a change can come in during any of them.
    const { changes } = this
    await this.lastWrite
    const stored = this.held ?? z.safeParse(this.check, await readSecretFile(this.path)).data ?? null
    // Somebody may have signed in or out meanwhile.
    if (changes === this.changes) this.held = stored
    // Returns what is held rather than what was read, so a change made meanwhile reaches this
    // caller too.
    return this.held
  }

  /** Holds at once and for this run, even when the disk does not take it. */
  save(person: Person): Promise<void> {
    return this.change(person, () => writeSecretFile(this.path, person))
  }

  /**
   * Removing a file that does not exist counts as success, so signing out twice is harmless.
   */
  clear(): Promise<void> {
    return this.change(null, () => rm(this.path, { force: true }))
  }

  /**
   * Does nothing when nobody is signed in.
   */
  async selectRepo(selectedRepoId: string, selectedRepoName: string): Promise<void> {
    const person = await this.load()
    if (person) await this.save({ ...person, selectedRepoId, selectedRepoName })
  }

  private change(person: Person | null, write: () => Promise<void>): Promise<void> {
    this.held = person
    this.changes += 1
    // Chained so that writes reach the disk in the order of the changes. The catch keeps the chain
    // resolved: a failed write is logged, the next still runs, and callers of save or clear get no
    // rejection.
    this.lastWrite = this.lastWrite.then(write).catch((error) => console.error(`[Corvane] Failed to save ${this.what}:`, error))
    return this.lastWrite
  }
}

const owner = new StoredSignIn('wrenlow-auth.json', 'auth', serviceAuth)
const tester = new StoredSignIn('wrenlow-tester.json', 'tester sign-in', testerSession)

export const loadServiceAuth = () => owner.load()
export const saveServiceAuth = (auth: ServiceAuth) => owner.save(auth)
export const clearServiceAuth = () => owner.clear()
export const setOwnerSelectedRepo = (id: string, name: string) => owner.selectRepo(id, name)

export const loadTesterSession = () => tester.load()
export const saveTesterSession = (session: TesterSession) => tester.save(session)
export const clearTesterSession = () => tester.clear()
export const setTesterSelectedRepo = (id: string, name: string) => tester.selectRepo(id, name)

export async function getAuthStatus(): Promise<AuthStatus> {
  const [auth, session] = await Promise.all([loadServiceAuth(), loadTesterSession()])
  // The owner's choice is used whenever an owner is signed in, even if it is empty; the tester's
  // counts only without an owner.
  const { selectedRepoId = null, selectedRepoName = null } = auth ?? session ?? {}
  return {
    loggedIn: auth !== null,
    name: auth?.name ?? null,
    userId: auth?.userId ?? null,
    selectedRepoId,
    selectedRepoName,
    tester: session && { name: session.name, email: session.email },
  }
}
