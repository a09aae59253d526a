// What each language but English holds, checked where its table stands: English's keys, less those that it leaves in English.

import type { en } from './en'

type English = typeof en
type Settings = English['settings']
type EffectKey = keyof Settings['effects']

type ZoomBlurTuning = 'temporalZoomMotionBlur' | 'temporalZoomMotionBlurDescription' | 'zoomMotionBlurSamples' | 'zoomMotionBlurShutter' | 'auto'
type MotionPresets =
  | 'motionPresetsTitle' | 'motionPresetsZoomHint' | 'animationPresets' | 'cursorMotionPresets' | 'motionPresets'
  | 'cursorSpringStiffness' | 'cursorSpringDamping' | 'cursorSpringMass'
type ClickEffects = 'cursorClickEffects'

/** English has neither, and no view uses them; they are kept. */
type CaptionEditing = Record<'editCurrent' | 'editSaved', string>

type TablesWithout<InEnglish extends EffectKey, Captions = Settings['captions']> = Omit<English, 'settings'> & {
  settings: Omit<Settings, 'effects' | 'captions'> & { effects: Omit<Settings['effects'], InEnglish>; captions: Captions }
}

export interface Translations {
  es: ShorterTables
  fr: ShorterTables
  it: TablesWithout<ClickEffects>
  nl: ShorterTables
  ko: ShorterTables
  'pt-BR': ShorterTables
  'zh-CN': TablesWithout<ClickEffects | ZoomBlurTuning>
  'zh-TW': ShorterTables
}
type ShorterTables = TablesWithout<ClickEffects | ZoomBlurTuning | MotionPresets, Settings['captions'] & CaptionEditing>
