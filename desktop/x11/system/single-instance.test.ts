/*
 * Tests that one start per folder becomes the running instance and that later ones reach it. Some
 * starts happen inside the test process; others are real processes, because only those can be
 * killed while holding the lock. A null result means that another instance already runs.
 */
import { spawn, type ChildProcess } from 'node:child_process'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../testing/eventually'
import { takeSingleInstance } from './single-instance'

let folder: string
const children: ChildProcess[] = []
beforeEach(() => { folder = mkdtempSync(join(tmpdir(), 'tavrix-instance-')) })
afterEach(() => {
  // Emptying the list while killing leaves nothing over for the next test.
  for (const child of children.splice(0)) child.kill('SIGKILL')
  rmSync(folder, { recursive: true, force: true })
})

/** Another start of the application: says "first" or "second", then goes on running. */
function startProcess(...args: string[]): Promise<{ child: ChildProcess; answer: string }> {
  // The values are put in as JSON so that quotes and backslashes survive as code. The interval
  // keeps the process alive, and with it its lock, after it has answered.
  const code = `import(${JSON.stringify(join(import.meta.dirname, 'single-instance.ts'))}).then(async ({ takeSingleInstance }) => {
    const instance = await takeSingleInstance(${JSON.stringify(folder)}, ${JSON.stringify(args)})
    console.log(instance ? 'first' : 'second')
    setInterval(() => {}, 1000)
  })`
  const child = spawn(process.execPath, ['--import', 'tsx', '-e', code], { stdio: ['ignore', 'pipe', 'inherit'] })
  children.push(child)
  return new Promise((resolve) => child.stdout!.once('data', (text: Buffer) => resolve({ child, answer: text.toString().trim() })))
}

test('a later start gives its arguments to the first one, also before that one listens', async () => {
  const first = (await takeSingleInstance(folder, []))!
  // Nobody listens yet, so these arguments have to be kept until `onSecondStart` is called, and
  // then come first.
  expect(await takeSingleInstance(folder, ['tavrix://early'])).toBeNull()
  const received: string[][] = []
  first.onSecondStart((args) => received.push(args))
  const { answer } = await startProcess('tavrix://open?name=Ü "x"', '--flag')
  expect(answer).toBe('second')
  // A later start does not wait for a first one that is too busy to answer.
  await eventually(() => expect(received).toEqual([['tavrix://early'], ['tavrix://open?name=Ü "x"', '--flag']]))

  await first.release()
  const next = await takeSingleInstance(folder, [])
  expect(next).not.toBeNull()
  await next!.release()
})

test.each([[':7', ':7'], ['', '']])('a later start learns on which screen to look for the first one: "%s"', async (display, screen) => {
  // The first start sees this display and the later one sees ":9". The callback must receive the
  // first one's value, also when that is empty.
  vi.stubEnv('DISPLAY', display)
  const first = (await takeSingleInstance(folder, []))!
  // A virtual screen would have come meanwhile.
  vi.stubEnv('DISPLAY', ':9')
  const onRunning = vi.fn()
  expect(await takeSingleInstance(folder, [], onRunning)).toBeNull()
  expect(onRunning).toHaveBeenCalledWith(screen)
  vi.unstubAllEnvs()
  await first.release()
})

test('of many starts at one moment exactly one runs, also over the lock of a killed one', async () => {
  // The first round begins in an empty folder, the second with the lock that the killed winner has
  // left behind.
  for (let round = 0; round < 2; round++) {
    const starts = await Promise.all(Array.from({ length: 5 }, () => startProcess()))
    const running = starts.filter(({ answer }) => answer === 'first')
    expect(running).toHaveLength(1)
    // The exit listeners are in place before the kill, so no exit is missed. Waiting for them
    // makes sure that the next round meets only dead processes.
    const ended = starts.map(({ child }) => new Promise((resolve) => child.once('exit', resolve)))
    for (const { child } of starts) child.kill('SIGKILL')
    await Promise.all(ended)
  }
  // Only the newest lock stays behind.
  expect(readdirSync(folder)).toEqual(['instance-2.sock'])
})

test('folders with long names work, and each has a lock of its own', async () => {
  // Longer than a Unix socket path may be on Linux, about 107 bytes, so the lock cannot simply lie
  // under this name.
  const long = join(folder, 'a'.repeat(120))
  const instances = [await takeSingleInstance(long, []), await takeSingleInstance(folder, [])]
  expect(instances).not.toContain(null)
  // Shows that the long folder's lock really holds, and not just that both starts succeeded.
  expect(await takeSingleInstance(long, [])).toBeNull()
  for (const instance of instances) await instance!.release()
})
