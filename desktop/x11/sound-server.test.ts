/*
 * Runs the sound server helpers against real processes: a shell script that stands in for `pactl`,
 * and Node processes that carry an engine's command line marks. Files in a temporary folder carry
 * the state between the script and the first test.
 */
import { spawn } from 'node:child_process'
import { chmodSync, existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { followSoundServer, renewEngineSound } from './sound-server'

test('a sound server that has gone is told once another one answers, and not before', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrix-pactl-'))
  const ending = new AbortController()
  onTestFinished(() => {
    ending.abort()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  const [running, followed, refused] = ['running', 'followed', 'refused'].map((name) => join(folder, name))
  // `info` succeeds while "running" exists and otherwise leaves "refused" behind. Any other call
  // leaves "followed" and blocks until "running" is removed, as a subscription ends with its
  // server.
  writeFileSync(join(folder, 'pactl'), `#!/bin/sh
    if [ $1 = info ]; then [ -e "${running}" ] || { touch "${refused}"; exit 1; }; exit; fi
    touch "${followed}"
    while [ -e "${running}" ]; do sleep 0.05; done`)
  chmodSync(join(folder, 'pactl'), 0o755)
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
  writeFileSync(running, '')
  const onReturn = vi.fn()
  void followSoundServer(ending.signal, onReturn)
  const isThere = (path: string) => vi.waitFor(() => expect(existsSync(path)).toBe(true), { timeout: 60_000 })
  await isThere(followed)
  rmSync(running)
  // The refusal proves that the server was asked after it had gone; without this wait the next
  // check could pass merely by being early.
  await isThere(refused)
  expect(onReturn).not.toHaveBeenCalled()
  writeFileSync(running, '')
  await vi.waitFor(() => expect(onReturn).toHaveBeenCalledOnce(), { timeout: 60_000 })
})

test("only this engine's own process for sound is ended", async () => {
  const start = (...marks: string[]) => {
    const child = spawn(process.execPath, ['-e', 'console.log(1); setInterval(() => {}, 1000)', '--', ...marks], { stdio: ['ignore', 'pipe', 'ignore'] })
    onTestFinished(() => void child.kill('SIGKILL'))
    // The first output shows that the child is up, so its command line can be found before the
    // test goes on.
    return new Promise<typeof child>((resolve) => child.stdout.once('data', () => resolve(child)))
  }
  const sound = '--utility-sub-type=audio.mojom.AudioService'
  const [own, others, network] = await Promise.all([
    start(sound, '--user-data-dir=/profiles/own'), start(sound, '--user-data-dir=/profiles/other'),
    start('--utility-sub-type=network.mojom.NetworkService', '--user-data-dir=/profiles/own'),
  ])
  const ended = new Promise((resolve) => own.once('exit', resolve))
  await renewEngineSound('/profiles/own')
  await ended
  // Both codes stay null while a process runs; a signal would leave its name here.
  expect([others, network].map(({ exitCode, signalCode }) => exitCode ?? signalCode)).toEqual([null, null])
})
