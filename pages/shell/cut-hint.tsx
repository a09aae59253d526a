/*
 * Shows a one-line tip on cutting out a part, and remembers in the page's storage that it is no
 * longer needed. Either a first cut or the close button marks it as learned. The stored mark
 * counts for later mounts, the component's state for this one.
 */
import { ArrowRightIcon, ScissorsIcon, TrashIcon, XIcon } from '@phosphor-icons/react'
import { useState } from 'react'
import { readPageSetting, writePageSetting } from './app-setting'
import { formatShortcut } from './shortcuts'
import { useShortcuts } from './shortcuts-provider'

const learnedKey = 'wl.editor.cutHintLearned'

export const isCutHintLearned = () => readPageSetting(learnedKey) === '1'

/**
 * The answer is ignored on purpose: if storage refuses, the tip still goes, but only until the
 * component is mounted anew.
 */
export const markCutHintLearned = () => void writePageSetting(learnedKey, '1')

/** Tells how to cut out a part, until the user has done it once or has put the tip away. */
export function CutPartHint({ hasCut }: { hasCut: boolean }) {
  // The function itself is handed over, so storage is read at the first render only.
  const [isLearned, setIsLearned] = useState(isCutHintLearned)
  const { shortcuts, isMac } = useShortcuts()
  // Setting state while rendering makes React render again at once. `!isLearned` ends that after
  // one round; without it the component would loop.
  if (hasCut && !isLearned) {
    markCutHintLearned()
    setIsLearned(true)
  }
  if (isLearned || hasCut) return null

  const arrow = <ArrowRightIcon size={12} className="shrink-0 text-faint-foreground" aria-label="→" />
  return (
    <div data-testid="cut-section-hint" className="flex items-center gap-1.5 text-xs whitespace-nowrap text-muted-foreground">
      <span className="font-medium text-foreground">Cut out a part:</span>
      <span className="flex items-center gap-1">
        <ScissorsIcon size={14} /> split at its start and end ({formatShortcut(shortcuts.splitClip, isMac)})
      </span>
      {arrow}
      <span>click the piece in the timeline</span>
      {arrow}
      <span className="flex items-center gap-1">
        <TrashIcon size={14} /> Delete
      </span>
      <button
        type="button"
        title="Hide this tip"
        aria-label="Hide this tip"
        className="grid size-5 place-items-center rounded-md transition-colors hover:bg-muted hover:text-foreground"
        onClick={() => {
          markCutHintLearned()
          setIsLearned(true)
        }}
      >
        <XIcon size={12} />
      </button>
    </div>
  )
}
