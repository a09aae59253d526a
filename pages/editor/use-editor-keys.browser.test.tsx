/*
 * Mounts parts of the editor in a real browser, presses keys and checks who gets them: an editor
 * command, a text field or the browser itself. Every test builds an Editor of its own and hands it
 * down through EditorContext, so the key listener and the assertions look at the same session.
 * What is put on window outlasts a test, which is why each one sets appApi again before it
 * renders.
 */
import { toast } from 'sonner'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { pageRoot } from '../../testing/page-root'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { timelineMs } from '../model/time'
import { I18nProvider } from '../shell/i18n'
import { ShortcutsProvider } from '../shell/shortcuts-provider'
import { ThemeProvider } from '../shell/theme'
import { TipProvider } from '../shell/ui/tip'
import { Toaster } from '../shell/ui/toaster'
import { Editor, EditorContext } from './editor'
import { ProjectNameField } from './header/project-name-field'
import { SidePanel } from './rail/side-panel'
import { PreviewToolbar } from './toolbar/preview-toolbar'
import { useEditorKeys } from './use-editor-keys'

/**
 * A hook needs a component to run in, and this one must sit below EditorContext and
 * ShortcutsProvider, from which it reads the editor and the keys.
 */
function Keyboard() {
  useEditorKeys()
  return null
}

/** For a moment another window has the keyboard. The field stays the active one of its page. */
function lookElsewhere(field: Element): void {
  // Events made by hand leave document.activeElement alone. They must bubble, because the hook
  // listens for both on window without capture.
  for (const type of ['focusout', 'focusin']) field.dispatchEvent(new FocusEvent(type, { bubbles: true }))
}

test('a note just added is taken back by the editor, typed letters by their field; buttons name the keys in force', async () => {
  // Ctrl+Y is redo only where isMac is false, hence Linux. The split key differs from the C that
  // splits in the next test, so the button can show that the stored keys are used.
  Object.assign(window, { appApi: { getPlatform: async () => 'linux', getShortcuts: async () => ({ splitClip: { key: 'x' } }) } })
  const editor = new Editor({ automated: true, projectPath: null, videoPath: null, webcamPath: null })
  const { session } = editor
  session.open({ work: { sourcePath: '/r/film.mp4', projectPath: null, projectId: null, isStored: false }, videoUrl: '', state: normalizeEditorState({}) })
  session.setDuration(10)
  pageRoot().render(
    <I18nProvider>
      <EditorContext value={editor}>
        <ShortcutsProvider>
          <TipProvider>
            <Keyboard />
            <PreviewToolbar />
            <SidePanel />
          </TipProvider>
        </ShortcutsProvider>
      </EditorContext>
    </I18nProvider>,
  )
  // Waiting for the X also makes sure the stored shortcuts have arrived before the first key is
  // pressed.
  await expect.element(page.getByRole('button', { name: 'Split Clip (X)' })).toBeVisible()

  const notes = () => session.state.document.annotationRegions.map(({ textContent, content }) => textContent || content)
  const field = page.getByRole('textbox')
  const press = async (keys: string) => {
    session.startAction()
    await userEvent.keyboard(keys)
  }
  await press('a')
  await expect.element(field).toHaveFocus()
  const [words] = notes()
  // Nothing has been typed in the field yet, so typedInto is not the field and the listener gives
  // Ctrl+Z to session.undo, which removes the whole note.
  await press('{Control>}z{/Control}')
  expect(notes()).toEqual([])
  await press('{Control>}y{/Control}')
  expect(notes()).toEqual([words])

  await field.click()
  // Where the click has put the caret depends on the font.
  await press('{End}!')
  expect(notes()).toEqual([`${words}!`])
  // Had this cleared typedInto, the next Ctrl+Z would go to the session. The second one would then
  // take away the note itself, although only the "!" was typed.
  lookElsewhere(field.element())
  await press('{Control>}z{/Control}')
  await press('{Control>}z{/Control}')
  expect(notes()).toEqual([words])
  await press('{Escape}')
  await expect.element(field).not.toHaveFocus()

  // Whoever has only clicked the note, and meant commands, gets its words back.
  session.write(session.state.document.annotationRegions[0].id, true)
  // Letters that come before the field has the keyboard are gathered in textToWrite.typed instead
  // of running commands. The field takes them over later, so the result is polled.
  await press('cz')
  await expect.poll(notes).toEqual(['cz'])
  await press('{Control>}z{/Control}')
  await press('{Control>}z{/Control}')
  expect(notes()).toEqual([words])
  // As long as the field has the keyboard, the listener leaves Delete to it. Only after Escape
  // does the key reach act, which deletes the selected note.
  await press('{Escape}')
  await press('{Delete}')
  expect(notes()).toEqual([])
})

test('letters are commands after a click anywhere, but not for who has come to a panel by Tab; each that can do nothing says so once, and a cut-off end comes back', async () => {
  Object.assign(window, { appApi: undefined })
  const editor = new Editor({ automated: true, projectPath: null, videoPath: null, webcamPath: null })
  const { session, timeline, transport } = editor
  session.open({ work: { sourcePath: '/r/film.mp4', projectPath: null, projectId: null, isStored: false }, videoUrl: '', state: normalizeEditorState({}) })
  session.setDuration(60)
  pageRoot().render(
    <ThemeProvider>
      <EditorContext value={editor}><ShortcutsProvider><Keyboard /></ShortcutsProvider></EditorContext>
      <div data-editor-region="walked"><button>First</button><button>Second</button></div>
      <Toaster />
    </ThemeProvider>,
  )
  const { document: { body } } = window
  // Writes the clips in seconds: regions of 0 to 10000 ms and 10000 to 60000 ms become "0-10
  // 10-60".
  const clips = () => session.state.document.clipRegions.map(({ startMs, endMs }) => `${startMs / 1000}-${endMs / 1000}`).join(' ')
  const notices = () => [...body.querySelectorAll('[data-sonner-toast] [data-title]')].map(({ textContent }) => textContent)
  // Puts the playhead at 10 s, where the C below splits the film.
  transport.report(10)
  await page.getByRole('button', { name: 'First' }).click()
  // Tab turns the walk on and moves to the second button. The focus is in a walked panel then, so
  // act stops before it looks through commandKeys and the film stays whole.
  await userEvent.keyboard('{Tab}c')
  expect(clips()).toBe('0-60')
  // The focus is back in the same panel, so C can split only if the click has ended the walk.
  await page.getByRole('button', { name: 'First' }).click()
  await userEvent.keyboard('c')
  expect(clips()).toBe('0-10 10-60')
  // Five presses that change nothing may leave no more than one notice.
  await userEvent.keyboard('ccmmm')
  await expect.poll(notices).toEqual(['No clip is selected'])

  // The marker is set straight in the store, since only the way from Escape to forgetMarker
  // matters here.
  timeline.store.setState({ pendingMarkerMs: timelineMs(5000) })
  await userEvent.keyboard('{Escape}')
  expect(timeline.state.pendingMarkerMs).toBeNull()

  // As when "here" is typed for a text that is only selected on the timeline.
  transport.report(20)
  // The first E ends the film at the playhead: 60 s less 20 s makes the 0:40 of the notice. The
  // letters after it must not change the clips any further.
  await userEvent.keyboard('ere')
  const cutOff = 'The last 0:40 of the film is cut off'
  // Sonner lists its newest notice first.
  await expect.poll(() => notices()[0]).toBe(cutOff)
  expect(clips()).toBe('0-10 10-20')
  await userEvent.keyboard('a')
  // The button belongs to the cut, yet another command has followed since. Both the clips and the
  // annotations must be back as they were before the cut.
  await page.getByRole('button', { name: 'Undo' }).click()
  expect([clips(), session.state.document.annotationRegions]).toEqual(['0-10 10-60', []])

  // The old notice has to be gone first, or the poll after the next E would find it and pass too
  // early.
  await expect.poll(notices).not.toContain(cutOff)
  await userEvent.keyboard('e')
  await expect.poll(notices).toContain(cutOff)
  // Undoing by key must withdraw the notice just as its button does. Sonner is asked directly,
  // because the page still shows a notice while it fades out.
  await userEvent.keyboard('{Control>}z{/Control}')
  // It would go by itself in the end.
  expect(toast.getToasts().map((notice) => 'title' in notice && notice.title)).not.toContain(cutOff)
})

test('the keyboard reaches the button of a notice that waits for it', async () => {
  Object.assign(window, { appApi: undefined })
  const editor = new Editor({ automated: true, projectPath: null, videoPath: null, webcamPath: null })
  const read = vi.fn()
  pageRoot().render(
    <ThemeProvider>
      <EditorContext value={editor}><ShortcutsProvider><Keyboard /></ShortcutsProvider></EditorContext>
      <Toaster />
    </ThemeProvider>,
  )
  // With an endless duration the notice cannot vanish while the keys are on their way to it.
  toast.warning('Kept elsewhere', { duration: Infinity, action: { label: 'OK', onClick: read } })
  const button = page.getByRole('button', { name: 'OK' })
  await expect.element(button).toBeVisible()
  // Alt+T is Sonner's own key for moving the focus to its list. From there Tab must stay with the
  // browser, so the listener returns before its own Tab handling, which would lead back into the
  // editor.
  await userEvent.keyboard('{Alt>}t{/Alt}{Tab}{Tab}{Tab}')
  await expect.element(button).toHaveFocus()
  // Enter presses the button only if the listener has not prevented the event.
  await userEvent.keyboard('{Enter}')
  expect(read).toHaveBeenCalledOnce()
})

test('a name that is being typed outlasts a look into another window', async () => {
  Object.assign(window, { appApi: undefined })
  const editor = new Editor({ automated: true, projectPath: null, videoPath: null, webcamPath: null })
  // The key listener is not mounted here; what is tested is how the name field itself takes a loss
  // of focus.
  pageRoot().render(
    <I18nProvider>
      <EditorContext value={editor}><TipProvider><ProjectNameField /></TipProvider></EditorContext>
    </I18nProvider>,
  )
  await page.getByRole('button', { name: 'Rename project' }).click()
  const field = page.getByRole('textbox', { name: 'Project name' })
  await field.fill('Launch')
  // The field gets a focusout but is still the active element, so it must neither close nor drop
  // the name. The real blur further down does close it.
  lookElsewhere(field.element())
  await expect.element(field).toHaveValue('Launch')
  ;(field.element() as HTMLElement).blur()
  await expect.element(field).not.toBeInTheDocument()
})
