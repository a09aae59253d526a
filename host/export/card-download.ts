// One card, saved as a video of its own.

import type { IntroOutroCardClipRequest } from '../../bridge/export-records'
import { errorText } from '../../bridge/error-text'
import type { SuccessResult } from '../../bridge/records'
import type { DesktopWindow } from '../../desktop/desktop'
import { normalizeIntroOutroSide } from '../../pages/model/cards'
import { approveMediaFile, approveNamedFile } from '../media/approved-media'
import { whyNotWritten } from '../storage/plain-failure'
import { withTempFolder } from '../storage/temp-folders'
import { renderCardClip } from './card-clip'
import { discardIntroOutroFrames, findStagedFrames } from './card-frames'
import { joinClips } from './card-join'
import type { ClipEncodeParams } from './clip-params'
import { deliverToDownloads } from './downloads'
import { onItsWay, writeIntoPlace } from './into-place'
import { chooseSavePath, mp4Filter } from './save-dialog'

/**
 * A card saved alone has no film whose colours it could follow, so matrix, primaries and transfer
 * all take this one value.
 */
const hd = 'bt709'

async function exportStandaloneCard(request: IntroOutroCardClipRequest, outPath: string, signal: AbortSignal): Promise<void> {
  const side = normalizeIntroOutroSide(request.side)
  // With no film to match, the format is fixed here: a request with fps 0 gets 30, and a side that
  // is a video counts as having sound whatever its audio says.
  const params: ClipEncodeParams = {
    width: Math.round(request.width),
    height: Math.round(request.height),
    fps: request.fps > 0 ? request.fps : 30,
    profile: 'high',
    level: '',
    pixFmt: 'yuv420p',
    colors: { matrix: hd, primaries: hd, transfer: hd, range: 'tv' },
    hasAudio: side.mode === 'video' || side.audio.mode !== 'none',
    isAacLc: true,
    audioSampleRate: 48_000,
    audioChannels: 2,
  }
  // Checked after the rounding, so a width of 0.4 fails as 0. Written as a negated comparison, it
  // catches NaN too.
  if (!(params.width > 0 && params.height > 0)) throw new Error('A clip needs a width and a height')
  await withTempFolder('cardexport', async (workDir) => {
    const card = await renderCardClip({ side, videoPath: await approveMediaFile(side.videoPath), label: 'card', framesDir: request.framesDir, params, setId: 0, workDir, signal })
    // Joining without a film is what gives the card its sound. For 2 s at 48 kHz, placeCardSounds
    // counts 95 packets, the first of them 0.0267 s before the picture.
    await writeIntoPlace(outPath, (arriving) => joinClips({ intro: card, params, workDir, signal }, arriving), signal)
  })
}

/** Letting go of the card's frames ends it, whatever it is doing. */
export async function exportIntroOutroCard(page: DesktopWindow | null, request: IntroOutroCardClipRequest): Promise<SuccessResult<{ path?: string }>> {
  if (!request?.side || typeof request.side !== 'object') return { success: false, error: 'Invalid export-intro-outro-card payload' }
  const { framesDir, defaultFileName, toDownloads } = request
  // A name of nothing but spaces counts as none; any other is passed on untrimmed.
  const fileName = defaultFileName?.trim() ? defaultFileName : 'intro-card.mp4'
  const frames = findStagedFrames(framesDir)
  // Without staged frames, as for a video clip, nothing ever aborts this signal.
  const signal = frames?.gone.signal ?? new AbortController().signal
  const deliver = async (path: string) => {
    // Up to here a page that closes takes its frames along and so aborts the export. From here on
    // the work goes on without it.
    frames?.keepWithoutPage()
    await exportStandaloneCard(request, path, signal)
    await approveNamedFile(path, 'user')
    return { success: true as const, path }
  }
  try {
    if (toDownloads) return await onItsWay(deliverToDownloads(fileName, deliver))
    const target = await chooseSavePath(page, { title: 'Save Intro / Outro Clip', fileName, filter: mp4Filter, signal })
    // The frames may have been discarded while the dialog was open. Throwing leads to the catch
    // below, which answers that as a cancel even if a path was chosen.
    signal.throwIfAborted()
    return target ? await onItsWay(deliver(target), target) : { success: false, canceled: true }
  } catch (error) {
    // After an abort, whatever error comes out is a consequence of it, so it is neither logged nor
    // shown.
    if (signal.aborted) return { success: false, canceled: true }
    console.error('[introOutro] standalone card export failed:', error)
    return { success: false, error: `Failed to render the clip. ${whyNotWritten(errorText(error))}` }
  } finally {
    // Runs after success, failure and cancel alike, so another attempt has to stage its frames
    // again.
    if (framesDir) await discardIntroOutroFrames(framesDir)
  }
}
