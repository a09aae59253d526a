// macOS's own programs are played by small scripts; the script that swaps the bundles is the real one.

import { eventually } from '../../testing/eventually'
import { userDataDir } from '../../testing/own-user-data'
import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createMacInstall } from './mac-install'

/**
 * Stands first in PATH during a test, so that a program called by its bare name is found here
 * before the system's own.
 */
const programs = join(userDataDir, 'programs')
const applications = join(userDataDir, 'Applications')
const installed = join(applications, 'Tavrix.app')
const staging = join(userDataDir, 'staging')
const opened = join(userDataDir, 'opened')
const log = () => readFileSync(join(userDataDir, 'updater.log'), 'utf8')

/**
 * Playing the same name again overwrites the script, which is how a test replaces one that
 * beforeEach has set up.
 */
function play(name: string, script: string): void {
  writeFileSync(join(programs, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
}

/** Told one after another; the last is what happens when it asks for more. */
let told: (string | undefined)[]
/**
 * Here quit answers true without ending anything: the test itself decides when the process with
 * this pid goes.
 */
const install = (pid: number, program = join(installed, 'Contents', 'MacOS', 'Tavrix')) =>
  createMacInstall({ program, pid, quit: async () => true })({ version: '2.0.0', archive: '/archive.zip' }, async (detail) => {
    told.push(detail)
    return true
  }, () => true)

beforeEach(() => {
  told = []
  // The log goes too, so that a test cannot find the lines of the one before it.
  for (const folder of [programs, applications, staging, opened, join(userDataDir, 'updater.log')]) rmSync(folder, { recursive: true, force: true })
  for (const folder of [programs, staging, join(installed, 'Contents')]) mkdirSync(folder, { recursive: true })
  writeFileSync(join(installed, 'Contents', 'Info.plist'), '1.0.0')
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`)
  // tmpdir() follows TMPDIR, so the unpacking folder is made in here and the tests can see whether
  // it was removed.
  vi.stubEnv('TMPDIR', staging)
  onTestFinished(() => void vi.unstubAllEnvs())
  // In "-x -k archive folder" the fourth argument is the folder. The played Info.plist holds
  // nothing but the version.
  play('ditto', 'mkdir -p "$4/Tavrix.app/Contents" && printf 2.0.0 > "$4/Tavrix.app/Contents/Info.plist"')
  // The sixth argument is the path of the Info.plist, after "-extract", the key, "raw", "-o" and
  // "-".
  play('plutil', 'cat "$6"')
  // Verifying succeeds only if the requirement that --display printed for the installed bundle
  // comes back word for word as the fourth argument.
  play('codesign', 'case "$1" in --display) echo "designated => anchor apple generic" ;; *) [ "$4" = "--test-requirement==anchor apple generic" ] ;; esac')
  play('open', `echo "$1" > "${opened}"`)
  play('xattr', 'exit 1')
})

/**
 * A sleeping process plays the running application. It is killed at the end of the test as well,
 * in case the test fails before doing so.
 */
const startedApplication = () => {
  const application = spawn('sleep', ['600'])
  onTestFinished(() => void application.kill())
  return application
}

test('the new bundle takes the old one’s place once the application has ended, and opens', async () => {
  const application = startedApplication()
  await install(application.pid!)
  // The undefined is the call without a text, made once the script has been launched.
  expect(told).toEqual(['Unpacking Tavrix 2.0.0…', undefined])
  expect(JSON.parse(readFileSync(join(userDataDir, 'pending-update.json'), 'utf8'))).toMatchObject({ to: '2.0.0' })
  await eventually(() => expect(log()).toContain(`Swap: waiting for pid ${application.pid} to exit.`))
  // As long as the process lives, the installed bundle must be untouched.
  expect(readFileSync(join(installed, 'Contents', 'Info.plist'), 'utf8')).toBe('1.0.0')
  application.kill()
  await eventually(() => expect(readFileSync(opened, 'utf8')).toBe(`${installed}\n`))
  expect(readFileSync(join(installed, 'Contents', 'Info.plist'), 'utf8')).toBe('2.0.0')
  // The old bundle, moved aside for the swap, must not stay behind beside the new one.
  expect(readdirSync(applications)).toEqual(['Tavrix.app'])
  expect(readdirSync(staging)).toEqual([])
  expect(log()).toMatch(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ Swap: installed\. Reopening\.$/m)
})

// The number says which move fails: with 1 the old bundle cannot leave its place, with 2 it has
// left but the new one cannot come in, so the old one has to be moved back.
test.each([['aside', 1], ['into place', 2]])('the old one opens again when a bundle cannot be moved %s', async (_where, failing) => {
  // The cleaning before each test does not reach this file, so the number in its name keeps the
  // two cases from sharing a count.
  const count = join(userDataDir, `moves-${failing}`)
  // The real mv is called by its full path, since the bare name would find this script again.
  play('mv', `echo >> "${count}"; [ "$(wc -l < "${count}")" = ${failing} ] && exit 1; exec /bin/mv "$@"`)
  const application = startedApplication()
  await install(application.pid!)
  application.kill()
  await eventually(() => expect(existsSync(opened)).toBe(true))
  expect(readFileSync(join(installed, 'Contents', 'Info.plist'), 'utf8')).toBe('1.0.0')
  expect(readdirSync(applications)).toEqual(['Tavrix.app'])
  expect(readdirSync(staging)).toEqual([])
})

const places: [string, string, RegExp][] = [
  ['outside a bundle', '/usr/bin/node', /is not an installed app/],
  ['in a moved place', '/private/AppTranslocation/1/d/Tavrix.app/Contents/MacOS/Tavrix', /temporary location/],
  ['on its disk image', '/Volumes/Tavrix/Tavrix.app/Contents/MacOS/Tavrix', /disk image/],
]
test.each(places)('an application %s says why it stays as it is', async (_where, program, reason) => {
  // The test's own pid will do, because these places are refused before a script is launched that
  // would wait for it.
  await expect(install(process.pid, program)).rejects.toThrow(reason)
})

// Each case replaces one played program and leaves the others working, so that the refusal comes
// from the step in question.
test.each<[string, () => void, RegExp]>([
  ['of another version', () => play('plutil', 'echo 0.9.0'), /is version 0\.9\.0, expected 2\.0\.0/],
  ['without a version', () => play('plutil', 'exit 1'), /is version unknown/],
  ['without an application', () => play('ditto', 'touch "$4/readme"'), /has no app inside it/],
  ['of another signer', () => play('codesign', '[ "$1" = --display ] && echo "designated => mine" && exit; echo "code failed to satisfy specified code requirement(s)" >&2; exit 3'), /failed to satisfy/],
])('an archive %s changes nothing', async (_what, prepare, reason) => {
  prepare()
  await expect(install(process.pid)).rejects.toThrow(reason)
  // A refused archive leaves neither its unpacked files nor a record that the next start would
  // report as a failed install.
  expect(readdirSync(staging)).toEqual([])
  expect(existsSync(join(userDataDir, 'pending-update.json'))).toBe(false)
})
