// What a finished film holds.

import { execFile } from 'node:child_process'
import { copyFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { PNG } from 'pngjs'
import { TestApplication } from './application'
import type { TestScreen } from './screen'

const run = promisify(execFile)

export async function lengthSecOf(film: string): Promise<number> {
  const { stdout } = await run('ffprobe', ['-v', 'error', '-show_entries', 'format=duration', '-of', 'csv=p=0', film])
  return Number(stdout)
}

/** Its pictures as RGBA. `outputArguments` are FFmpeg's, and must lead to pictures of this size. */
export async function picturesOf(film: string, { width, height }: { width: number; height: number }, outputArguments: string[]): Promise<Uint8Array[]> {
  const { stdout } = await run('ffmpeg', ['-v', 'error', '-i', film, ...outputArguments, '-f', 'rawvideo', '-pix_fmt', 'rgba', '-'], {
    encoding: 'buffer', maxBuffer: 1 << 30,
  })
  const size = width * height * 4
  return Array.from({ length: stdout.length / size }, (_, picture) => stdout.subarray(picture * size, (picture + 1) * size))
}

/** Exports what has been stored beside a recording, as a script does, and answers the film's pictures. */
export async function picturesOfExport(screen: TestScreen, storedProject: string, size: { width: number; height: number }): Promise<Uint8Array[]> {
  const [project, film] = ['exported.tavrix', 'exported.mp4'].map((name) => `${storedProject}.${name}`) as [string, string]
  copyFileSync(storedProject, project)
  const application = await TestApplication.launch({
    screen,
    environment: { TAVRIX_SMOKE_EXPORT: '1', TAVRIX_SMOKE_EXPORT_PROJECT: project, TAVRIX_SMOKE_EXPORT_OUTPUT: film, TAVRIX_SMOKE_EXPORT_QUALITY: 'source', TAVRIX_SMOKE_EXPORT_FPS: '30' },
  })
  try {
    const code = await application.waitForExit()
    if (code !== 0) throw new Error(`The export ended with ${code}:\n${application.output}`)
    return await picturesOf(film, size, ['-vf', `scale=${size.width}:${size.height}`])
  } finally {
    await application.stop()
    for (const file of [project, film]) await rm(file, { force: true })
  }
}

/** What the page engine shows of the film that is open in the page, after a jump to this second. It must have a picture for every moment. */
export async function pictureAfterJump(page: Page, second: number): Promise<PNG> {
  await page.locator('video').evaluate((video: HTMLVideoElement, time) => {
    video.pause()
    const shown = new Promise<void>((done) => {
      // The film's first picture may still be on its way.
      const look = () => video.requestVideoFrameCallback((_, { mediaTime }) => (Math.abs(mediaTime - time) < 0.09 ? done() : look()))
      look()
    })
    video.currentTime = time
    return shown
  }, second)
  return PNG.sync.read(await page.locator('video').screenshot())
}
