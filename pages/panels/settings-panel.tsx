import { AnimatePresence, motion } from 'motion/react'
import type { ReactNode } from 'react'
import type { EditorDocument } from '../model/editor-document'
import type { EditorState } from '../model/editor-state'
import { AnnotationSection } from './annotation-section'
import { AudioSection, type AudioSectionProps } from './audio-section'
import { BackgroundSection } from './background-section'
import { CaptionsSection, type CaptionsSectionProps } from './captions-section'
import { ClipSection, type ClipSectionProps } from './clip-section'
import { CursorSection, type CursorSectionProps } from './cursor-section'
import { EffectsSection } from './effects-section'
import { CropSection, FrameSection } from './frame-section'
import { GeneralSection, type GeneralSectionProps } from './general-section'
import type { OnEdit } from './on-edit'
import { PanelMemory } from './panel-memory'
import type { SettingsSection } from './settings-section'
import { WebcamSection, type WebcamSectionProps } from './webcam-section'
import { ZoomSection } from './zoom-section'

export interface SettingsPanelProps {
  section: SettingsSection
  document: EditorDocument
  /** The settings as they were opened, to which Reset goes back. */
  opened: EditorState
  /** Changes settings, which undo does not cover. */
  onChange: (settings: Partial<EditorState>) => void
  onEdit: OnEdit
  cursor: CursorSectionProps['cursor']
  autoZooms: GeneralSectionProps['autoZooms']
  footage: WebcamSectionProps['footage']
  webcamFilm: WebcamSectionProps['film']
  sourceTracks: ClipSectionProps['sourceTracks']
  narration: AudioSectionProps['narration']
  recognition: CaptionsSectionProps['recognition']
}

/** However far the section before was scrolled. */
const beginAtTop = (section: HTMLElement | null) => section?.parentElement?.scrollTo({ top: 0 })

/** The settings beside the preview, one section at a time. */
export function SettingsPanel(props: SettingsPanelProps) {
  return (
    <PanelMemory>
      <AnimatePresence mode="wait" initial={false}>
        <motion.div
          key={props.section}
          ref={beginAtTop}
          initial={{ opacity: 0, y: 8 }}
          animate={{ opacity: 1, y: 0 }}
          exit={{ opacity: 0, y: -8 }}
          transition={{ duration: 0.09 }}
          className="flex flex-col gap-6"
        >
          {contents[props.section](props)}
        </motion.div>
      </AnimatePresence>
    </PanelMemory>
  )
}

/** Each section with what it needs, and nothing else. */
const contents: Readonly<Record<SettingsSection, (panel: SettingsPanelProps) => ReactNode>> = {
  scene: ({ document, opened, onChange }) => (
    <>
      <BackgroundSection state={document} opened={opened} onChange={onChange} />
      <FrameSection state={document} opened={opened} onChange={onChange} />
      <CropSection cropRegion={document.cropRegion} onChange={(cropRegion) => onChange({ cropRegion })} />
    </>
  ),
  cursor: ({ document, opened, onChange, cursor }) => <CursorSection state={document} opened={opened} onChange={onChange} cursor={cursor} />,
  webcam: ({ document, opened, onChange, footage, webcamFilm }) => (
    <WebcamSection webcam={document.webcam} opened={opened.webcam} onChange={(webcam) => onChange({ webcam })} footage={footage} film={webcamFilm} />
  ),
  captions: ({ document, onChange, recognition }) => (
    <CaptionsSection
      settings={document.autoCaptionSettings}
      onChange={(autoCaptionSettings) => onChange({ autoCaptionSettings })}
      captionCount={document.autoCaptions.length}
      recognition={recognition}
    />
  ),
  effects: ({ document, onEdit }) => <EffectsSection document={document} onEdit={onEdit} />,
  settings: ({ document, onChange, autoZooms }) => <GeneralSection state={document} onChange={onChange} autoZooms={autoZooms} />,
  zoom: ({ document, opened, onChange, onEdit }) => <ZoomSection document={document} opened={opened} onChange={onChange} onEdit={onEdit} />,
  clip: ({ document, onEdit, sourceTracks }) => <ClipSection document={document} onEdit={onEdit} sourceTracks={sourceTracks} />,
  annotation: ({ document, onEdit }) => <AnnotationSection document={document} onEdit={onEdit} />,
  audio: ({ document, onEdit, narration }) => <AudioSection document={document} onEdit={onEdit} narration={narration} />,
}
