// What a finished film holds.

import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { PNG } from 'pngjs'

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
