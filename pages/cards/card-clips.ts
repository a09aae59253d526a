// Brings drawn cards to the host: for the film that they open and close, or as a clip of their own.

import { errorText, failureText } from '../../bridge/error-text'
import type { IntroOutroCardClipRequest, LeftOutCard } from '../../bridge/export-records'
import type { SuccessResult } from '../../bridge/records'
import { cardShowsSomething, cardsInFilm, type IntroOutroConfig, type CardBand } from '../model/cards'
import { pageObjects } from '../shell/page-objects'
import { renderCardFrames, type CardFilm, type CardRun } from './card-frames'

/** Of the film that the cards belong to. */
export type FilmFormat = Pick<CardFilm, 'width' | 'height' | 'frameRate'>

/** Has a card drawn into a folder of the host. Leaves none behind when it fails or is called off. */
async function stageCard(film: CardFilm, run: CardRun): Promise<string> {
  const host = pageObjects.appApi!
  let dir: string | undefined
  try {
    for await (const frames of renderCardFrames(film, run)) {
      const answer = await host.stageIntroOutroFrames(frames, dir)
      if (!answer.success || !answer.dir) throw new Error(failureText(answer, 'Failed to stage frames'))
      dir = answer.dir
    }
    run.signal?.throwIfAborted()
    return dir!
  } catch (error) {
    if (dir) void host.discardIntroOutroFrames(dir).catch(() => {})
    throw error
  }
}

export interface StagedCards {
  /** The folders of their frames. */
  dirs: { intro?: string; outro?: string }
  /** Those that could not be drawn. */
  leftOut: LeftOutCard[]
}

/**
 * Draws the cards that are to be joined to a film. One that cannot be drawn is left out. Called off, it throws the signal's
 * reason and leaves nothing behind.
 */
export async function stageCardFrames(config: IntroOutroConfig, format: FilmFormat, run: CardRun = {}): Promise<StagedCards> {
  const { logoDataUrl } = config
  const ends = cardsInFilm(config).filter((end) => config[end].mode === 'card')
  const dirs: StagedCards['dirs'] = {}
  const leftOut: LeftOutCard[] = []
  for (const [index, end] of ends.entries()) {
    const onProgress = (done: number) => run.onProgress?.((index + done) / ends.length)
    try {
      dirs[end] = await stageCard({ side: config[end], logoDataUrl, ...format }, { signal: run.signal, onProgress })
    } catch (error) {
      if (run.signal?.aborted) {
        for (const dir of Object.values(dirs)) void pageObjects.appApi!.discardIntroOutroFrames(dir).catch(() => {})
        throw error
      }
      console.warn(`[introOutro] The ${end} could not be drawn:`, error)
      leftOut.push({ card: end, reason: errorText(error) })
    }
  }
  return { dirs, leftOut }
}

/** Saves one card as a clip of its own; with `toDownloads` the host doesn't ask where. Never throws. */
export async function downloadCardClip(
  config: IntroOutroConfig | null, end: CardBand, format: FilmFormat, { toDownloads, ...run }: CardRun & { toDownloads?: boolean } = {},
): Promise<SuccessResult<{ path?: string }>> {
  if (!config) return { success: false, error: 'No intro/outro config' }
  const { logoDataUrl, [end]: side } = config
  if (side.mode !== 'card') return { success: false, error: 'Download supports Logo card mode only' }
  if (!cardShowsSomething(side, logoDataUrl)) return { success: false, error: 'Add a logo or brand text first' }
  let framesDir = ''
  // Letting go of the frames ends whatever the host makes of them.
  const letGo = () => void pageObjects.appApi!.discardIntroOutroFrames(framesDir).catch(() => {})
  try {
    framesDir = await stageCard({ side, logoDataUrl, ...format }, run)
    run.signal?.addEventListener('abort', letGo)
    const request: IntroOutroCardClipRequest = {
      side, framesDir, width: format.width, height: format.height, fps: format.frameRate, defaultFileName: `${end}-clip.mp4`, toDownloads,
    }
    return await pageObjects.appApi!.exportIntroOutroCard(request)
  } catch (error) {
    return run.signal?.aborted ? { success: false, canceled: true } : { success: false, error: errorText(error) }
  } finally {
    run.signal?.removeEventListener('abort', letGo)
  }
}
