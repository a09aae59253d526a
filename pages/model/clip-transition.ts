import { frozen } from './frozen'

export const clipTransitionKinds = frozen(['fade-black', 'fade-white', 'blur', 'zoom', 'slide'])
export type ClipTransitionKind = (typeof clipTransitionKinds)[number]

export const clipTransitionLabels: Readonly<Record<ClipTransitionKind, string>> = frozen({
  'fade-black': 'Fade black',
  'fade-white': 'Fade white',
  blur: 'Blur',
  zoom: 'Zoom',
  slide: 'Slide',
})

/** A transition into the clip `atClipId`, half of it before the clip's start. A clip has at most one. */
export interface ClipTransition {
  readonly id: string
  readonly atClipId: string
  readonly kind: ClipTransitionKind
  readonly durationMs: number
}

export const defaultTransitionDurationMs = 600
export const transitionDurationRange = frozen({ min: 200, max: 2000 })
