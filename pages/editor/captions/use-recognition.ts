import { useStore } from 'zustand'
import type { CaptionsSectionProps } from '../../panels/captions-section'
import { useEditor } from '../editor'

/** What the captions' settings show of the speech recognition, and do with it. */
export function useRecognition(): CaptionsSectionProps['recognition'] {
  const { captions } = useEditor()
  const { modelPath, download, downloadPercent, isGenerating, heardPercent } = useStore(captions.store)
  return {
    modelPath,
    downloadPercent: download === 'downloading' ? downloadPercent : null,
    isGenerating,
    heardPercent,
    onPickModel: () => void captions.pickModel(),
    onDownloadModel: () => void captions.downloadModel(),
    onDeleteModel: () => void captions.deleteModel(),
    onGenerate: () => void captions.generate(),
    onCancel: () => void captions.cancel(),
    onClear: () => captions.clear(),
  }
}
