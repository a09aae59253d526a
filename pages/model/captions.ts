import { frozen } from './frozen'
import type { Region } from './region'
import type { SourceMs } from './time'

export interface CaptionWord {
  readonly text: string
  readonly startMs: SourceMs
  readonly endMs: SourceMs
  /** A blank goes before the word. */
  readonly leadingSpace?: true
}

/** A caption in the recording's time, so that it stays with the speech whatever the clips do. */
export interface CaptionCue extends Region<SourceMs> {
  readonly text: string
  /** Timed words, never an empty list. */
  readonly words?: readonly CaptionWord[]
}

export const captionAnimationStyles = frozen(['none', 'fade', 'rise', 'pop'])
export type CaptionAnimationStyle = (typeof captionAnimationStyles)[number]

export interface AutoCaptionSettings {
  readonly enabled: boolean
  /** "auto" lets the recogniser decide. */
  readonly language: string
  readonly fontFamily: string
  readonly fontSize: number
  /** Percent of the frame's height. */
  readonly bottomOffset: number
  /** Percent of the frame's width. */
  readonly maxWidth: number
  readonly maxRows: number
  readonly animationStyle: CaptionAnimationStyle
  readonly boxRadius: number
  readonly textColor: string
  readonly inactiveTextColor: string
  readonly backgroundOpacity: number
}

export const defaultAutoCaptionSettings: AutoCaptionSettings = frozen({
  enabled: false,
  language: 'auto',
  fontFamily: '"SF Pro Text", "SF Pro Display", Helvetica, sans-serif',
  fontSize: 30,
  bottomOffset: 3,
  maxWidth: 62,
  maxRows: 1,
  animationStyle: 'fade',
  boxRadius: 17.5,
  textColor: '#FFFFFF',
  inactiveTextColor: '#A3A3A3',
  backgroundOpacity: 0.9,
})

export const captionSettingRanges = frozen({
  fontSize: { min: 16, max: 72 },
  bottomOffset: { min: 0, max: 30 },
  maxWidth: { min: 40, max: 95 },
  maxRows: { min: 1, max: 4 },
  boxRadius: { min: 0, max: 40 },
  backgroundOpacity: { min: 0, max: 1 },
})
