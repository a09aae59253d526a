import { useEffect } from 'react'
import type { RegionKind } from '../model/region'
import { selectedId } from '../model/selection'
import { selectAllZooms, selectNextAnnotation, selectRegion } from '../model/selection-edits'
import { reportLayers } from '../report/layer-stack'
import { hasLeft } from '../shell/has-left'
import { matchesShortcut, pressedKey } from '../shell/shortcuts'
import { useShortcuts } from '../shell/shortcuts-provider'
import { useEditor } from './editor'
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

    /** Answers whether the key was one of the editor's. In panels and header most of its letters are none. */
    const act = (event: KeyboardEvent, isInPanel: boolean, block: HTMLElement | null): boolean => {
      if (undoOrRedo(event)) return true
      const key = pressedKey(event)
      const command = isMac ? event.metaKey : event.ctrlKey
      if (matchesShortcut(event, shortcuts.playPause, isMac)) {
        if (!event.repeat) transport.toggle()
        return true
      }
      const isDelete = key === 'delete' || key === 'backspace' || matchesShortcut(event, shortcuts.deleteSelected, isMac)
      // What has the keyboard is meant, whatever was selected before.
      if (block && (isDelete || matchesShortcut(event, shortcuts.muteClip, isMac))) selectBlock(block)
      if (isDelete) editCommands.deleteSelected(editor)
      if (isDelete || isInPanel) return isDelete
      if (key === 'a' && command && !event.shiftKey && !event.altKey) {
        session.commit(selectAllZooms)
        return session.state.document.zoomRegions.length > 0
      }
      const name = commandKeys.find((each) => matchesShortcut(event, shortcuts[each], isMac))
      if (name) editCommands[name](editor)
      return name !== undefined
    }

    const selectBlock = ({ dataset: { region, kind } }: HTMLElement) => session.select((document) => selectRegion(document, kind as RegionKind, region!))

    let isWalking = false
    let typedInto: EventTarget | null = null
    let focused: Element | null = null
    let focusedRegion: Element | null = null
    /** The control that had the keyboard is gone, or waits: nothing has it now. */
    const isFocusLost = () => document.activeElement === document.body && focused !== null && (!focused.isConnected || focused.matches(':disabled'))
    const listener = (event: KeyboardEvent) => {
      // A hand that holds a block does nothing else: an undo would change what it holds.
      if (editor.timeline.state.isDragging) return event.preventDefault()
      // What is typed before a new text's field is there belongs to it, and is no command.
      const text = session.state.textToWrite
      const isFieldComing = session.state.activeSection === 'annotation' && selectedId(session.state.document, 'annotation') === text?.id
      if (text && isFieldComing && event.key.length === 1 && !event.ctrlKey && !event.metaKey) {
        session.store.setState({ textToWrite: { ...text, typed: text.typed + event.key } })
        return event.preventDefault()
      }
      const target = event.target instanceof Element ? event.target : document.body
      if (target.closest(reportLayers) || target.closest(overlays)) return
      // Some notices stay until their button has been pressed.
      if (event.key === 'Tab' && target.closest('[data-sonner-toaster]')) return
      const panel = target.closest('[data-editor-region=walked]')
      // Once F6 has led to the timeline, Tab goes on from there; its letters stay commands.
      const walked = panel ?? (isWalking ? target.closest('[data-editor-region=timeline]') : null)
      const block = target.closest<HTMLElement>('[data-timeline-item]')
      if (event.key === 'Tab' && walked) {
        if (!wrapFocus(walked, event.shiftKey)) return
      } else if (event.key === 'Enter' && block) {
        selectBlock(block)
      } else if (event.key === 'F6') {
        isWalking = true
        const lostIn = isFocusLost() ? focusedRegion : null
        if (lostIn) focusFirst(lostIn)
        else focusNextRegion(event.shiftKey ? -1 : 1)
      }
      // Before anything is typed, a note's field has nothing of its own to take back: the note itself may just have been added.
      else if (isTextField(target)) {
        if (typedInto === target || !target.matches('[data-note-text]') || !undoOrRedo(event)) return
      }
      // The page engine knows where the lost control was, and goes on from there.
      else if (event.key === 'Tab' && isFocusLost()) return
      // Around the picture Tab is for going through what lies over it; F6 and the arrow keys lead to the controls.
      else if (event.key === 'Tab') {
        session.commit((document) => selectNextAnnotation(document, transport.timelineMs, event.shiftKey))
        // The only one there may be selected already; the arrow keys move it all the same.
        document.querySelector<HTMLElement>('[data-annotation][aria-pressed=true]')?.focus({ preventScroll: true })
      }
      else if (!act(event, panel !== null, block)) return
      event.preventDefault()
      // Who has deleted a block goes on at the playhead.
      if (block) setTimeout(() => block.isConnected || document.querySelector<HTMLElement>('[data-playhead][role=slider]')?.focus())
    }
    const ends = new AbortController()
    window.addEventListener('keydown', listener, { capture: true, signal: ends.signal })
    window.addEventListener('focusout', (event) => { if (hasLeft(event)) typedInto = null }, { signal: ends.signal })
    window.addEventListener('focusin', ({ target }) => {
      focused = target as Element
      focusedRegion = focused.closest('[data-editor-region]') ?? focusedRegion
    }, { signal: ends.signal })
    window.addEventListener('input', ({ target }) => { typedInto = target }, { capture: true, signal: ends.signal })
    // Who takes the pointer again has the keys of the whole editor.
    window.addEventListener('pointerdown', () => { isWalking = false; focused = null }, { capture: true, signal: ends.signal })
    return () => ends.abort()
  }, [editor, shortcuts, isMac, isConfigOpen])
}

/** Leads the focus from one part of the window to the next. */
function focusNextRegion(direction: -1 | 1): void {
  const regions = [...document.querySelectorAll('[data-editor-region]')]
  const current = regions.findIndex((region) => region.contains(document.activeElement))
  const next = regions.at(current < 0 ? (direction > 0 ? 0 : -1) : (current + direction) % regions.length)
  if (next) focusFirst(next)
}

const focusFirst = (region: Element) => region.querySelector<HTMLElement>('button:not(:disabled),[role=slider]')?.focus()

/** What Tab stops at, in order. */
const tabStops = (region: Element) =>
  [...region.querySelectorAll<HTMLElement>('a,button,input,select,textarea,[tabindex]')].filter(
    // Settings that make way for others are still to be seen for a moment, but take no focus.
    (element) => element.tabIndex >= 0 && !element.matches(':disabled, [inert] *') && element.checkVisibility(),
  )

/** Keeps Tab within a part of the window: from its last control to its first. Answers whether there was anything to do. */
function wrapFocus(region: Element, backwards: boolean): boolean {
  const current = document.activeElement!
  const wanted = backwards ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING
  const stops = tabStops(region)
  // The bars around their buttons are stops, too.
  if (stops.some((stop) => !stop.contains(current) && current.compareDocumentPosition(stop) & wanted)) return false
  stops.at(backwards ? -1 : 0)?.focus()
  return true
}
