import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { PreviewRequest } from './support/scene/page'
import type { ScenePictures } from './support/scene-pictures'
import { openScenePictures } from './support/scene-pictures'
import { makeNumberedVideo } from './support/test-video'

let folder: string
let video: string
let pictures: ScenePictures

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'preview-'))
  video = join(folder, 'numbered.mp4')
  await makeNumberedVideo(video)
  pictures = await openScenePictures()
})

afterAll(async () => {
  await pictures?.close()
  await rm(folder, { recursive: true, force: true })
})

const clip = (id: string, startMs: number, endMs: number, sourceStartMs: number, speed = 1) => ({ id, startMs, endMs, sourceStartMs, speed })
const trim = (startMs: number, endMs: number) => ({ id: `trim-gap-${startMs}`, startMs, endMs })

async function open(request: Partial<PreviewRequest>) {
  const { page } = pictures
  await page.evaluate((preview) => window.scenePictures.mountPreview(preview), {
    videoUrl: pictures.urlOf(video),
    cursorTelemetry: [],
    width: 320,
    readNumbers: true,
    state: {},
    ...request,
  } as PreviewRequest)
  await page.waitForFunction(() => window.scenePictures.log?.ready && window.scenePictures.log.frames.length > 0)
  return page
}

const log = () => pictures.page.evaluate(() => window.scenePictures.log!)
const play = () => pictures.page.evaluate(() => window.scenePictures.preview!.play())
const seek = (seconds: number) => pictures.page.evaluate((to) => window.scenePictures.preview!.seek(to), seconds)
const stopped = () => pictures.page.waitForFunction(() => window.scenePictures.log!.playing.at(-1) === false, null, { timeout: 40_000 })

describe('playing the edited video', () => {
  it.each([
    ['at its own speed', 1],
    ['twice as fast', 2],
    ['faster than the engine can', 24],
  ])('%s shows nothing of the removed footage and stops at the end', async (_, speed) => {
    const state = {
      clipRegions: [clip('clip-1', 0, 1000, 0), clip('clip-2', 1000, 1000 + 3000 / speed, 4000, speed)],
      trimRegions: [trim(1000, 4000), trim(7000, 10_000)],
    }
    await open({
      state,
      props: {
        playbackEndSourceMs: 7000,
        speedRegions: speed === 1 ? [] : [{ id: 'clip-speed-clip-2', startMs: 4000, endMs: 7000, speed }],
      } as never,
    })
    await seek(0)
    await play()
    await stopped()
    const { frames, times, playing } = await log()
    const numbers = frames.map(({ number }) => number)
    expect(numbers.filter((number) => (number >= 30 && number < 120) || number >= 210)).toEqual([])
    expect(numbers.some((number) => number < 30) && numbers.some((number) => number >= 120)).toBe(true)
    expect(times.at(-1)).toBe(7)
    expect(playing.at(-1)).toBe(false)
  })

  it('leads from a gap to its end, and from behind the end to the last picture', async () => {
    const page = await open({ state: { trimRegions: [trim(1000, 4000), trim(7000, 10_000)] }, props: { playbackEndSourceMs: 7000 } })
    const shown = async (seconds: number, expected: number) => {
      await seek(seconds)
      await page.waitForFunction((number) => window.scenePictures.log!.frames.at(-1)!.number === number, expected, { timeout: 10_000 })
    }
    await shown(2.5, 120)
    await shown(0.5, 15)
    await shown(9, 209)
  })
})
