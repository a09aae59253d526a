/*
 * Handles keys, pastes and drops on the window for as long as the report sheet is mounted. Keys
 * and pastes are caught in the capture phase, before the page's own elements see them; drags are
 * left to bubble, so that a place for files can take them first. What is recognised goes to the
 * sheet, which decides what happens.
 */
import { useEffect, useEffectEvent } from 'react'
import { pressedKey } from '../shell/shortcuts'
import { feedbackKindLabel, feedbackKinds } from './report-kinds'
import type { ReportSheet } from './report-sheet'

/**
 * Letters and arrows belong to these while they have the focus. A checkbox takes no text, so the
 * shortcuts go on working there.
 */
const textFields = 'input:not([type=checkbox]),textarea,select,[contenteditable]'

const KINDS_IN_A_ROW = 3
const arrows: Record<string, number> = { ArrowRight: 1, ArrowLeft: -1, ArrowDown: KINDS_IN_A_ROW, ArrowUp: -KINDS_IN_A_ROW }

function walkKinds(by: number): void {
  const tiles = [...document.querySelectorAll<HTMLElement>('[data-wl-type]')]
  const at = tiles.findIndex((tile) => tile === document.activeElement)
  // Without a focused tile the first one is taken. A step past either end finds no tile and leaves
  // the focus alone: from index 1, down goes to 4, while left from 0 gives -1 and does nothing.
  tiles[at < 0 ? 0 : at + by]?.focus()
}

/** Escape comes before the page's dialogs and their keys, wherever the focus is. */
export function useEscape(goBack: () => void): void {
  // Lets the listener, which is added once, call the `goBack` of the latest render.
  const act = useEffectEvent(goBack)
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // During composition Escape belongs to the input method.
      if (event.key !== 'Escape' || event.isComposing) return
      event.preventDefault()
      event.stopImmediatePropagation()
      // A held key is swallowed too, but goes back only one step.
      if (!event.repeat) act()
    }
    window.addEventListener('keydown', onKey, true)
    return () => window.removeEventListener('keydown', onKey, true)
  }, [])
}

/** What belongs to the open sheet wherever it happens: its keys, and files that are pasted or dropped. */
export function useReportKeys(sheet: ReportSheet): void {
  useEscape(() => sheet.goBack())
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      const { step, isAssistantOpen, thanks, preview, annotated } = sheet.state
      if (step !== 1 || isAssistantOpen || thanks || preview || annotated || event.metaKey || event.ctrlKey || event.altKey) return
      if (event.target instanceof Element && event.target.closest(textFields)) return
      if (event.key in arrows) {
        event.preventDefault()
        walkKinds(arrows[event.key])
        return
      }
      // The first letter of a label is its shortcut; with two alike, the earlier kind wins.
      const kind = feedbackKinds.find((each) => feedbackKindLabel(each)[0].toLowerCase() === pressedKey(event))
      if (!kind) return
      // The letter is not written into the description that comes up.
      event.preventDefault()
      sheet.pickKind(kind)
    }
    const onPaste = (event: ClipboardEvent) => {
      const files = [...event.clipboardData?.items ?? []].filter(({ kind }) => kind === 'file').map((item) => item.getAsFile()).filter((file) => file !== null)
      // Pasted text has no files and goes on to the field it was meant for.
      if (!files.length) return
      event.preventDefault()
      event.stopPropagation()
      void sheet.addFiles(files)
    }
    // One that misses the place for files would be opened instead of the page.
    const onDrag = (event: DragEvent) => {
      // A place for files that has called `preventDefault` keeps its drop.
      if (event.defaultPrevented) return
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
    }
    const ends = new AbortController()
    const { signal } = ends
    window.addEventListener('keydown', onKey, { capture: true, signal })
    window.addEventListener('paste', onPaste, { capture: true, signal })
    window.addEventListener('dragover', onDrag, { signal })
    window.addEventListener('drop', onDrag, { signal })
    return () => ends.abort()
  }, [sheet])
}
