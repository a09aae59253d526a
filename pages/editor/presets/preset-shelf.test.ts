/*
 * Tries the preset shelf with real editor sessions over a stubbed window.appApi that keeps presets
 * and pictures in maps. The stub is set up before each test, so it is in place when the session
 * and the shelf are made. A switch makes its writes fail, and a picture can be read only once,
 * which lets the tests reach the failing paths.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { EditorSession } from '../session/editor-session'
import { activePreset, PresetShelf } from './preset-shelf'

/**
 * Read at the moment of each write, so a test can fill the disk halfway through.
 */
let isDiskFull: boolean
beforeEach(() => {
  // New maps for each test, so that no preset of an earlier one takes a name or adds to a count.
  const kept = new Map<string, unknown>()
  const pictures = new Map<string, string>()
  isDiskFull = false
  // Being async, it turns the throw into a rejection, as a failed write would. The change is not
  // applied then.
  const change = async (apply: () => unknown) => {
    if (isDiskFull) throw new Error('ENOSPC')
    apply()
  }
  vi.stubGlobal('window', {
    appApi: {
      getAppSetting: () => null, setAppSetting: () => true,
      listEditorPresets: async () => [...kept.values()],
      saveEditorPreset: (id: string, preset: unknown, picture?: { name: string; content: string }) => change(() => {
        if (picture) pictures.set(picture.name, picture.content)
        kept.set(id, preset)
      }),
      deleteEditorPreset: (id: string) => change(() => kept.delete(id)),
      // Reading takes the picture away, so a second read of the same name fails as a missing file
      // does. The last test depends on this.
      async readPresetPicture(name: string) {
        if (!pictures.delete(name)) throw new Error('ENOENT')
        return uploaded
      },
    },
    addEventListener() {},
  })
})
afterEach(() => vi.unstubAllGlobals())

const uploaded = 'data:image/png;base64,AAAA'

test('a preset is marked while the settings agree with it, and brings them back in one step that undo leaves alone', async () => {
  const session = new EditorSession({ keepsPreferences: false })
  const shelf = new PresetShelf(session)
  const marked = () => activePreset(shelf.store.getState(), session.state.document)?.name ?? null

  // Blank input is no name, spaces are trimmed and joined to give 'My look', and the third try
  // clashes because case does not count.
  expect([await shelf.save('  '), await shelf.save('  My   look '), await shelf.save('my LOOK')]).toEqual(['no-name', 'saved', 'name-taken'])
  expect(marked()).toBe('My look')
  session.change({ borderRadius: 80 })
  expect(marked()).toBeNull()
  expect(await shelf.save('Round')).toBe('saved')

  // 'Round' is the look in force here, so applying 'My look' has to bring the radius back from 80
  // to 12.5, the value it was saved with. The empty past shows that neither the changes nor the
  // preset left an undo step.
  await shelf.apply(shelf.store.getState().presets.find(({ name }) => name === 'My look')!)
  expect([marked(), session.state.document.borderRadius, session.state.history.past.length]).toEqual(['My look', 12.5, 0])
  // A second shelf starts empty and learns of both presets only from what is kept.
  const inNextWindow = new PresetShelf(session)
  await inNextWindow.refresh()
  expect(inNextWindow.store.getState().presets).toHaveLength(2)

  // Listing still works on a full disk, so 'Another' passes the name check and fails at the write.
  // The deletion rejects before the shelf drops the preset, hence still two.
  isDiskFull = true
  const [first] = shelf.store.getState().presets
  expect(await shelf.save('Another')).toBe('failed')
  await expect(shelf.delete(first!.id)).rejects.toThrow()
  expect(shelf.store.getState().presets).toHaveLength(2)
})

test('a preset from a recording without webcam and captions hides neither in another one', async () => {
  const session = new EditorSession({ keepsPreferences: false })
  const shelf = new PresetShelf(session)
  await shelf.save('Screen only')
  const { webcam, autoCaptionSettings } = session.state.document
  // Webcam and captions are turned on only after saving, so the preset and the document differ in
  // them.
  session.change({ borderRadius: 80, webcam: { ...webcam, enabled: true, sourcePath: '/webcam.mp4' }, autoCaptionSettings: { ...autoCaptionSettings, enabled: true } })
  const [preset] = shelf.store.getState().presets
  await shelf.apply(preset!)
  const { document } = session.state
  // The radius returns to 12.5 while both stay on. The preset still counts as active, because the
  // two switches are taken from the document before comparing.
  expect([document.borderRadius, document.webcam.enabled, document.autoCaptionSettings.enabled]).toEqual([12.5, true, true])
  expect(activePreset(shelf.store.getState(), document)).toBe(preset)
})

test('a preset with an uploaded background brings it back as it was, or changes nothing when it is gone', async () => {
  const session = new EditorSession({ keepsPreferences: false })
  const shelf = new PresetShelf(session)
  session.change({ wallpaper: uploaded })
  await shelf.save('Mine')
  const [preset] = shelf.store.getState().presets
  // The preset does not carry the picture's data itself, yet it must still be recognised as the
  // look in force.
  expect(JSON.stringify(preset)).not.toContain(uploaded)
  expect(activePreset(shelf.store.getState(), session.state.document)).toBe(preset)
  session.change({ wallpaper: '#00ff00', borderRadius: 80 })
  // This uses up the only read of the picture that the stub allows.
  await shelf.apply(preset!)
  expect(session.state.document).toMatchObject({ wallpaper: uploaded, borderRadius: 12.5 })
  session.change({ wallpaper: '#00ff00' })
  // With the picture gone the preset rejects before it changes the session, so the green stays.
  await expect(shelf.apply(preset!)).rejects.toThrow()
  expect(session.state.document.wallpaper).toBe('#00ff00')
})
