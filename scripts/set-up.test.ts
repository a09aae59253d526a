/*
 * Checks the set-up helpers with plain data first: version ranges, package trees, and the text
 * that apt-get writes. The later tests need a machine, so `provide` builds one from shell scripts
 * in a temporary folder and puts that folder at the front of PATH. The helpers then start these
 * scripts as if they were real programs. `folder` is shared between `provide`, the tests that read
 * files from it, and the clean-up after each test, so a test has to call `provide` before it looks
 * into the folder.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
// @ts-expect-error Plain JavaScript: it runs before any package is there.
import { describeLoad, describeProgress, installPrograms, missingPrograms } from './debian-packages.mjs'
// @ts-expect-error The same.
import { findMissingPackages } from './node-packages.mjs'
// @ts-expect-error The same.
import { fitsRange } from './node-version.mjs'
import { engines } from '../package.json'

// The range has gaps, so comparing with one minimum is not enough: 21.7.3 is refused although it
// is higher than 20.19.0, which is accepted.
test.each([
  ['18.20.4', false], ['20.18.3', false], ['20.19.0', true], ['20.20.2', true], ['21.7.3', false],
  ['22.11.0', false], ['22.12.0', true], ['24.0.1', true],
])('Node.js %s can build: %s', (version, can) => {
  expect(fitsRange(version, engines.node)).toBe(can)
})

test('a tree of packages is whole with those that npm calls optional but this system needs', () => {
  const machine = { os: 'linux', cpu: 'x64', libc: 'glibc' }
  const native = (cpu: string, libc: string) => ({ version: '1.0.0', optional: true, os: ['linux'], cpu: [cpu], libc: [libc] })
  // The keys are paths in the tree, and '' is the project itself. `mouse-hook` is optional and
  // names no system, so its absence is no fault.
  const wanted = {
    '': { version: '0.1.0' },
    'node_modules/react': { version: '19.0.0' },
    'node_modules/@builder/linux-x64-gnu': native('x64', 'glibc'),
    'node_modules/@builder/linux-x64-musl': native('x64', 'musl'),
    'node_modules/@builder/linux-arm64-gnu': native('arm64', 'glibc'),
    'node_modules/mouse-hook': { version: '2.0.0', optional: true },
  }
  const whole = { 'node_modules/react': { version: '19.0.0' }, 'node_modules/@builder/linux-x64-gnu': { version: '1.0.0' } }
  expect(findMissingPackages(wanted, whole, machine)).toEqual([])
  // React counts as missing because 18.0.0 is not the wanted 19.0.0. The builders for musl and
  // arm64 do not fit the machine and stay out of the answer.
  expect(findMissingPackages(wanted, { 'node_modules/react': { version: '18.0.0' } }, machine)).toEqual(['react', '@builder/linux-x64-gnu'])
})

// Before a slash stands what is still to be loaded, so 121 MB counts and not 1,250. The longer
// times fit 50 MB a minute, rounded up: 340 / 50 is 6.8, told as 7.
test.each([
  ['Need to get 340 MB of archives.', '340 MB to load: about 3 to 7 minutes.'],
  ['Need to get 121 MB/1,250 MB of archives.', '121 MB to load: about 1 to 3 minutes.'],
  ['Need to get 1,250 MB of archives.', '1250 MB to load: about 9 to 25 minutes.'],
  ['Need to get 45.3 MB of archives.', '45 MB to load: about a minute.'],
  ['Need to get 0 B/340 MB of archives.', 'This takes a moment.'],
  ['Need to get 90.1 kB of archives.', 'This takes a moment.'],
  ['', 'This takes a moment.'],
])('%s', (output, text) => {
  expect(describeLoad(output)).toBe(text)
})

test('a long installation says how far it is', () => {
  expect(describeProgress('Reading package lists...\n')).toBe('  Still at it.')
  // The last status line wins and the "Get:" line is passed over. The share is cut, not rounded:
  // 34.5 becomes 34.
  const loading = 'dlstatus:1:0.5:Retrieving file 1 of 21\ndlstatus:7:34.5:Retrieving file 7 of 21 (2min remaining)\nGet:8 http://mirror chromium\n'
  expect(describeProgress(loading)).toBe('  34 %: Retrieving file 7 of 21 (2min remaining)')
  expect(describeProgress(`${loading}pmstatus:chromium:80.2:Installing chromium (amd64)\n`)).toBe('  80 %: Installing chromium (amd64)')
})

let folder = ''
afterEach(() => {
  // Gives PATH back; otherwise the folders of earlier tests would pile up in it.
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

/** A machine that has these programs besides its own. */
function provide(programs: Record<string, string>) {
  folder = mkdtempSync(join(tmpdir(), 'tavrix-programs-'))
  // The folder comes first so that its scripts win over real programs of the same name. The rest
  // stays, as the scripts themselves need `touch`, `mkdir` and the like.
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`)
    chmodSync(join(folder, name), 0o755)
  }
}

// The programs are tried in the order of the `program` list. A launcher that fails is passed over,
// but one that answers 120 decides the matter, even with a 150 behind it.
test.each([
  ['a launcher of something that is not there', false, { launcher: 'exit 1' }],
  ['a launcher of a snap that is there', false, { launcher: 'echo Chromium 150.0.1 snap' }],
  ['one beside a browser', true, { launcher: 'exit 1', browser: 'echo Browser 150.0.1' }],
  ['an old browser, which would be started before the new one', false, { launcher: 'echo Browser 120.0.1', browser: 'echo Browser 150.0.1' }],
  ['a browser without a version', true, { browser: 'echo self-made' }],
])('%s will do: %s', (_, does, programs) => {
  provide(programs)
  expect(missingPrograms([{ program: ['launcher', 'browser'], package: 'browser', atLeast: 130 }])).toHaveLength(does ? 0 : 1)
})

test('an installation takes nothing away from the machine, and leaves what would to the user', async () => {
  // `sudo` drops its first argument and runs the rest. `apt-get` logs each call beside itself;
  // `mkdir` succeeds only once, so the first update fails with a lock error and the second leaves
  // the lists, without which `player` does not install.
  provide({
    sudo: 'shift; exec "$@"',
    'apt-get': `
      echo "$*" >> "$0.log"
      case "$*" in
        *--simulate*sound-server*) echo 'Remv desktop [1]' ;;
        # Somebody else is at it the first time.
        *update*) if mkdir "$0.lock"; then echo 'E: Could not get lock' >&2; exit 100; fi; touch "$0.lists" ;;
        *player*--yes*) [ -e "$0.lists" ] && printf '#!/bin/sh' > "$(dirname "$0")/player" && chmod +x "$(dirname "$0")/player" ;;
      esac`,
  })
  const log = vi.spyOn(console, 'log').mockImplementation(() => {})
  const wanted = [
    { program: ['sound-server'], package: 'sound-server', use: 'plays' },
    { program: ['player'], package: 'player', needed: true, use: 'shows' },
  ]
  await installPrograms(wanted)
  expect(existsSync(join(folder, 'player'))).toBe(true)
  // Simulations and updates are logged too; only lines with "--yes" are real installations.
  const installations = readFileSync(join(folder, 'apt-get.log'), 'utf8').split('\n').filter((line) => line.includes('--yes'))
  expect(installations).toEqual([expect.stringMatching(/--no-remove player /)])
  expect(log.mock.lastCall?.[0]).toContain('sound-server takes the place of desktop, so the choice is yours.')

  // The same conflict that was only reported above becomes an error once the program is needed.
  await expect(installPrograms([{ ...wanted[0], needed: true }])).rejects.toThrow('Cannot go on without sound-server.')
})
