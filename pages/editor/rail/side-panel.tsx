/*
 * Shows the panel that belongs to the section chosen in the rail: either narration or settings.
 * The settings half gathers state from the session, transport and background stores and hands it
 * to the settings panel together with callbacks that write back through the session. Since the two
 * halves are separate components, the subscriptions of the settings half exist only while a
 * settings section is shown. Moving between two settings sections keeps it mounted.
 */
import { useCallback } from 'react'
import { toast } from 'sonner'
import { useStore } from 'zustand'
import type { EditorState } from '../../model/editor-state'
import { NarrationPanel } from '../../narration/narration-panel'
import type { OnEdit } from '../../panels/on-edit'
import { SelectionFooter } from '../../panels/selection-footer'
import { SettingsPanel } from '../../panels/settings-panel'
import { isNarrationSection, type NarrationSection, type SettingsSection } from '../../panels/settings-section'
import { useI18n } from '../../shell/i18n'
import { useRecognition } from '../captions/use-recognition'
import { useDocumentBesideCards, useEditor, useSession, useTransport } from '../editor'
import { bringZoomIntoView, shownFocus } from '../preview/zoom-in-view'
import { linkWebcamFootage, removeWebcamFootage } from '../session/webcam-footage'
import { editCommands } from '../toolbar/edit-commands'

/** What the rail has chosen. */
export function SidePanel() {
  const section = useSession((state) => state.activeSection)
  // The width follows the window between two bounds: at 1200 px it is 312 px, below about 1077 px
  // it stays at 280, and above about 1277 px at 332. The type guard also narrows the section, so
  // each half accepts only its own kind.
  return (
    <aside className="flex w-[clamp(280px,26vw,332px)] shrink-0 flex-col border-r bg-surface">
      {isNarrationSection(section) ? <NarrationSide section={section} /> : <SettingsSide section={section} />}
    </aside>
  )
}

function NarrationSide({ section }: { section: NarrationSection }) {
  const { narration } = useEditor()
  // Every narration section other than the avatar falls to the log view.
  return <NarrationPanel narration={narration} view={section === 'avatar' ? 'avatar' : 'log'} />
}

/** The chosen settings; they scroll without moving sideways. */
function SettingsSide({ section }: { section: SettingsSection }) {
  const editor = useEditor()
  const { session, backgrounds } = editor
  const { t } = useI18n()
  const document = useDocumentBesideCards()
  // Serves as the key of the settings panel: when the number changes, React mounts the panel anew
  // and drops whatever local state it held.
  const openings = useSession((state) => state.openings)
  const opened = useSession((state) => state.opened)
  // While this is null or undefined the document's own setting counts. An override of false still
  // wins, because the fallback uses ?? and not ||.
  const showCursorOverride = useSession((state) => state.showCursorOverride)
  const isCursorUnavailable = useSession((state) => state.nativeCaptureUnavailable)
  const autoApply = useSession((state) => state.autoApplyFreshRecordingAutoZooms)
  const sourceTracks = useSession((state) => state.sourceAudioTracks)
  const isNarrationMuted = useSession((state) => state.isNarrationMuted)
  const recognition = useRecognition()
  // Set back to null as soon as the panel reports that writing has begun, so the same text is not
  // offered a second time.
  const textToWrite = useSession((state) => state.textToWrite)
  const ownBackgrounds = useStore(backgrounds.store)
  // Subscribed to, so a change draws the panel again. The recording last seen in the preview is
  // instead read at the moment the panel asks, and is null without a preview.
  const webcamFilm = useTransport((state) => state.webcamFilm)
  // The same one for as long as the window is open, so that only the slider that moves is drawn again.
  const onChange = useCallback((settings: Partial<EditorState>) => session.change(settings), [session])
  // Goes through commit with an operation, whereas onChange passes plain settings to change.
  // Unlike onChange it is a new function on each render, so nothing below should rely on its
  // identity.
  const onEdit: OnEdit = (operation) => session.commit(operation)
  return (
    <>
      <div tabIndex={-1} className="min-h-0 flex-1 overflow-y-auto px-4 pt-3 pb-6 outline-none [scrollbar-gutter:stable]">
        <SettingsPanel
          key={openings}
          section={section}
          document={document}
          opened={opened}
          onChange={onChange}
          onEdit={onEdit}
          writing={{ text: textToWrite, onBegin: () => session.store.setState({ textToWrite: null }) }}
          cursor={{
            isShown: showCursorOverride ?? document.showCursor,
            isUnavailable: isCursorUnavailable,
            onShownChange: (isShown) => session.setShowCursor(isShown),
          }}
          autoZooms={{ isOn: autoApply, onChange: (isOn) => session.setAutoApplyFreshRecordingAutoZooms(isOn) }}
          footage={{
            onLink: async () => {
              // The message appears only if linking answers with something truthy; otherwise
              // nothing is said.
              if (await linkWebcamFootage(session)) toast.success(t('settings.effects.webcamFootageAdded'))
            },
            onRemove: async () => {
              // Awaited first, so a removal that rejects never reaches the success message.
              await removeWebcamFootage(session)
              toast.success(t('settings.effects.webcamFootageRemoved'))
            },
          }}
          backgrounds={{
            backgrounds: ownBackgrounds,
            onAddPicture: (picture) => backgrounds.addPicture(picture),
            onPickVideo: () => void backgrounds.pickVideo(),
            onRemove: (background) => backgrounds.remove(background),
          }}
          recognition={recognition}
          camera={{ focusOf: (zoom) => shownFocus(editor, zoom), onShow: (zoom) => bringZoomIntoView(editor, zoom) }}
          seenRecording={() => editor.transport.preview?.seen.getState().recording ?? null}
          webcamFilm={webcamFilm}
          sourceTracks={sourceTracks.map(({ id }) => id)}
          narration={{ isMuted: isNarrationMuted, onMutedChange: (isMuted) => session.setNarrationMuted(isMuted) }}
        />
      </div>
      <SelectionFooter section={section} document={document} onDelete={() => editCommands.deleteRegion(editor)} />
    </>
  )
}
