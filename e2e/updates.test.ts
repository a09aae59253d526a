// An installed release that finds, loads and starts the next one. Both run this build: what a release brings of its own is
// made up here, small enough to be quick.

import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { makersKey, startDownloadServer, type DownloadServer } from '../testing/download-server'
import { makeRelease, publishRelease } from '../testing/release-archive'
import { BUILD_ROOT, makeUserDataDir, TestApplication } from './support/application'
import { TestScreen, waitFor } from './support/screen'

/**
 * The screen and the download server serve both tests; the folder and the application are made
 * anew for each, so no installed version or setting passes from one to the other.
 */
let screen: TestScreen
let server: DownloadServer
let root: string
let application: TestApplication

beforeAll(async () => {
  screen = await TestScreen.open()
  server = await startDownloadServer()
})
afterAll(async () => {
  server?.close()
  await screen?.close()
})
beforeEach(() => { root = makeUserDataDir() })
// The application stops before its folder is removed, since it runs from there and keeps its data
// there. The retries allow for files that are still being written.
afterEach(async () => {
  await application?.stop()
  await rm(root, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/**
 * The scripts come from the finished build, so `dist-host` must exist before these tests run.
 */
const scripts = () => readdirSync(join(BUILD_ROOT, 'dist-host')).filter((name) => name.endsWith('.js'))
  .map((name) => ({ name: `dist-host/${name}`, content: readFileSync(join(BUILD_ROOT, 'dist-host', name)) }))

/** The launcher takes the rest from this build, which archives may not link to. */
const release = (version: string) => makeRelease(version, [
  ...scripts(),
  { name: 'release-key.pem', content: makersKey },
  { name: 'package.json', content: '{"type":"module"}' },
  { name: 'tavrix', mode: 0o755, content: [
    '#!/bin/sh',
    'here=$(dirname "$(readlink -f "$0")")',
    `for name in dist node_modules; do ln -sfn "${BUILD_ROOT}/$name" "$here/$name"; done`,
    `exec "${process.execPath}" "$here/dist-host/main.js" "$@"`,
  ].join('\n') },
])

/**
 * Unpacks a release as a user would have it and returns the path to start. The link's target is
 * relative to the `Tavrix` folder and leads through `current`, so the same path starts whichever
 * release `current` points to.
 */
function install(version: string): string {
  const archive = join(root, 'archive.tar.gz')
  writeFileSync(archive, release(version))
  execFileSync('tar', ['-xf', archive, '-C', root])
  execFileSync('ln', ['-s', 'current/tavrix', join(root, 'Tavrix', 'tavrix')])
  return join(root, 'Tavrix', 'tavrix')
}

test('a release finds the next one, loads it, starts it with its settings, and says so', async () => {
  const program = install('0.1.0')
  publishRelease(server, '0.2.0', release('0.2.0'))
  // The feed address in the environment sends the program to the test's own server, where 0.2.0
  // has just been published.
  application = await TestApplication.start({ screen, program, userDataDir: join(root, 'data'), environment: { TAVRIX_UPDATE_FEED_URL: server.url } })
  let home = await application.page('home')
  // Set in the old release and read back from the new one below, which shows that the settings
  // survive the change.
  await home.evaluate(() => window.appApi!.setAppSetting('tavrix.theme', 'dark'))
  await home.getByRole('button', { name: 'Update to 0.2.0' }).waitFor()
  // "New Recording" leaves the header for it, and the other buttons move.
  await home.getByText('No recordings yet').waitFor()
  await application.click(home, 'button:text-is("Update to 0.2.0")')
  // The old release must end by itself, with code 0, when it hands over to the next.
  expect(await application.waitForExit()).toBe(0)

  // This is another process, started by the old release and not by the test, so the earlier page
  // is gone and a new one has to be fetched.
  home = await application.page('home')
  await home.getByText('Updated to 0.2.0').waitFor()
  expect(await home.evaluate(async () => ({ version: await window.appApi!.getAppVersion(), theme: document.documentElement.dataset.theme })))
    .toEqual({ version: '0.2.0', theme: 'dark' })
  // The old folder goes some time after the new release is up. Until then the list reads
  // "0.1.0,0.2.0".
  await waitFor('the old version to go', () => readdirSync(join(root, 'Tavrix', 'versions')).join() === '0.2.0')
  await application.endWithWindow(home)
})

test('a forged release is not installed, and the running one says so', async () => {
  const program = install('0.1.0')
  // Apart from the signature, the release is published as in the first test, so the refusal comes
  // down to the signature alone.
  publishRelease(server, '0.2.0', release('0.2.0'), { signature: Buffer.alloc(64).toString('base64') })
  application = await TestApplication.start({ screen, program, userDataDir: join(root, 'data'), environment: { TAVRIX_UPDATE_FEED_URL: server.url } })
  const home = await application.page('home')
  // The forged release is still offered; it is refused only after the button has been pressed.
  await home.getByRole('button', { name: 'Update to 0.2.0' }).waitFor()
  // "New Recording" leaves the header for it, and the other buttons move.
  await home.getByText('No recordings yet').waitFor()
  await application.click(home, 'button:text-is("Update to 0.2.0")')
  const failed = home.getByRole('button', { name: 'Update failed' })
  await failed.waitFor()
  // The button itself says only that the update failed; the reason is in its title.
  expect(await failed.getAttribute('title')).toContain('does not carry its maker’s signature')
  expect(application.isRunning).toBe(true)
  // A refused release may leave nothing behind: the running version is the only one in the folder.
  expect(readdirSync(join(root, 'Tavrix', 'versions'))).toEqual(['0.1.0'])
})
