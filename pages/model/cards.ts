import { frozen } from './frozen'
import { clampOrDefault, isRecord, oneOfOrDefault, recordOrEmpty, textOr } from './values'

export const cardAnimationPresetIds = frozen([
  'fade', 'zoom-in', 'scale-pop', 'slide', 'slide-up', 'rise', 'bounce', 'zoom-out', 'spin-in', 'reveal', 'glitch', 'drop',
])
export type CardAnimationPresetId = (typeof cardAnimationPresetIds)[number]

export const cardPositions = frozen(['center', 'top', 'bottom', 'left', 'right'])
export type CardPosition = (typeof cardPositions)[number]

export const cardLayouts = frozen(['logo-only', 'logo-top', 'logo-left', 'text-only'])
export type CardLayout = (typeof cardLayouts)[number]

export const cardLogoContainers = frozen(['none', 'rounded', 'panel'])
export type CardLogoContainer = (typeof cardLogoContainers)[number]

/** The sounds that come with the application. */
export const cardMusicTracks = frozen([
  { id: 'uplift', label: 'Uplift' },
  { id: 'cinematic', label: 'Cinematic' },
  { id: 'pop', label: 'Pop' },
  { id: 'calm', label: 'Calm' },
  { id: 'whoosh', label: 'Whoosh' },
])

const cardMaxDurationMs = 8000

/** Music that is longer than its card would break off at its end. */
export const cardMusicFadeMs = 250

export interface CardBackground {
  readonly type: 'gradient' | 'solid'
  readonly color1: string
  readonly color2: string
  /** Degrees. */
  readonly angle: number
  readonly glow: number
  readonly vignette: number
}

export interface CardText {
  readonly brandName: string
  readonly tagline: string
  readonly color: string
}

export interface CardAudio {
  readonly mode: 'none' | 'builtin' | 'upload'
  readonly trackId: string
  readonly dataUrl: string
  readonly volume: number
}

/** A chosen sound takes the place of the one that a film of the user's has itself. */
export const keepsClipSound = ({ mode, dataUrl }: CardAudio) => mode === 'none' || (mode === 'upload' && !dataUrl)

/** A designed animation in place of a preset. What its tracks hold is the card renderer's business. */
export interface CustomCardAnimation {
  readonly tracks: readonly unknown[]
  readonly [key: string]: unknown
}

/** Before the recording, or after it. */
export type CardBand = 'intro' | 'outro'

/** The card before or after the video. */
export interface IntroOutroSide {
  readonly enabled: boolean
  readonly mode: 'card' | 'video'
  readonly preset: CardAnimationPresetId
  readonly position: CardPosition
  readonly durationMs: number
  /** Logo height as a fraction of the frame's height. */
  readonly size: number
  readonly layout: CardLayout
  readonly background: CardBackground
  readonly logoContainer: CardLogoContainer
  /** Fraction of the logo's height. */
  readonly logoPadding: number
  readonly text: CardText
  readonly customAnimation: CustomCardAnimation | null
  readonly videoPath: string
  readonly audio: CardAudio
}

export interface IntroOutroConfig {
  /** Shared by both cards; empty for none. */
  readonly logoDataUrl: string
  readonly intro: IntroOutroSide
  readonly outro: IntroOutroSide
}

const defaultCardBackground: CardBackground = frozen({
  type: 'gradient',
  color1: '#0a0f1f',
  color2: '#3730a3',
  angle: 135,
  glow: 0.16,
  vignette: 0.22,
})

const defaultCardText: CardText = frozen({ brandName: '', tagline: '', color: '#ffffff' })
const defaultCardAudio: CardAudio = frozen({ mode: 'none', trackId: 'uplift', dataUrl: '', volume: 0.7 })

export const defaultIntroOutroSide: IntroOutroSide = frozen({
  enabled: false,
  mode: 'card',
  preset: 'zoom-in',
  position: 'center',
  durationMs: 2000,
  size: 0.25,
  layout: 'logo-top',
  background: defaultCardBackground,
  logoContainer: 'panel',
  logoPadding: 0.1,
  text: defaultCardText,
  customAnimation: null,
  videoPath: '',
  audio: defaultCardAudio,
})

export const defaultIntroOutroConfig: IntroOutroConfig = frozen({
  logoDataUrl: '',
  intro: defaultIntroOutroSide,
  outro: defaultIntroOutroSide,
})

export const cardSettingRanges = frozen({
  durationMs: { min: 500, max: cardMaxDurationMs },
  size: { min: 0.1, max: 0.8 },
  logoPadding: { min: 0.05, max: 0.5 },
  angle: { min: 0, max: 360 },
  glow: { min: 0, max: 1 },
  vignette: { min: 0, max: 1 },
  volume: { min: 0, max: 1 },
})

/** How long the card is, for whoever plays, draws or encodes it. */
export const clampCardDuration = ({ durationMs }: Pick<IntroOutroSide, 'durationMs'>) =>
  clampOrDefault(durationMs, cardSettingRanges.durationMs, defaultIntroOutroSide.durationMs)

/** The part of a frame that rounding may add to a whole number of them is none. */
export const cardFrameCount = (side: Pick<IntroOutroSide, 'durationMs'>, frameRate: number) =>
  Math.max(1, Math.ceil((clampCardDuration(side) * frameRate) / 1000 - 1e-6))

export function normalizeCardColor(value: unknown, fallback: string): string {
  const [, digits] = /^#?([0-9a-f]{6})$/i.exec(textOr(value, '').trim()) ?? []
  return digits ? `#${digits.toLowerCase()}` : fallback
}

const cardLineLength = 120

/** One line of card text: single blanks, none at the ends, and not too long. */
const normalizeCardLine = (value: unknown) =>
  Array.from(textOr(value, '').replace(/\s+/g, ' ').trim()).slice(0, cardLineLength).join('').trim()

/** `legacyColor` is the single colour of earlier versions, read where no background is stored. */
export function normalizeCardBackground(value: unknown, legacyColor?: unknown): CardBackground {
  const stored = recordOrEmpty(value)
  const fallback = defaultCardBackground
  const firstColor = value === undefined ? normalizeCardColor(legacyColor, fallback.color1) : fallback.color1
  return {
    type: oneOfOrDefault(stored.type, ['solid', 'gradient'] as const, fallback.type),
    color1: normalizeCardColor(stored.color1, firstColor),
    color2: normalizeCardColor(stored.color2, fallback.color2),
    angle: clampOrDefault(stored.angle, cardSettingRanges.angle, fallback.angle),
    glow: clampOrDefault(stored.glow, cardSettingRanges.glow, fallback.glow),
    vignette: clampOrDefault(stored.vignette, cardSettingRanges.vignette, fallback.vignette),
  }
}

export function normalizeCardText(value: unknown): CardText {
  const stored = recordOrEmpty(value)
  return {
    brandName: normalizeCardLine(stored.brandName),
    tagline: normalizeCardLine(stored.tagline),
    color: normalizeCardColor(stored.color, defaultCardText.color),
  }
}

function normalizeCardAudio(value: unknown): CardAudio {
  const stored = recordOrEmpty(value)
  const dataUrl = textOr(stored.dataUrl, '')
  return {
    mode: oneOfOrDefault(stored.mode, ['none', 'builtin', 'upload'] as const, defaultCardAudio.mode),
    trackId: textOr(stored.trackId, defaultCardAudio.trackId),
    dataUrl: /^data:audio\//i.test(dataUrl) ? dataUrl : '',
    volume: clampOrDefault(stored.volume, cardSettingRanges.volume, defaultCardAudio.volume),
  }
}

const isCustomAnimation = (value: unknown): value is CustomCardAnimation => isRecord(value) && Array.isArray(value.tracks)

export function normalizeIntroOutroSide(value: unknown): IntroOutroSide {
  const stored = recordOrEmpty(value)
  const fallback = defaultIntroOutroSide
  return {
    enabled: stored.enabled === true,
    mode: oneOfOrDefault(stored.mode, ['card', 'video'] as const, fallback.mode),
    preset: oneOfOrDefault(stored.preset, cardAnimationPresetIds, fallback.preset),
    position: oneOfOrDefault(stored.position, cardPositions, fallback.position),
    durationMs: clampOrDefault(stored.durationMs, cardSettingRanges.durationMs, fallback.durationMs),
    size: clampOrDefault(stored.size, cardSettingRanges.size, fallback.size),
    layout: oneOfOrDefault(stored.layout, cardLayouts, fallback.layout),
    background: normalizeCardBackground(stored.background, stored.backgroundColor),
    logoContainer: oneOfOrDefault(stored.logoContainer, cardLogoContainers, fallback.logoContainer),
    logoPadding: clampOrDefault(stored.logoPadding, cardSettingRanges.logoPadding, fallback.logoPadding),
    text: normalizeCardText(stored.text),
    customAnimation: isCustomAnimation(stored.customAnimation) ? stored.customAnimation : null,
    videoPath: textOr(stored.videoPath, ''),
    audio: normalizeCardAudio(stored.audio),
  }
}

export function normalizeIntroOutro(value: unknown): IntroOutroConfig {
  const stored = recordOrEmpty(value)
  const logo = textOr(stored.logoDataUrl, '')
  return {
    logoDataUrl: /^data:image\/(png|jpe?g|webp);base64,/i.test(logo) ? logo : '',
    intro: normalizeIntroOutroSide(stored.intro),
    outro: normalizeIntroOutroSide(stored.outro),
  }
}

/** Blanks are nothing to show. */
export const cardShowsSomething = (side: Pick<IntroOutroSide, 'text'>, logoDataUrl: string) =>
  Boolean(logoDataUrl || normalizeCardLine(side.text.brandName) || normalizeCardLine(side.text.tagline))

/** Whether the card is on and has anything to show. */
export const cardHasContent = (side: IntroOutroSide, logoDataUrl: string) =>
  side.enabled && (side.mode === 'video' ? side.videoPath !== '' : cardShowsSomething(side, logoDataUrl))

/** The cards that a film has, in their order: for whoever shows, draws or joins them. */
export const cardsInFilm = (config: IntroOutroConfig | null | undefined): CardBand[] =>
  config ? (['intro', 'outro'] as const).filter((band) => cardHasContent(config[band], config.logoDataUrl)) : []
