import { useEffect } from 'react'
import { flushSync } from 'react-dom'
import { deepEqual } from '../model/deep-equal'
import type { RegionKind } from '../model/region'
import { selectedId, type Selection } from '../model/selection'
import { selectAllZooms, selectNextAnnotation, selectRegion } from '../model/selection-edits'
import { reportLayers } from '../report/layer-stack'
import { hasLeft } from '../shell/has-left'
import { matchesShortcut, pressedKey } from '../shell/shortcuts'
import { useShortcuts } from '../shell/shortcuts-provider'
import { useEditor } from './editor'
import { KeyboardWalk, wrapFocus } from './keyboard-walk'
import { isTextField } from './text-field'
import { commandKeys, editCommands } from './toolbar/edit-commands'

/** What lies over the editor has keys of its own. */
const overlays = '[role=dialog],[role=alertdialog],[role=menu],[role=listbox]'

/** The keys that work wherever the focus is. They come before any control, so that Space never presses a button. */
export function useEditorKeys(): void {
  const editor = useEditor()
  const { shortcuts, isMac, isConfigOpen } = useShortcuts()

  useEffect(() => {
    if (isConfigOpen) return
    const { session, transport } = editor

    /** Answers whether the key was one of these. */
    const undoOrRedo = (event: KeyboardEvent): boolean => {
      const key = pressedKey(event)
      const command = isMac ? event.metaKey : event.ctrlKey
      if (key === 'z' && command && !event.altKey) {
        if (event.shiftKey) session.redo()
        else session.undo()
        return true
      }
      if (key === 'y' && !isMac && event.ctrlKey && !event.metaKey && !event.altKey) {
        session.redo()
        return true
      }
      return false
    }

    /** Answers whether the key was one of the editor's. Whoever walks through panels and header has few of them there. */
    const act = (event: KeyboardEvent, isWalkingInPanel: boolean, block: HTMLElement | null): boolean => {
      if (undoOrRedo(event)) return true
      const key = pressedKey(event)
      const command = isMac ? event.metaKey : event.ctrlKey
      if (matchesShortcut(event, shortcuts.playPause, isMac)) {
        if (!event.repeat) transport.toggle()
        return true
      }
      const isDelete = key === 'delete' || key === 'backspace' || matchesShortcut(event, shortcuts.deleteSelected, isMac)
      const { selection } = session.state.document
      // The block that has the keyboard is meant, unless something else has been selected since it came there.
      const isBlockMeant = selection === null || deepEqual(selection, selectedBefore)
      if (block && isBlockMeant && (isDelete || matchesShortcut(event, shortcuts.muteClip, isMac))) selectBlock(block)
      if (isDelete) editCommands.deleteSelected(editor)
      if (isDelete || isWalkingInPanel) return isDelete
      if (key === 'a' && command && !event.shiftKey && !event.altKey) {
        session.commit(selectAllZooms)
        return session.state.document.zoomRegions.length > 0
      }
      const name = commandKeys.find((each) => matchesShortcut(event, shortcuts[each], isMac))
      if (name) editCommands[name](editor)
      return name !== undefined
    }

    const selectBlock = ({ dataset: { region, kind } }: HTMLElement) => {
      editor.timeline.selectKeyframe(null)
      session.select((document) => selectRegion(document, kind as RegionKind, region!))
    }

    const walkThroughPicture = (isBackwards: boolean) => {
      flushSync(() => session.commit((document) => selectNextAnnotation(document, transport.timelineMs, isBackwards)))
      document.querySelector<HTMLElement>('[data-annotation][aria-pressed=true]')?.focus({ preventScroll: true })
    }

    const forgetClickedText = () => {
      if (session.state.textToWrite?.isOnlyClicked) session.store.setState({ textToWrite: null })
    }

    const walk = new KeyboardWalk()
    let typedInto: EventTarget | null = null
    /** What was selected when the keyboard came to where it is. */
    let selectedBefore: Selection | null = null
    const listener = (event: KeyboardEvent) => {
      // A hand that holds a block does nothing else: an undo would change what it holds.
      if (editor.timeline.state.isDragging) return event.preventDefault()
      // What is typed before a text's field has the keyboard belongs to it, and is no command.
      const text = session.state.textToWrite
      const isFieldComing = session.state.activeSection === 'annotation' && selectedId(session.state.document, 'annotation') === text?.id
      const isTyped = event.key.length === 1 && !event.ctrlKey && !event.metaKey && !(text?.isOnlyClicked && event.key === ' ')
      if (text && isFieldComing && isTyped) {
        session.store.setState({ textToWrite: { id: text.id, typed: text.typed + event.key } })
        return event.preventDefault()
      }
      const target = event.target instanceof Element ? event.target : document.body
      if (event.key === 'Tab' || event.key === 'F6') walk.isOn = true
      if (target.closest(reportLayers) || target.closest(overlays)) return
      // Some notices stay until their button has been pressed.
      if (event.key === 'Tab' && target.closest('[data-sonner-toaster]')) return
      const panel = target.closest('[data-editor-region=walked]')
      // Once F6 has led to the timeline, Tab goes on from there; its letters stay commands.
      const walked = panel ?? (walk.isOn ? target.closest('[data-editor-region=timeline]') : null)
      const block = target.closest<HTMLElement>('[data-timeline-item]')
      if (event.key === 'Tab' && walked) {
        if (!wrapFocus(walked, event.shiftKey)) return
      } else if (event.key === 'Enter' && block) {
        selectBlock(block)
      } else if (event.key === 'F6') {
        walk.toNextPart(event.shiftKey ? -1 : 1)
      }
      // Before anything is typed, a note's field has nothing of its own to take back: the note itself may just have been added.
      else if (isTextField(target)) {
        if (typedInto === target || !target.matches('[data-note-text]') || !undoOrRedo(event)) return
      }
      // Around the picture Tab is for going through what lies over it; F6 and the arrow keys lead to the controls.
      else if (event.key === 'Tab') {
        if (!walk.goOn(event.shiftKey)) walkThroughPicture(event.shiftKey)
      } else if (event.key === 'Escape') {
        forgetClickedText()
        return editor.timeline.forgetMarker()
      } else if (!act(event, walk.isOn && panel !== null, block)) return
      event.preventDefault()
      // What follows on a command is another one. The arrow keys are the text's own.
      forgetClickedText()
      // Whoever has deleted the block goes on at the playhead.
      if (block) setTimeout(() => block.isConnected || document.querySelector<HTMLElement>('[data-playhead][role=slider]')?.focus())
    }
    const ends = new AbortController()
    window.addEventListener('keydown', listener, { capture: true, signal: ends.signal })
    window.addEventListener('focusin', () => { selectedBefore = session.state.document.selection }, { signal: ends.signal })
    window.addEventListener('focusout', (event) => { if (hasLeft(event)) typedInto = null }, { signal: ends.signal })
    window.addEventListener('input', ({ target }) => { typedInto = target }, { capture: true, signal: ends.signal })
    window.addEventListener('pointerdown', forgetClickedText, { capture: true, signal: ends.signal })
    const endWalk = walk.follow()
    return () => {
      ends.abort()
      endWalk()
    }
  }, [editor, shortcuts, isMac, isConfigOpen])
}
