import { useState } from 'react'
import type { EditorState } from '../model/editor-state'
import { loadEditorPreferences } from '../shell/editor-preferences'
import { BackgroundSection } from './background-section'
import { CropSection, FrameSection } from './frame-section'

export interface SettingsPanelProps {
  state: EditorState
  onChange: (settings: Partial<EditorState>) => void
}

/** The settings beside the preview: how the recording lies in its picture. */
export function SettingsPanel({ state, onChange }: SettingsPanelProps) {
  // As they were when the panel opened: what Reset goes back to, while every change becomes a preference at once.
  const [preferences] = useState(loadEditorPreferences)
  return (
    <div className="flex flex-col gap-6">
      <BackgroundSection
        selected={state.wallpaper}
        onWallpaperChange={(wallpaper) => onChange({ wallpaper })}
        backgroundBlur={state.backgroundBlur}
        onBackgroundBlurChange={(backgroundBlur) => onChange({ backgroundBlur })}
        preferences={preferences}
      />
      <FrameSection state={state} onChange={onChange} preferences={preferences} />
      <CropSection cropRegion={state.cropRegion} onChange={(cropRegion) => onChange({ cropRegion })} />
    </div>
  )
}
