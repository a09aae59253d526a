/*
 * Turns any stored value into a full EditorState by reading each known key through its own
 * normalizer, so a bad field costs only itself. Plain numbers come first, driven by the
 * numberSettings table, and the fields after them replace or depend on those results.
 * inPresentWords is a separate step for callers that merge stored states with preferences: it
 * spreads the stored keys last, so a present name beats the value derived from an old one.
 */
import { normalizeAnnotationRegions, normalizeCutBlurs } from './annotation'
import type { SourceAudioTrackMap } from './audio'
import { normalizeAudioRegions, normalizeBackgroundMusic } from './audio'
import { normalizeWebcamSettings } from './bubble'
import { normalizeAutoCaptionSettings, normalizeCaptionCues } from './captions'
import { normalizeIntroOutro } from './cards'
import { normalizeClipRegions } from './clip'
import { normalizeClipTransitions } from './clip-transition'
import { normalizeClickEffect, normalizeCursorStyle, normalizeHexColor } from './cursor'
import type { EditorState, NumberSettings } from './editor-state'
import {
  DEFAULT_WALLPAPER,
  defaultConnectedZoomEasing,
  defaultZoomInEasing,
  defaultZoomInOverlapMs,
  defaultZoomOutEasing,
  motionBlurSampleCounts,
  numberSettings,
} from './editor-state'
import { normalizeExportSettings } from './export-settings'
import { normalizeAspectRatio, normalizeCropRegion, normalizePadding } from './framing'
import { motionPresets, normalizeZoomEasing, normalizeZoomMotionBlurTuning } from './motion'
import { normalizeSpeedRegions, normalizeTrimRegions } from './region'
import type { UnknownRecord } from './values'
import { booleanOr, clampOrDefault, finiteOr, isRecord, numberIn, recordOrEmpty, textOr } from './values'
import { normalizeZoomRegions } from './zoom'

/** The temporal blur works with odd numbers of samples. */
function normalizeSampleCount(value: unknown) {
  // Clamping comes before rounding and the step to an odd number: 12 becomes 13, and 100 is first
  // held to 61, which is odd already.
  const count = Math.round(numberIn(value, motionBlurSampleCounts))
  // Adding 1 stays in range only as long as the upper limit is odd, as 61 is. An even limit would
  // let the result pass it by one.
  return count % 2 === 0 ? count + 1 : count
}

/**
 * Looks at the outer value only. Anything that is not a record gives an empty map, and the entries
 * of a record are passed on as stored, with their type given by the cast.
 */
const mapOrEmpty = <Map extends object>(value: unknown) => (isRecord(value) ? value : {}) as Map

/**
 * Adds to a stored state what earlier versions said in other words. To be done before anything else fills its gaps, as the
 * user's preferences do.
 */
export const inPresentWords = (stored: UnknownRecord): UnknownRecord => ({
  ...(stored.showBlur !== undefined && { backgroundBlur: stored.showBlur ? 2 : 0 }),
  ...(stored.zoomMotionBlur !== undefined && { zoomTemporalMotionBlur: stored.zoomMotionBlur }),
  ...stored,
})

/**
 * Makes a complete editing state of anything that was stored, also by earlier versions: what is missing takes its
 * default, what is out of range the nearest value in it, and keys that a state does not have are dropped.
 */
export function normalizeEditorState(input: unknown): EditorState {
  // A value that is no record is read as an empty one, so null or a list ends in the defaults
  // instead of an error.
  const stored = recordOrEmpty(input)
  // Open settings accept any finite number, the others are brought into their range. The cast is
  // needed because Object.fromEntries forgets which keys it was given.
  const numbers = Object.fromEntries(Object.entries(numberSettings).map(([key, setting]) =>
    [key, 'isOpen' in setting ? finiteOr(stored[key], setting.fallback) : numberIn(stored[key], setting)],
  )) as unknown as NumberSettings
  // Worked out before the state is built because the transitions are checked against the clips
  // that remain: one that names an unknown clip is dropped.
  const clipRegions = normalizeClipRegions(stored.clipRegions)

  // The numbers must be spread first, since backgroundBlur is among them and its later line adds
  // the fallback to the old switch. The temporal blur falls back to the motion blur after
  // clamping, so a stored 5 gives 2 for both. The overlap is limited by the normalized zoom
  // duration: 1000 beside 300 becomes 300. The zoom smoothness comes from the preset whatever was
  // stored. The export settings lie at the top level of a state, so their normalizer gets the
  // whole record.
  return {
    ...numbers,
    // Earlier versions had a switch for the background's blur.
    backgroundBlur: clampOrDefault(stored.backgroundBlur, numberSettings.backgroundBlur, stored.showBlur ? 2 : 0),

    wallpaper: textOr(stored.wallpaper, DEFAULT_WALLPAPER),
    padding: normalizePadding(stored.padding),
    frame: textOr(stored.frame, null),
    cropRegion: normalizeCropRegion(stored.cropRegion),
    aspectRatio: normalizeAspectRatio(stored.aspectRatio),

    zoomMotionBlurTuning: normalizeZoomMotionBlurTuning(stored.zoomMotionBlurTuning),
    zoomTemporalMotionBlur: clampOrDefault(stored.zoomTemporalMotionBlur, numberSettings.zoomMotionBlur, numbers.zoomMotionBlur),
    zoomMotionBlurSampleCount: normalizeSampleCount(stored.zoomMotionBlurSampleCount),
    connectZooms: booleanOr(stored.connectZooms, true),
    zoomInOverlapMs: clampOrDefault(stored.zoomInOverlapMs, { min: 0, max: numbers.zoomInDurationMs }, defaultZoomInOverlapMs),
    zoomInEasing: normalizeZoomEasing(stored.zoomInEasing, defaultZoomInEasing),
    zoomOutEasing: normalizeZoomEasing(stored.zoomOutEasing, defaultZoomOutEasing),
    connectedZoomEasing: normalizeZoomEasing(stored.connectedZoomEasing, defaultConnectedZoomEasing),
    zoomSmoothness: motionPresets.focused.zoomSmoothness,
    zoomClassicMode: stored.zoomClassicMode === true,

    showCursor: booleanOr(stored.showCursor, true),
    loopCursor: booleanOr(stored.loopCursor, false),
    cursorStyle: normalizeCursorStyle(stored.cursorStyle),
    cursorClickEffect: normalizeClickEffect(stored.cursorClickEffect),
    cursorClickEffectColor: normalizeHexColor(stored.cursorClickEffectColor),

    webcam: normalizeWebcamSettings(stored.webcam),

    zoomRegions: normalizeZoomRegions(stored.zoomRegions),
    trimRegions: normalizeTrimRegions(stored.trimRegions),
    clipRegions,
    clipTransitions: normalizeClipTransitions(stored.clipTransitions, clipRegions),
    speedRegions: normalizeSpeedRegions(stored.speedRegions),
    annotationRegions: normalizeAnnotationRegions(stored.annotationRegions),
    cutBlurs: normalizeCutBlurs(stored.cutBlurs),
    audioRegions: normalizeAudioRegions(stored.audioRegions),
    autoCaptions: normalizeCaptionCues(stored.autoCaptions),

    autoCaptionSettings: normalizeAutoCaptionSettings(stored.autoCaptionSettings),
    sourceAudioTrackSettingsByClip: mapOrEmpty<Record<string, SourceAudioTrackMap>>(stored.sourceAudioTrackSettingsByClip),
    defaultSourceAudioTrackSettings: mapOrEmpty<SourceAudioTrackMap>(stored.defaultSourceAudioTrackSettings),
    backgroundMusic: normalizeBackgroundMusic(stored.backgroundMusic),
    introOutro: normalizeIntroOutro(stored.introOutro),

    ...normalizeExportSettings(stored),
  }
}
