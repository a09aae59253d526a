import { useCallback } from 'react'
import { toast } from 'sonner'
import type { EditorState } from '../../model/editor-state'
import { SettingsPanel } from '../../panels/settings-panel'
import { useI18n } from '../../shell/i18n'
import { useEditor, useSession } from '../editor'
import { linkWebcamFootage, removeWebcamFootage } from '../session/webcam-footage'

/** The chosen settings; they scroll without moving sideways. */
export function SidePanel() {
  const { session } = useEditor()
  const { t } = useI18n()
  const document = useSession((state) => state.document)
  const openings = useSession((state) => state.openings)
  const opened = useSession((state) => state.opened)
  const section = useSession((state) => state.activeSection)
  const showCursorOverride = useSession((state) => state.showCursorOverride)
  const isCursorUnavailable = useSession((state) => state.nativeCaptureUnavailable)
  const autoApply = useSession((state) => state.autoApplyFreshRecordingAutoZooms)
  // The same one for as long as the window is open, so that only the slider that moves is drawn again.
  const onChange = useCallback((settings: Partial<EditorState>) => session.change(settings), [session])
  return (
    <aside tabIndex={-1} className="outline-none w-[clamp(280px,26vw,332px)] shrink-0 overflow-y-auto border-r bg-surface px-4 pt-3 pb-6 [scrollbar-gutter:stable]">
      <SettingsPanel
        key={openings}
        section={section}
        document={document}
        opened={opened}
        onChange={onChange}
        onEdit={(operation) => session.commit(operation)}
        cursor={{
          isShown: showCursorOverride ?? document.showCursor,
          isUnavailable: isCursorUnavailable,
          onShownChange: (isShown) => session.setShowCursor(isShown),
        }}
        autoZooms={{ isOn: autoApply, onChange: (isOn) => session.setAutoApplyFreshRecordingAutoZooms(isOn) }}
        footage={{
          onLink: async () => {
            if (await linkWebcamFootage(session)) toast.success(t('settings.effects.webcamFootageAdded'))
          },
          onRemove: async () => {
            await removeWebcamFootage(session)
            toast.success(t('settings.effects.webcamFootageRemoved'))
          },
        }}
      />
    </aside>
  )
}
