/*
 * Joins the caption maker's store to the props of the captions panel. The component renders again
 * when the store changes, and the callbacks go straight to the maker, which keeps all the state.
 */
import { useStore } from 'zustand'
import type { CaptionsSectionProps } from '../../panels/captions-section'
import { useEditor } from '../editor'

/** What the captions' settings show of the speech recognition, and do with it. */
export function useRecognition(): CaptionsSectionProps['recognition'] {
  const { captions } = useEditor()
  const { modelPath, downloadedPath, download, downloadPercent, isGenerating, heardPercent } = useStore(captions.store)
  return {
    modelPath,
    isOwnModel: modelPath !== null && modelPath !== downloadedPath,
    downloadPercent: download === 'downloading' ? downloadPercent : null,
    isGenerating,
    heardPercent,
    // The panel expects no promise, so the asynchronous calls are started and not awaited.
    onPickModel: () => void captions.pickModel(),
    onDownloadModel: () => void captions.downloadModel(),
    onClearModel: () => captions.clearModel(),
    onDeleteModel: () => void captions.deleteModel(),
    onGenerate: () => void captions.generate(),
    onCancel: () => void captions.cancel(),
    onClear: () => captions.clear(),
  }
}
