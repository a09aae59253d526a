// The cards of a project, joined to its film while that is saved. They never keep a film from being saved: what could not be
// added is named instead.

import type { FinalizeExportRequest, LeftOutCard } from '../../bridge/export-records'
import { cardsInFilm, normalizeIntroOutro, type CardBand } from '../../pages/model/cards'
import { approveMediaFile } from '../media/approved-media'
import { whyNotWritten } from '../storage/plain-failure'
import { withTempFolder } from '../storage/temp-folders'
import { renderCardClip, type CardClip } from './card-clip'
import { findStagedFrames } from './card-frames'
import { joinClips, readFreeSetIds } from './card-join'
import { probeClipParams } from './clip-params'
import { moveIntoPlace, writeIntoPlace } from './into-place'

type Joined = Pick<FinalizeExportRequest, 'tempPath' | 'introOutro' | 'introOutroFrameDirs'>

/** Puts the film in its place with its cards, or without them, and answers what it lacks of these. */
export async function deliverWithCards(request: Joined, target: string, signal: AbortSignal): Promise<LeftOutCard[]> {
  const { tempPath, introOutroFrameDirs } = request
  const config = normalizeIntroOutro(request.introOutro)
  const cards = /\.mp4$/i.test(tempPath) ? cardsInFilm(config) : []
  for (const folder of Object.values(introOutroFrameDirs ?? {})) findStagedFrames(folder)?.keepWithoutPage()

  const leftOut = new Map<CardBand, LeftOutCard>()
  const leaveOut = (card: CardBand, error: unknown) => {
    signal.throwIfAborted()
    console.error(`[introOutro] ${card} failed:`, error)
    leftOut.set(card, { card, reason: whyNotWritten(error) })
  }
  const join = async (workDir: string) => {
    // Asked now: another project may be open by the time that the outro's turn has come.
    const videoPaths = await Promise.all(cards.map((card) => approveMediaFile(config[card].videoPath)))
    const params = await probeClipParams(tempPath)
    const setIds = await readFreeSetIds(tempPath)
    const clips: Partial<Record<CardBand, CardClip>> = {}
    for (const [index, card] of cards.entries()) {
      const job = { side: config[card], videoPath: videoPaths[index], label: card, framesDir: introOutroFrameDirs?.[card], params, setId: setIds[index], workDir, signal }
      clips[card] = await renderCardClip(job).catch((error) => void leaveOut(card, error))
    }
    if (!clips.intro && !clips.outro) return false
    await writeIntoPlace(target, (arriving) => joinClips({ ...clips, filmPath: tempPath, params, workDir, signal }, arriving), signal)
    for (const card of cards) {
      if (clips[card]?.hasLostSound) leftOut.set(card, { card, isOnlySound: true, reason: 'There is nothing to hear in its file. Choose another one.' })
    }
    return true
  }
  const isJoined = cards.length > 0 && (await withTempFolder('introoutro', join).catch((error) => {
    for (const card of cards) if (!leftOut.has(card)) leaveOut(card, error)
    signal.throwIfAborted()
    return false
  }))
  if (!isJoined) await moveIntoPlace(tempPath, target, signal)
  return [...leftOut.values()]
}
