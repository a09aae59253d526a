/*
 * Runs `SystemSound` with shell scripts in place of `pactl` and `ffmpeg`, and reads from a file
 * which input was asked for. Without an answer that file is never written.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'

/** What is asked of a sound server that gives this answer to `pactl info`, and whether there was sound. */
async function listenTo(answer: string): Promise<{ askedFor: string | null; isUnavailable: boolean }> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrix-sound-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const standIn = (name: string, lines: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${lines}\n`)
    chmodSync(join(folder, name), 0o755)
    return join(folder, name)
  }
  standIn('pactl', `[ "$1" = info ] || exec sleep 60\n${answer}`)
  const asked = join(folder, 'asked')
  // Skips to the word after `-i`, notes it, sends zeros as the first sound, which settles
  // `whenHeard`, and then runs on until killed.
  const ffmpeg = standIn('ffmpeg', `while [ "$1" != -i ]; do shift; done; printf %s "$2" > "${asked}"; head -c 40000 /dev/zero; exec sleep 60`)
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
  // PATH is put back before the sound starts, so the folder counts only for what is read while
  // modules load; they must load anew for each answer.
  vi.resetModules()
  const { SystemSound } = await import('./system-sound')
  vi.unstubAllEnvs()
  let isUnavailable = false
  // Null for each moment keeps all sound out of the take. Otherwise the encoder would run the same
  // script and overwrite `asked` with `pipe:0`.
  const sound = new SystemSound(ffmpeg, join(folder, 'take.m4a'), () => null, {
    onUnavailable: () => { isUnavailable = true }, onMissing: () => {}, onConnectedAgain: () => {},
  })
  await sound.whenHeard
  await sound.finish(0)
  return { askedFor: existsSync(asked) ? readFileSync(asked, 'utf8') : null, isUnavailable }
}

test("the system's sound is asked for by its output's own name, as any other word may stand for the microphone", async () => {
  expect(await listenTo('sleep 0.3; echo "Default Sink: speakers"; echo "Default Source: microphone"')).toEqual({ askedFor: 'speakers.monitor', isUnavailable: false })
  expect(await listenTo('echo "Connection refused" >&2; exit 1')).toEqual({ askedFor: null, isUnavailable: true })
})
