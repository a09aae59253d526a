import { frozen } from './frozen'
import type { Region } from './region'
import { normalizeRegions, normalizeTrackIndex } from './region'
import type { SourceMs, TimelineMs } from './time'
import { clampOrDefault, finiteOr, oneOfOrDefault, recordOrEmpty, textOr } from './values'

export const annotationTypes = frozen(['text', 'image', 'figure', 'blur'])
export type AnnotationType = (typeof annotationTypes)[number]

export interface AnnotationStyle {
  readonly color: string
  readonly backgroundColor: string
  readonly fontSize: number
  readonly fontFamily: string
  readonly fontWeight: 'normal' | 'bold'
  readonly fontStyle: 'normal' | 'italic'
  readonly textDecoration: 'none' | 'underline'
  readonly textAlign: 'left' | 'center' | 'right'
  readonly borderRadius: number
}

export type ArrowDirection = 'up' | 'down' | 'left' | 'right' | 'up-right' | 'up-left' | 'down-right' | 'down-left'

export interface FigureData {
  readonly arrowDirection: ArrowDirection
  readonly color: string
  readonly strokeWidth: number
}

/** Top left corner, in percent of the frame, or of the recording's whole picture. */
export interface AnnotationPosition {
  readonly x: number
  readonly y: number
}

/** In percent of the same, up to 200. */
export interface AnnotationSize {
  readonly width: number
  readonly height: number
}

/** A text, picture, arrow or blurred box over the video. Stored in timeline time; painters get source time. */
export interface AnnotationRegion<Time extends number = TimelineMs> extends Region<Time> {
  readonly type: AnnotationType
  /** What the current type shows: the text, the picture's data URL, or nothing. */
  readonly content: string
  /** The last text and picture, so that switching the type back brings them back. */
  readonly textContent?: string
  readonly imageContent?: string
  readonly position: AnnotationPosition
  readonly size: AnnotationSize
  readonly style: AnnotationStyle
  /** Higher lies above. */
  readonly zIndex: number
  readonly figureData?: FigureData
  /** 1 to 100, in pixels at the reference frame. */
  readonly blurIntensity: number
  readonly blurColor?: string
  /** A blurred area that lies on the recording, wherever its picture goes. Those of earlier versions lie on the frame. */
  readonly onRecording?: true
  /** The row on the timeline. */
  readonly trackIndex: number
}

export const defaultAnnotationStyle: AnnotationStyle = frozen({
  color: '#ffffff',
  backgroundColor: 'transparent',
  fontSize: 32,
  fontFamily: '"SF Pro Display", "SF Pro Text", Helvetica, sans-serif',
  fontWeight: 'bold',
  fontStyle: 'normal',
  textDecoration: 'none',
  textAlign: 'center',
  borderRadius: 8,
})

export const defaultFigureData: FigureData = frozen({ arrowDirection: 'right', color: '#2563EB', strokeWidth: 4 })
export const defaultAnnotationPosition: AnnotationPosition = frozen({ x: 50, y: 50 })
export const defaultAnnotationSize: AnnotationSize = frozen({ width: 30, height: 20 })
export const defaultBlurIntensity = 20

export const blurIntensityRange = frozen({ min: 1, max: 100 })

const percent = { min: 0, max: 100 }
const sizePercent = { min: 1, max: 200 }
/** What a zoom shows large may be a small part of the recording. */
const sizeOnRecordingPercent = { min: 0.01, max: 100 }

export const normalizeAnnotationRegions = (stored: unknown) =>
  normalizeRegions<AnnotationRegion>(stored, (annotation, _span, layer) => {
    const position = recordOrEmpty(annotation.position)
    const size = recordOrEmpty(annotation.size)
    const onRecording = (annotation.type === 'blur' && annotation.onRecording === true) || undefined
    const sizeRange = onRecording ? sizeOnRecordingPercent : sizePercent
    return {
      type: oneOfOrDefault(annotation.type, annotationTypes, 'text'),
      content: textOr(annotation.content, ''),
      textContent: textOr(annotation.textContent, undefined),
      imageContent: textOr(annotation.imageContent, undefined),
      position: {
        x: clampOrDefault(position.x, percent, defaultAnnotationPosition.x),
        y: clampOrDefault(position.y, percent, defaultAnnotationPosition.y),
      },
      size: {
        width: clampOrDefault(size.width, sizeRange, defaultAnnotationSize.width),
        height: clampOrDefault(size.height, sizeRange, defaultAnnotationSize.height),
      },
      style: { ...defaultAnnotationStyle, ...recordOrEmpty(annotation.style) },
      zIndex: finiteOr(annotation.zIndex, layer),
      figureData: annotation.figureData ? { ...defaultFigureData, ...recordOrEmpty(annotation.figureData) } : undefined,
      blurIntensity: clampOrDefault(annotation.blurIntensity, blurIntensityRange, defaultBlurIntensity),
      blurColor: textOr(annotation.blurColor, undefined),
      onRecording,
      trackIndex: normalizeTrackIndex(annotation.trackIndex),
    }
  })

export const normalizeCutBlurs = (stored: unknown) =>
  normalizeAnnotationRegions(stored).filter(({ type }) => type === 'blur') as unknown as AnnotationRegion<SourceMs>[]
