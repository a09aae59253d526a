/*
 * Shows one section of the settings at a time and passes it the props it needs. `SettingsPanel`
 * holds the frame: the memory that outlives a section, the transition and the scroll position.
 * Inside it, `Section` picks either an extension's own settings or an entry of `contents`. Changes
 * leave by two ways, `onChange` for settings and `onEdit` for regions and selection, and which of
 * them a section is given decides whether undo covers what it does.
 */
import { AnimatePresence, motion } from 'motion/react'
import type { ReactNode } from 'react'
import type { EditorDocument } from '../model/editor-document'
import type { EditorState } from '../model/editor-state'
import { AnnotationSection, type AnnotationSectionProps } from './annotation-section'
import type { Writing } from './annotation-settings'
import { AudioSection, type AudioSectionProps } from './audio-section'
import { BackgroundSection, type BackgroundSectionProps } from './background-section'
import { CaptionsSection, type CaptionsSectionProps } from './captions-section'
import { ClipSection, type ClipSectionProps } from './clip-section'
import { CursorSection, type CursorSectionProps } from './cursor-section'
import { EffectsSection } from './effects-section'
import { CropSection, FrameSection } from './frame-section'
import { GeneralSection, type GeneralSectionProps } from './general-section'
import { extensionSectionId, ExtensionSettings, NestedExtensionSettings } from './extensions/extension-settings'
import { ExtensionsPanel } from './extensions/extensions-panel'
import { useExtensionHost } from './extensions/use-extension-host'
import type { OnEdit } from './on-edit'
import { PanelMemory } from './panel-memory'
import { isExtensionSection, type ExtensionSectionId, type SettingsSection } from './settings-section'
import { WebcamSection, type WebcamSectionProps } from './webcam-section'
import { ZoomSection, type ZoomSectionProps } from './zoom-section'

export interface SettingsPanelProps {
  /**
   * Also the key of the animated element, so a change of it unmounts the old section and mounts
   * the new one.
   */
  section: SettingsSection
  document: EditorDocument
  /** The settings as they were opened, to which Reset goes back. */
  opened: EditorState
  /** Changes settings, which undo does not cover. */
  onChange: (settings: Partial<EditorState>) => void
  /**
   * Unlike `onChange`, it takes a function from the document to an edit, which undo can take back.
   */
  onEdit: OnEdit
  writing: Writing
  /**
   * This type and those below are taken from the props of the sections that use them, so a change
   * there reaches the callers of this panel through the compiler.
   */
  backgrounds: BackgroundSectionProps['own']
  cursor: CursorSectionProps['cursor']
  autoZooms: GeneralSectionProps['autoZooms']
  footage: WebcamSectionProps['footage']
  webcamFilm: WebcamSectionProps['film']
  sourceTracks: ClipSectionProps['sourceTracks']
  narration: AudioSectionProps['narration']
  recognition: CaptionsSectionProps['recognition']
  camera: ZoomSectionProps['camera']
  seenRecording: AnnotationSectionProps['seenRecording']
}

/** However far the section before was scrolled. */
const beginAtTop = (section: HTMLElement | null) => section?.parentElement?.scrollTo({ top: 0 })

/** The settings beside the preview, one section at a time. */
export function SettingsPanel(props: SettingsPanelProps) {
  // `PanelMemory` has to stay outside the keyed element, or what the sections remember would be
  // lost with each switch. `mode="wait"` lets the old section leave before the new one mounts.
  // `beginAtTop` is a constant function, so React calls it on mounting and unmounting; an inline
  // one would run on every render and keep scrolling to the top. It scrolls the direct parent,
  // which must therefore be the scrolling element.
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
          <Section {...props} />
        </motion.div>
      </AnimatePresence>
    </PanelMemory>
  )
}

/** The scene takes the place of an extension's settings once that has stopped. */
function Section(props: SettingsPanelProps) {
  const { section } = props
  // Looked up among the present panels on each render, so a section id whose extension is gone
  // finds nothing and falls through.
  const ofExtension = useExtensionHost().getSettingsPanels().find((each) => extensionSectionId(each) === section)
  if (ofExtension) return <ExtensionSettings {...ofExtension} />
  // The entry is called as a function and not rendered as a component. The entries must therefore
  // use no hooks themselves: these would belong to `Section` and change with the section.
  return contents[isExtensionSection(section) ? 'scene' : section](props)
}

/** Each section with what it needs, and nothing else. */
const contents: Readonly<Record<Exclude<SettingsSection, ExtensionSectionId>, (panel: SettingsPanelProps) => ReactNode>> = {
  // The document is passed as the state because it carries the settings too. Frame and crop have
  // no section of their own, so extension panels meant for them are shown here.
  scene: ({ document, opened, onChange, backgrounds }) => (
    <>
      <BackgroundSection state={document} opened={opened} onChange={onChange} own={backgrounds} />
      <FrameSection state={document} opened={opened} onChange={onChange} />
      <CropSection cropRegion={document.cropRegion} onChange={(cropRegion) => onChange({ cropRegion })} />
      <NestedExtensionSettings parents={['scene', 'appearance', 'frame', 'crop']} />
    </>
  ),
  cursor: ({ document, opened, onChange, cursor }) => (
    <>
      <CursorSection state={document} opened={opened} onChange={onChange} cursor={cursor} />
      <NestedExtensionSettings parents={['cursor']} />
    </>
  ),
  // `onChange` is partial at the top level alone, so `WebcamSection` has to hand over the complete
  // webcam object, not just the field that changed.
  webcam: ({ document, opened, onChange, footage, webcamFilm }) => (
    <>
      <WebcamSection webcam={document.webcam} opened={opened.webcam} onChange={(webcam) => onChange({ webcam })} footage={footage} film={webcamFilm} />
      <NestedExtensionSettings parents={['webcam']} />
    </>
  ),
  // As with the webcam, the caption settings are replaced as a whole.
  captions: ({ document, onChange, recognition }) => (
    <>
      <CaptionsSection
        settings={document.autoCaptionSettings}
        onChange={(autoCaptionSettings) => onChange({ autoCaptionSettings })}
        captionCount={document.autoCaptions.length}
        recognition={recognition}
      />
      <NestedExtensionSettings parents={['captions']} />
    </>
  ),
  // Gets `onEdit` and no `onChange`, so what it changes can be undone.
  effects: ({ document, onEdit }) => <EffectsSection document={document} onEdit={onEdit} />,
  settings: ({ document, onChange, autoZooms }) => <GeneralSection state={document} onChange={onChange} autoZooms={autoZooms} />,
  extensions: () => <ExtensionsPanel />,
  // Uses both ways out. Extension panels for `appearance`, `frame` or `crop` appear here as well
  // as in the scene.
  zoom: ({ document, opened, onChange, onEdit, camera }) => (
    <>
      <ZoomSection document={document} opened={opened} onChange={onChange} onEdit={onEdit} camera={camera} />
      <NestedExtensionSettings parents={['zoom', 'appearance', 'frame', 'crop']} />
    </>
  ),
  // Clip, annotation and audio work on regions, so they too get `onEdit` alone.
  clip: ({ document, onEdit, sourceTracks }) => <ClipSection document={document} onEdit={onEdit} sourceTracks={sourceTracks} />,
  annotation: ({ document, onEdit, writing, seenRecording }) => <AnnotationSection document={document} onEdit={onEdit} writing={writing} seenRecording={seenRecording} />,
  audio: ({ document, onEdit, narration }) => <AudioSection document={document} onEdit={onEdit} narration={narration} />,
}
