// Disks that others answer for: shares in the network above all. One whose server has gone never answers, and whoever asks it from
// here holds one of the few threads by which all files are read: soon the whole application stands still. So another program
// asks first, once for each server.

import { spawn, type ChildProcessByStdio } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { readlink } from 'node:fs/promises'
import type { Socket } from 'node:net'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { USER_DATA_DIR } from './folders'

/** The disks of a share that sleeps begin to turn one after the other. */
const ANSWER_LIMIT_MS = 20_000
const SOON_MS = 2000
const KNOWN_FOR_MS = 2000
/** What takes longer on a disk in the network may be waiting for a server that has gone meanwhile. */
const USUAL_WORK_MS = 5000
const MOST_LINKS = 40

/** These lie on this machine, although the system names no disk for them. */
const OWN_KINDS = /^(tmpfs|ramfs|overlay|aufs|zfs|ecryptfs|fuse\.portal)$/
/** Some mounts lead to many servers, each below so many names. */
const NAMES_BEFORE_SERVER = new Map([['autofs', 1], ['fuse.gvfsd-fuse', 1], ['fuse.kio-fuse', 2]])

const isInside = (path: string, folder: string) => path === folder || path.startsWith(folder === sep ? sep : folder + sep)

/** The mount points that others answer for, each with the number of names below it that lead to a server. */
function sharesIn(mounts: string): Map<string, number> {
  const shares = new Map<string, number>()
  for (const line of mounts.split('\n')) {
    const [source, point, kind] = line.split(' ').map((text) => text.replace(/\\(\d{3})/g, (_, code: string) => String.fromCharCode(parseInt(code, 8))))
    if (!point || !kind) continue
    const isDisk = source!.startsWith('/dev/') && !/^fuse(\.|$)/.test(kind)
    // Where the settings lie on a share, nothing goes without that.
    const isOwn = isDisk || OWN_KINDS.test(kind) || /^\/(dev|proc|sys)(\/|$)/.test(point) || isInside(USER_DATA_DIR, point)
    // What was mounted last at a place hides the others.
    if (isOwn) shares.delete(point)
    else shares.set(point, NAMES_BEFORE_SERVER.get(kind) ?? 0)
  }
  return shares
}

/** Other systems have no such list, and are not asked. */
const LIST_OF_MOUNTS = '/proc/self/mounts'
const hasList = existsSync(LIST_OF_MOUNTS)

let mounts = { text: '', shares: new Map<string, number>(), readAtMs: -Infinity }
/** Where paths lead, behind all links. */
let places = { of: new Map<string, string>(), sinceMs: -Infinity }

/** Reading the list takes longer than most questions about a file. */
function currentShares(): Map<string, number> {
  const now = performance.now()
  if (!hasList || now - mounts.readAtMs < 1) return mounts.shares
  const text = readFileSync(LIST_OF_MOUNTS, 'utf8')
  const isNew = text !== mounts.text
  mounts = { text, shares: isNew ? sharesIn(text) : mounts.shares, readAtMs: now }
  if (isNew || now - places.sinceMs > KNOWN_FOR_MS) places = { of: new Map(), sinceMs: now }
  return mounts.shares
}

const shareOf = (place: string) => [...mounts.shares.keys()].filter((share) => isInside(place, share)).sort((one, other) => other.length - one.length)[0]

/** A share is not even asked whether it holds a link. */
async function placeOf(path: string, budget = { links: MOST_LINKS }): Promise<string> {
  const known = places.of.get(path)
  if (known !== undefined) return known
  const folder = dirname(path)
  let place = folder === path ? path : join(await placeOf(folder, budget), basename(path))
  if (shareOf(place) === undefined && budget.links > 0) {
    const target = await readlink(place).catch(() => null)
    if (target !== null) {
      budget.links--
      place = await placeOf(resolve(dirname(place), target), budget)
    }
  }
  places.of.set(path, place)
  return place
}

/** The folder by which a path's server is known; null for what lies on this machine. */
async function serverOf(path: string): Promise<string | null> {
  if (currentShares().size === 0) return null
  const place = await placeOf(resolve(path))
  const share = shareOf(place)
  if (share === undefined) return null
  return join(share, ...relative(share, place).split(sep).slice(0, mounts.shares.get(share)))
}

interface Answer {
  comes: Promise<boolean>
  comesSoon: Promise<boolean>
  /** From now on, for one that did not come in time. */
  comesYet(): Promise<boolean>
}

const answers = new Map<string, Answer>()

/**
 * Asks for this process. A program that is started from here first lets go of all files that are open here, and where one is being
 * written on a silent disk, it waits for that, and this whole process with it. A shell that was started early has none of them.
 * After "end" it ends a process that doesn't end by itself; "tail" sees at once when it does.
 */
const ASKER = `while read -r number server; do
  if [ "$number" = end ]; then { timeout 3 tail --pid="$server" -f /dev/null || kill -KILL "$server"; } >/dev/null 2>&1 </dev/null & continue; fi
  { server=$(printf %b "$server"); stat -f "$server" & find "$server" -maxdepth 0 -empty & wait; echo "$number" >&3; } 3>&1 >/dev/null 2>&1 </dev/null &
done`

let asker: ChildProcessByStdio<Writable, Readable, null> | null = null
const asked = new Map<string, () => void>()
let questions = 0

function startAsker() {
  const shell = spawn('sh', ['-c', ASKER], { detached: true, stdio: ['pipe', 'pipe', 'ignore'] })
  const end = () => {
    if (asker === shell) asker = null
    for (const answered of asked.values()) answered()
    asked.clear()
  }
  shell.once('error', end).once('exit', end)
  shell.stdin.on('error', () => {})
  createInterface(shell.stdout).on('line', (number) => {
    asked.get(number)?.()
    asked.delete(number)
  })
  shell.unref()
  for (const stream of [shell.stdin, shell.stdout]) (stream as unknown as Socket).unref()
  return shell
}

/**
 * Settles when the server has answered, whatever it says. Names may be known here although nobody answers any more, and some programs
 * make up how much room there is.
 */
const ask = (server: string) => new Promise<void>((answered) => {
  const number = String(questions++)
  asked.set(number, answered)
  asker ??= startAsker()
  asker.stdin.write(`${number} ${[...Buffer.from(server)].map((byte) => `\\0${byte.toString(8).padStart(3, '0')}`).join('')}\n`)
})

function answerOf(server: string): Answer {
  const known = answers.get(server)
  if (known) return known
  const asking = ask(server)
  const within = (limitMs: number) => Promise.race([
    asking.then(() => true), new Promise<boolean>((resolve) => setTimeout(resolve, limitMs, false).unref()),
  ])
  const answer = { comes: within(ANSWER_LIMIT_MS), comesSoon: within(SOON_MS), comesYet: () => within(ANSWER_LIMIT_MS) }
  answers.set(server, answer)
  // A silent one is not asked again before it has answered after all.
  void asking.then(async () => {
    if (await answer.comes) await new Promise((resolve) => setTimeout(resolve, KNOWN_FOR_MS).unref())
    answers.delete(server)
  })
  return answer
}

/** Whether the disk on which a path lies says anything, be it that there is no such file. */
export async function isAnswering(path: string): Promise<boolean> {
  const server = await serverOf(path)
  return server === null || answerOf(server).comes
}

/** The same for what can be done without: a disk that has to wake up first counts as silent. */
export async function isAnsweringSoon(path: string): Promise<boolean> {
  const server = await serverOf(path)
  return server === null || answerOf(server).comesSoon
}

/** For a disk that was silent and has just been seen at work: settles as soon as that is known here. */
export async function whenAnswering(path: string): Promise<void> {
  const server = await serverOf(path)
  if (server !== null) await answers.get(server)?.comesYet()
}

/** Settles when the disk has said nothing for a minute: one that is slow may be kept busy that long by a film that is written to it. */
export async function whenSilent(path: string): Promise<void> {
  for (;;) {
    const server = await serverOf(path)
    if (server === null) return new Promise(() => {})
    const { comes, comesYet } = answerOf(server)
    if (!(await comes) && !(await comesYet()) && !(await comesYet())) return
    await new Promise<void>((resolve) => setTimeout(resolve, USUAL_WORK_MS).unref())
  }
}

/** Rejects with the code ENOTCONN where it says nothing. */
export async function requireAnswer(path: string): Promise<void> {
  const server = await serverOf(path)
  if (server !== null) await requireServer(server)
}

async function requireServer(server: string): Promise<void> {
  if (!(await answerOf(server).comes)) throw Object.assign(new Error(`ENOTCONN: ${server} does not answer`), { code: 'ENOTCONN' })
}

/** Does something with a file, and rejects in the same way also when its disk falls silent meanwhile. */
export async function whileAnswering<Result>(path: string, work: () => Promise<Result>): Promise<Result> {
  const server = await serverOf(path)
  if (server === null) return work()
  await requireServer(server)
  let isDone = false
  const working = work().finally(() => { isDone = true })
  const watch = async () => {
    while (!isDone) {
      await new Promise<void>((resolve) => setTimeout(resolve, USUAL_WORK_MS).unref())
      if (!isDone) await requireServer(server)
    }
    return working
  }
  return Promise.race([working, watch()])
}

/**
 * For the very end: Node.js waits there for all that is still asked of files, also where nobody will answer. To be called from the
 * process's 'exit' event.
 */
export function endDespiteSilence(): void {
  if (mounts.shares.size === 0 || !process.getActiveResourcesInfo().some((kind) => kind.startsWith('FSReq'))) return
  asker ??= startAsker()
  asker.stdin.write(`end ${process.pid}\n`)
}
