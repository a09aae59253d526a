// The sound files beside a video that belong to its playback and export.

import { setTimeout as pause } from 'node:timers/promises'
import type { SuccessResult } from '../../bridge/records'
import { errorText } from '../../bridge/error-text'
import { readRecord } from '../storage/json-file'
import { toLocalPath } from '../storage/paths'
import { approveMediaOfCurrentVideo } from '../media/approved-media'
import { inputOf, runFfmpeg } from '../media/ffmpeg'
import { ARRIVING_NARRATION_SUFFIX, basePath, companionAudioTable, fileSize, trackTimingPath } from '../media/recording-files'
import { filesInWork } from './files-in-work'

/**
 * A path without an entry in `startDelayMsByPath` has no usable delay on record, which is not the
 * same as a delay of 0.
 */
type CompanionAudio = SuccessResult<{ paths: string[]; startDelayMsByPath: Record<string, number> }>

interface CompanionTrack {
  path: string
  isMicrophone: boolean
}

async function usableTracks(videoPath: string): Promise<CompanionTrack[]> {
  const tracks = companionAudioTable.flatMap((row) => [
    { path: basePath(videoPath) + row.system, isMicrophone: false },
    { path: basePath(videoPath) + row.microphone, isMicrophone: true },
  ])
  // The sizes keep the order of the tracks, so the filter can match them by position. An empty
  // file has size 0 and drops out.
  const sizes = await Promise.all(tracks.map((track) => fileSize(track.path)))
  return tracks.filter((_track, position) => sizes[position])
}

/** What was recorded apart from the video, once it is stored. */
export async function companionTracks(videoPath: string): Promise<CompanionTrack[]> {
  await whenNarrationIsStored(videoPath)
  return usableTracks(videoPath)
}

/** A side track's start after the video's, as its timing file says. */
export async function readTrackStartDelay(trackPath: string): Promise<number | null> {
  // A delay of 0 is valid and stays; 12.6 becomes 13, while a negative, infinite or missing one
  // gives null.
  const { startDelayMs: delay } = await readRecord(trackTimingPath(trackPath))
  return typeof delay === 'number' && Number.isFinite(delay) && delay >= 0 ? Math.round(delay) : null
}

/** The editor opens a take while its narration is still being converted. */
async function whenNarrationIsStored(videoPath: string): Promise<void> {
  // Has no time limit: it ends when `filesInWork` lets go of the path, be it stored or left
  // unclosed.
  while (filesInWork.has(basePath(videoPath) + ARRIVING_NARRATION_SUFFIX)) await pause(100)
}

async function hasSound(videoPath: string): Promise<boolean> {
  // Decodes a single frame of the first sound track and throws it away; the answer is read from
  // the streams that ffmpeg lists on stderr.
  const oneFrame = ['-hide_banner', ...inputOf(videoPath), '-map', '0:a:0', '-frames:a', '1', '-f', 'null', '-']
  return /Stream #.*Audio:/i.test((await runFfmpeg(oneFrame, 20_000)).stderr)
}

/**
 * Three outcomes: no side tracks give an empty list; a silent video gives all of them; a video
 * with sound gives itself and the microphones. With sound and a system track alone the list is
 * empty, as the video already plays everything.
 */
async function companionPaths(videoPath: string): Promise<string[]> {
  const tracks = await usableTracks(videoPath)
  if (tracks.length === 0) return []
  if (!(await hasSound(videoPath))) return tracks.map((track) => track.path)
  // The video's own sound is the system's; only the microphone is missing there.
  const microphones = tracks.filter((track) => track.isMicrophone).map((track) => track.path)
  return microphones.length > 0 ? [videoPath, ...microphones] : []
}

export async function getVideoAudioFallbackPaths(video: unknown): Promise<CompanionAudio> {
  const videoPath = toLocalPath(video)
  if (!videoPath) return { success: true, paths: [], startDelayMsByPath: {} }
  try {
    // Must come before the tracks are looked up, or a narration still being converted would be
    // missing from the answer.
    await whenNarrationIsStored(videoPath)
    const paths = await companionPaths(videoPath)
    const startDelayMsByPath: Record<string, number> = {}
    for (const path of paths) {
      const delayMs = await readTrackStartDelay(path)
      if (delayMs !== null) startDelayMsByPath[path] = delayMs
    }
    // Before the answer goes out, so that the paths are approved by the time the caller uses them.
    // The video is included even where only side tracks play.
    if (paths.length > 0) await approveMediaOfCurrentVideo([videoPath, ...paths])
    return { success: true, paths, startDelayMsByPath }
  } catch (error) {
    console.error('Failed to resolve companion audio fallback paths:', error)
    // Failures become a result with the error's text, so callers need not catch.
    return { success: false, paths: [], startDelayMsByPath: {}, error: errorText(error) }
  }
}
