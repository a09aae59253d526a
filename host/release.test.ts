/*
 * Lays out an installed release on disk and checks what the release module reads from it.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { userDataDir } from '../testing/own-user-data'

test('an installed release knows its server, its service and how it is started, without any variable', async () => {
  const [root, folder] = [join(userDataDir, 'My Tavrix'), join(userDataDir, 'My Tavrix/versions/1.2.3')]
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(root, 'tavrix'), '')
  writeFileSync(join(folder, 'release.json'), JSON.stringify({ version: '1.2.3', server: 'https://cdn.example/', service: 'https://service.example', installer: 'it.tar.gz' }))
  // The module reads its folder and the service address while it loads, so variables and folders
  // must be set before the import below.
  for (const name of ['WRENLOW_API_URL', 'TAVRIX_CDN_BASE']) vi.stubEnv(name, undefined)
  vi.doMock('./storage/folders', () => ({ APP_ROOT: folder, MAIN_DIST: folder }))
  const release = await import('./release')
  // The server loses its trailing slash, and the space in the folder's name is escaped for a
  // shell.
  expect([release.appVersion, release.getCdnBase(), release.SERVICE_API_URL, release.startLine])
    .toEqual(['1.2.3', 'https://cdn.example', 'https://service.example', join(userDataDir, 'My\\ Tavrix/tavrix')])
})
