import { extensionHost } from '../../extensions/extension-host'
import { isVideoPath } from '../../render/assets/asset-sources'
import { isWholeCrop } from '../../render/scene/crop'
import type { Size } from '../../render/scene/layout'
import type { SceneProject } from '../../render/scene/scene'
import { toLocalMediaPath } from '../../media/media-address'
import { pageObjects } from '../../shell/page-objects'
import type { PacedSpan } from '../output-grid'
import { buildTimelineMap, needsTimelineMap } from './timeline-map'

/** What decides whether the host can make a film alone. */
export interface LayoutToCheck extends Size {
  project: SceneProject
  videoUrl: string
  pieces: readonly PacedSpan[]
  /** How long the sound goes on after the picture. */
  tailSec: number
  /** Of the recording. */
  firstStampSec: number
  /** Whether the host may use the compositors of Windows; without them it draws neither cuts nor zooms. */
  experimentalNativeExport: boolean
}

type Rule = readonly [reason: string, applies: (layout: LayoutToCheck) => boolean]

const isRetimed = ({ pieces }: LayoutToCheck) => pieces.some(({ speed }) => speed !== 1)
const lacksMap = ({ pieces }: LayoutToCheck) => needsTimelineMap(pieces) && buildTimelineMap(pieces) === null

/** The compositors know the video over its background, the cursor, the camera and a plain webcam bubble. All else stays with the page. */
const rules: readonly Rule[] = [
  ['native-static-api-unavailable', () => !pageObjects.appApi],
  ['odd-output-dimensions', ({ width, height }) => width % 2 !== 0 || height % 2 !== 0],
  ['missing-source-path', ({ videoUrl }) => toLocalMediaPath(videoUrl) === null],
  ['audio-runs-past-video', ({ tailSec }) => tailSec > 0],
  // A compositor counts from the first picture on, and the sound by its time stamps.
  ['recording-begins-late', ({ firstStampSec }) => firstStampSec > 0.05],
  ['unsupported-background-video', ({ project }) => isVideoPath(project.wallpaper.trim())],
  ['unsupported-cursor-click-effect', ({ project }) => showsCursor(project) && project.cursorClickEffect !== 'none'],
  ['native-timeline-requires-windows-gpu', ({ pieces, experimentalNativeExport }) => needsTimelineMap(pieces) && !experimentalNativeExport],
  ['unsupported-native-speed-timeline', (layout) => lacksMap(layout) && isRetimed(layout)],
  ['unsupported-native-trim-timeline', (layout) => lacksMap(layout) && !isRetimed(layout)],
  ['native-zoom-requires-windows-gpu', ({ project, experimentalNativeExport }) => project.zoomRegions.length > 0 && !experimentalNativeExport],
  ['unsupported-annotation-overlay', ({ project }) => project.annotationRegions.length > 0],
  ['unsupported-caption-overlay', ({ project }) => project.autoCaptionSettings.enabled && project.autoCaptions.length > 0],
  ['unsupported-webcam-source', ({ project: { webcam } }) => Boolean(webcam?.enabled) && !toLocalMediaPath(webcam?.sourcePath ?? '')],
  ['unsupported-webcam-crop', ({ project: { webcam } }) => Boolean(webcam?.enabled) && !isWholeCrop(webcam!.cropRegion)],
  // It shrinks while the camera is close.
  ['unsupported-webcam-zoom', ({ project: { webcam, zoomRegions } }) => Boolean(webcam?.enabled && webcam.reactToZoom) && zoomRegions.length > 0],
  ['unsupported-avatar-overlay', ({ project }) => Boolean(project.avatar?.enabled)],
  ['unsupported-frame-overlay', ({ project }) => Boolean(project.frame)],
  ['unsupported-clip-looks', ({ project }) => !project.clipLooks.isEmpty],
  ['unsupported-extension-drawing', extensionHost.draws],
]

export const showsCursor = ({ showCursor, cursorTelemetry }: SceneProject): boolean => showCursor && cursorTelemetry.length > 0

/** Motion blur, the cursor's sway and its shadow: no compositor draws them, and no film is kept from being made without them. */
export const hasSoftness = (project: SceneProject): boolean => showsCursor(project) || (project.zoomRegions.length > 0 && project.zoomMotionBlur > 0)

/** Everything that keeps the host from making this film alone; none of it may be missing from a finished one. */
export const getNativeStaticLayoutSkipReasons = (layout: LayoutToCheck): string[] =>
  rules.filter(([, applies]) => applies(layout)).map(([reason]) => reason)
