// Keeps a release of the application current, on every system in the same way up to the verified archive. What takes the
// place of the running version is known here for the folder that packaging lays out; another system's installer reads the
// archive itself.

import { rm } from 'node:fs/promises'
import type { ReleaseUpdater, ReleaseUpdaterOptions } from '../desktop'
import { downloadRelease } from './download'
import { isNewer, readFeed, type OfferedRelease } from './feed'
import { InstalledVersions } from './installed-versions'

/** A window is there, so this version works: those before it go, unless somebody still runs them. */
export const settleOn = (version: string, root: string) => new InstalledVersions(root, version).tidyUp()

export function createReleaseUpdater({ feedUrl, version, root, isSigned, downloadDir }: ReleaseUpdaterOptions): ReleaseUpdater {
  const installed = new InstalledVersions(root, version)
  const ending = new AbortController()
  let offered: OfferedRelease | null = null
  let loading: Promise<string> | null = null
  let downloaded: { version: string; archive: string } | null = null

  return {
    async check() {
      const release = await readFeed(feedUrl)
      offered = isNewer(release.version, version) ? release : null
      return offered?.version ?? null
    },

    async download(onProgress) {
      if (!offered) throw new Error('No update is ready to download.')
      const release = offered
      if (!downloadDir) await installed.requireWritable()
      loading = downloadRelease(release, { folder: downloadDir ?? installed.folder, isSigned, onProgress, signal: ending.signal })
      const archive = await loading
      downloaded = { version: release.version, archive }
      return archive
    },

    async install() {
      if (!downloaded) throw new Error('The downloaded update is missing.')
      try {
        await installed.add(downloaded.archive, downloaded.version)
      } finally {
        await rm(downloaded.archive, { force: true })
      }
      await installed.choose(downloaded.version)
    },

    async stop() {
      ending.abort()
      await loading?.catch(() => {})
      if (downloaded) await rm(downloaded.archive, { force: true })
    },
  }
}
