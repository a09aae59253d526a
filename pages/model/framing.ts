import { frozen } from './frozen'

/** Space around the video in percent. While `linked`, every side equals `top`. */
export interface Padding {
  readonly top: number
  readonly bottom: number
  readonly left: number
  readonly right: number
  readonly linked: boolean
}

/** The shown part of a picture, as fractions of it; never reaches outside. */
export interface CropRegion {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export const defaultPadding: Padding = frozen({ top: 20, bottom: 20, left: 20, right: 20, linked: true })
export const defaultCropRegion: CropRegion = frozen({ x: 0, y: 0, width: 1, height: 1 })

export const aspectRatioPresets = frozen(['native', '16:9', '9:16', '1:1', '4:3', '4:5', '16:10', '10:16'])

/** "native" follows the recording; any two positive whole numbers joined by a colon will do besides the presets. */
export type AspectRatio = 'native' | `${number}:${number}`
