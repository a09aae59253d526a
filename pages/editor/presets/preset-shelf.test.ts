import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { EditorSession } from '../session/editor-session'
import { activePreset, PresetShelf } from './preset-shelf'

let isStorageFull: boolean
beforeEach(() => {
  const kept = new Map<string, unknown>()
  isStorageFull = false
  const store = (key: string, value: unknown) => !isStorageFull && Boolean(kept.set(key, value))
  vi.stubGlobal('window', { appApi: { getAppSetting: (key: string) => kept.get(key) ?? null, setAppSetting: store }, addEventListener() {} })
  vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => { if (isStorageFull) throw new Error('full') } })
})
afterEach(() => vi.unstubAllGlobals())

test('a preset is marked while the settings agree with it, and brings them back in one step that undo leaves alone', () => {
  const session = new EditorSession({ keepsPreferences: false })
  const shelf = new PresetShelf(session)
  const marked = () => activePreset(shelf.store.getState(), session.state.document)?.name ?? null

  expect([shelf.save('  '), shelf.save('  My   look '), shelf.save('my LOOK')]).toEqual(['no-name', 'saved', 'name-taken'])
  expect(marked()).toBe('My look')
  session.change({ borderRadius: 80 })
  expect(marked()).toBeNull()
  expect(shelf.save('Round')).toBe('saved')

  shelf.apply(shelf.store.getState().presets.find(({ name }) => name === 'My look')!)
  expect([marked(), session.state.document.borderRadius, session.state.history.past.length]).toEqual(['My look', 12.5, 0])
  expect(new PresetShelf(session).store.getState().presets.map(({ name }) => name)).toHaveLength(2)

  isStorageFull = true
  const [first] = shelf.store.getState().presets
  expect([shelf.save('Another'), shelf.delete(first!.id), shelf.store.getState().presets.length]).toEqual(['failed', false, 2])
})

test('a preset from a recording without webcam and captions hides neither in another one', () => {
  const session = new EditorSession({ keepsPreferences: false })
  const shelf = new PresetShelf(session)
  shelf.save('Screen only')
  const { webcam, autoCaptionSettings } = session.state.document
  session.change({ borderRadius: 80, webcam: { ...webcam, enabled: true, sourcePath: '/webcam.mp4' }, autoCaptionSettings: { ...autoCaptionSettings, enabled: true } })
  const [preset] = shelf.store.getState().presets
  shelf.apply(preset!)
  const { document } = session.state
  expect([document.borderRadius, document.webcam.enabled, document.autoCaptionSettings.enabled]).toEqual([12.5, true, true])
  expect(activePreset(shelf.store.getState(), document)).toBe(preset)
})
