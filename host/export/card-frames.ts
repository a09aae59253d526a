// The pictures of a card, which a page draws and sends in batches: a folder for each card, read as an image sequence.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { asBytes, isBytes, type Bytes, type SuccessResult } from '../../bridge/records'
import type { DesktopWindow } from '../../desktop/desktop'
import { whenPageIsGone } from '../windows/page-gone'
import { plainFailure } from '../storage/plain-failure'
import { makeTempFolder, removeFolder } from '../storage/temp-folders'

interface StagedFrames {
  count: number
  writing: Promise<unknown>
  /** Aborted when the frames go: whatever reads them ends. */
  gone: AbortController
  /** Until then they go with their page. */
  keepWithoutPage: () => void
}

/** FFmpeg's pattern of the files. */
export const framePattern = 'f%05d.png'
const frameName = (index: number) => `f${String(index).padStart(5, '0')}.png`

/** Only folders that were made here are read or deleted, whatever a page names. */
const folders = new Map<string, StagedFrames>()

export const findStagedFrames = (folder: string | undefined) => folders.get(folder ?? '')

const isFrame = (value: unknown): value is Bytes | string => typeof value === 'string' || isBytes(value)

function pngOf(frame: Bytes | string): Uint8Array {
  if (typeof frame === 'string') return Buffer.from(frame.replace(/^data:image\/png;base64,/, ''), 'base64')
  return asBytes(frame)
}

async function openFolder(page: DesktopWindow): Promise<string> {
  const folder = await makeTempFolder('ioframes')
  const keepWithoutPage = whenPageIsGone(page, () => void discardIntroOutroFrames(folder))
  folders.set(folder, { count: 0, writing: Promise.resolve(), gone: new AbortController(), keepWithoutPage })
  return folder
}

/** Adds frames, as PNG bytes or data URLs, to the folder of an earlier answer, or to a new one. */
export async function stageIntroOutroFrames(page: DesktopWindow, frames: unknown, earlier?: string): Promise<SuccessResult<{ dir?: string }>> {
  if (!Array.isArray(frames) || !frames.every(isFrame)) return { success: false, error: 'Invalid frames payload' }
  let dir = earlier
  try {
    dir ??= await openFolder(page)
    const staged = folders.get(dir)
    if (!staged) return { success: false, error: 'The frames before these are gone' }
    const names = frames.map(() => frameName(staged.count++))
    const writes = Promise.all(frames.map((frame, index) => writeFile(join(dir!, names[index]), pngOf(frame))))
    staged.writing = Promise.allSettled([staged.writing, writes])
    await writes
    return { success: true, dir }
  } catch (error) {
    if (dir) await discardIntroOutroFrames(dir)
    return { success: false, error: plainFailure(String(error)) }
  }
}

/** Deletes a card's frames and ends what still reads them. */
export async function discardIntroOutroFrames(folder: string): Promise<void> {
  const staged = folders.get(folder)
  if (!staged) return
  folders.delete(folder)
  staged.keepWithoutPage()
  staged.gone.abort()
  await staged.writing
  await removeFolder(folder)
}

export async function discardAllIntroOutroFrames(): Promise<void> {
  await Promise.all([...folders.keys()].map(discardIntroOutroFrames))
}
