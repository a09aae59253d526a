import { AnimatePresence, motion } from 'motion/react'
import { useState } from 'react'
import { loadEditorPreferences } from '../shell/editor-preferences'
import { BackgroundSection } from './background-section'
import { ClipSection } from './clip-section'
import { CursorSection } from './cursor-section'
import { EffectsSection } from './effects-section'
import { CropSection, FrameSection } from './frame-section'
import { GeneralSection } from './general-section'
import type { SectionProps } from './section-props'
import { WebcamSection } from './webcam-section'
import { ZoomSection } from './zoom-section'

export interface SettingsPanelProps extends Omit<SectionProps, 'preferences'> {
  /** Which settings to show; the scene's for any that there is not. */
  section: string
}

const sections: Readonly<Record<string, (props: SectionProps) => React.ReactNode>> = {
  scene: SceneSection,
  zoom: ZoomSection,
  cursor: CursorSection,
  webcam: WebcamSection,
  clip: ClipSection,
  effects: EffectsSection,
  settings: GeneralSection,
}

/** The settings beside the preview, one section at a time. */
export function SettingsPanel({ section, ...props }: SettingsPanelProps) {
  // As they were when the panel opened: every change becomes a preference at once.
  const [preferences] = useState(loadEditorPreferences)
  const shown = section in sections ? section : 'scene'
  const Section = sections[shown]!
  return (
    <AnimatePresence mode="wait" initial={false}>
      <motion.div
        key={shown}
        initial={{ opacity: 0, y: 8 }}
        animate={{ opacity: 1, y: 0 }}
        exit={{ opacity: 0, y: -8 }}
        transition={{ duration: 0.09 }}
        className="flex flex-col gap-6"
      >
        <Section {...props} preferences={preferences} />
      </motion.div>
    </AnimatePresence>
  )
}

function SceneSection({ document, onChange, preferences }: SectionProps) {
  return (
    <>
      <BackgroundSection
        selected={document.wallpaper}
        onWallpaperChange={(wallpaper) => onChange({ wallpaper })}
        backgroundBlur={document.backgroundBlur}
        onBackgroundBlurChange={(backgroundBlur) => onChange({ backgroundBlur })}
        preferences={preferences}
      />
      <FrameSection state={document} onChange={onChange} preferences={preferences} />
      <CropSection cropRegion={document.cropRegion} onChange={(cropRegion) => onChange({ cropRegion })} />
    </>
  )
}
