/*
 * Checks the joining of switches and the choice of an error text as plain functions, then runs the
 * start and the ordering of a profile on real files and processes. Small scripts play the
 * browsers. The last two tests work in temporary folders of their own.
 */
import { existsSync } from 'node:fs'
import { chmod, mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { Engine, joinFeatures, lastWords } from './engine'

test('lists of features are joined, since the engine heeds only the last one', () => {
  // B stands in two lists and is kept once. Switches that are no lists come first, then each list
  // in the order in which its name first appeared.
  expect(joinFeatures(['--disable-features=A,B', '--x', '--enable-features=C', '--disable-features=B,D=1/2']))
    .toEqual(['--x', '--disable-features=A,B,D=1/2', '--enable-features=C'])
})

test('the reason why the engine ended is told in its own words', () => {
  const said = (...lines: string[]) => lastWords(lines.join('\n'))
  const noSandbox = '[18437:18437:0101/113607.363456:ERROR:content/browser/zygote_host/zygote_host_impl_linux.cc:130] No usable sandbox! Please install a package.'
  const noise = '[146:147:0101/113553.3:ERROR:dbus/bus.cc:405] Failed to connect to the bus: No such file or directory'
  // The later noise does not win, as errors from dbus/ are left out, and "a stack" would count
  // only without any error line.
  expect(said(noise, noSandbox, noise, 'a stack')).toBe('No usable sandbox! Please install a package.')
  // A FATAL line wins even over an ERROR that follows it.
  expect(said('[1:1:0101/1.1:FATAL:a/b.cc(12)] Check failed.', noSandbox)).toBe('Check failed.')
  expect(said(noise, '')).toBeNull()
  // With no error to tell, the last three lines without the engine's bracketed prefix are joined;
  // empty ones do not count.
  expect(said('', 'The browser requires a package.', noise, 'Please install it.', '')).toBe('The browser requires a package. Please install it.')
})

test('a browser that ends at once is passed over for one that answers, and says why where there is none', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'tavrix-browsers-'))
  const provide = async (name: string, script: string) => {
    await writeFile(join(folder, name), script)
    await chmod(join(folder, name), 0o755)
  }
  // The folder is the whole PATH, so no installed browser is found. The scripts name their
  // interpreters by full path for the same reason.
  vi.stubEnv('PATH', folder)
  try {
    const options = { profileDir: folder, display: ':0', scaleFactor: 1, isWayland: false }
    // Each program fails with ENOENT, which is not kept as a reason, so the general message
    // remains.
    await expect(Engine.start(options)).rejects.toThrow('Chromium is not installed.')
    await provide('chromium-browser', '#!/bin/sh\necho "It requires the snap to be installed." >&2; exit 1')
    await expect(Engine.start(options)).rejects.toThrow('It requires the snap to be installed.')
    // This name is tried after chromium-browser, so the start has to get past the failing script.
    // It reads commands from descriptor 3 and answers on 4, the two ends that the engine's pipe
    // uses.
    await provide('google-chrome', `#!${process.execPath}
      const { createReadStream, writeSync } = require('node:fs')
      createReadStream(null, { fd: 3 }).on('data', (text) => {
        const { id, method } = JSON.parse(String(text).replace('\\0', ''))
        writeSync(4, JSON.stringify({ id, result: {} }) + '\\0')
        if (method === 'Browser.close') process.exit()
      })`)
    await (await Engine.start(options)).stop()
  } finally {
    vi.unstubAllEnvs()
    await rm(folder, { recursive: true })
  }
})

test('a profile is put in order before each start, also when a killed engine left things behind and nothing can be written', async () => {
  const profileDir = await mkdtemp(join(tmpdir(), 'tavrix-profile-'))
  const socketDir = await mkdtemp(join(tmpdir(), 'org.chromium.Chromium.'))
  // The lock's target ends in the holder's process id. This one is higher than Linux gives out, so
  // there is nothing to wait for.
  await symlink('machine-999999999', join(profileDir, 'SingletonLock'))
  await symlink(join(socketDir, 'SingletonSocket'), join(profileDir, 'SingletonSocket'))
  const options = { profileDir, display: ':0', scaleFactor: 1, isWayland: false }
  const preferences = join(profileDir, 'Default', 'Preferences')
  // A write into a folder's place fails like one on a full disk.
  await mkdir(`${preferences}.new`, { recursive: true })
  // Resolves although the preferences cannot be written: the failure is only logged, and the
  // folder in the way stays, as it is not removed recursively.
  await Engine.prepare(options)
  expect([existsSync(socketDir), existsSync(preferences)]).toEqual([false, false])

  await rm(`${preferences}.new`, { recursive: true })
  // Pages that have been enlarged.
  await writeFile(preferences, JSON.stringify({ partition: { kept: 1, per_host_zoom_levels: { x: { '127.0.0.1': { zoom_level: 1.2 } } } } }))
  await Engine.prepare(options)
  const { browser, partition } = JSON.parse(await readFile(preferences, 'utf8'))
  // Merging goes one level deep: "kept" survives beside the zoom levels, which are replaced as a
  // whole.
  expect({ browser, partition }).toEqual({ browser: { custom_chrome_frame: false }, partition: { kept: 1, per_host_zoom_levels: {} } })
  await rm(profileDir, { recursive: true })
})
