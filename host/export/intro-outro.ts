// The cards of a project, joined to its film while that is saved. They never keep a film from being saved: what could not be
// added is named instead.

import { join } from 'node:path'
import type { FinalizeExportRequest, LeftOutCard } from '../../bridge/export-records'
import { errorText } from '../../bridge/error-text'
import { cardHasContent, introOutroHasContent, normalizeIntroOutro } from '../../pages/model/cards'
import { plainFailure } from '../plain-failure'
import { makeTempFolder, removeFolder } from '../temp-folders'
import { renderCardClip, type CardClip } from './card-clip'
import { findStagedFrames } from './card-frames'
import { joinClips, readFreeSetIds } from './card-join'
import { probeClipParams } from './clip-params'

type Joined = Pick<FinalizeExportRequest, 'tempPath' | 'introOutro' | 'introOutroFrameDirs'>

const cards = ['intro', 'outro'] as const

/** Hands over the film with its cards, or without them, and answers which of them it lacks. */
export async function addIntroOutroToExport(request: Joined, signal: AbortSignal, deliver: (film: string) => Promise<void>): Promise<LeftOutCard[]> {
  const { tempPath, introOutroFrameDirs } = request
  const config = request.introOutro ? normalizeIntroOutro(request.introOutro) : null
  const hasCards = config !== null && introOutroHasContent(config)
  if (!hasCards || !/\.mp4$/i.test(tempPath)) {
    if (hasCards) console.log(`[introOutro] non-mp4 output, skipping cards: ${tempPath}`)
    await deliver(tempPath)
    return []
  }
  for (const folder of Object.values(introOutroFrameDirs ?? {})) findStagedFrames(folder)?.keepWithoutPage()

  const leftOut: LeftOutCard[] = []
  const wanted = cards.filter((card) => cardHasContent(config[card], config.logoDataUrl))
  const workDir = await makeTempFolder('introoutro')
  try {
    const joined = join(workDir, 'joined.mp4')
    const clips: Partial<Record<LeftOutCard['card'], CardClip>> = {}
    try {
      const params = await probeClipParams(tempPath)
      const setIds = await readFreeSetIds(tempPath)
      for (const [index, card] of wanted.entries()) {
        const job = { side: config[card], label: card, framesDir: introOutroFrameDirs?.[card], params, setId: setIds[index], workDir, signal }
        try {
          clips[card] = await renderCardClip(job)
        } catch (error) {
          signal.throwIfAborted()
          console.error(`[introOutro] ${card} failed:`, error)
          leftOut.push({ card, reason: plainFailure(errorText(error)) })
        }
      }
      if (clips.intro || clips.outro) await joinClips({ ...clips, filmPath: tempPath, params, workDir, signal }, joined)
    } catch (error) {
      signal.throwIfAborted()
      console.error('[introOutro] failed, exporting original:', error)
      const reason = plainFailure(errorText(error))
      leftOut.splice(0, Infinity, ...wanted.map((card) => leftOut.find((each) => each.card === card) ?? { card, reason }))
    }
    await deliver(leftOut.length < wanted.length ? joined : tempPath)
    return leftOut
  } finally {
    await removeFolder(workDir)
  }
}
