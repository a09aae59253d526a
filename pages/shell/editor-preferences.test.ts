import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { frozen } from '../model/frozen'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { defaultEditorPreferences, loadEditorPreferences, saveEditorPreferences, saveEditorPreferencesSoon } from './editor-preferences'
import {
  applyPresetSnapshot, deleteEditorPreset, isSameSnapshot, loadEditorPresets, normalizePresetSnapshot, presetFingerprint, presetSettings,
} from './editor-presets'

const key = 'tavrix.editor.preferences'
let host: Map<string, unknown>
let page: Map<string, string>
let kept: Map<string, unknown>
let pictures: Map<string, string>
/** For so many presets. */
let room: number

beforeEach(() => {
  host = new Map()
  page = new Map()
  kept = new Map()
  pictures = new Map()
  room = Infinity
  vi.useFakeTimers()
  vi.stubGlobal('window', Object.assign(new EventTarget(), {
    appApi: {
      getAppSetting: (name: string) => host.get(name),
      setAppSetting: (name: string, value: unknown) => !!host.set(name, JSON.parse(JSON.stringify(value))),
      listEditorPresets: async () => [...kept.values()],
      async saveEditorPreset(id: string, preset: unknown, picture?: { name: string; content: string }) {
        if (kept.size >= room) throw new Error('ENOSPC')
        if (picture) pictures.set(picture.name, picture.content)
        kept.set(id, preset)
      },
      deleteEditorPreset: async (id: string) => void kept.delete(id),
      readPresetPicture: async (name: string) => pictures.get(name),
    },
  }))
  vi.stubGlobal('localStorage', { getItem: (name: string) => page.get(name) ?? null, setItem: (name: string, value: string) => void page.set(name, value) })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const footage = { sourcePath: '/rec/webcam.mp4', timeOffsetMs: 120 }

describe('preferences', () => {
  test('are the defaults until something is stored, and then what the host keeps before the page copy', () => {
    expect(loadEditorPreferences()).toBe(defaultEditorPreferences)
    page.set(key, '{"cursorSize":4}')
    expect(loadEditorPreferences().cursorSize).toBe(4)
    host.set(key, { cursorSize: 5 })
    expect(loadEditorPreferences().cursorSize).toBe(5)
    page.set(key, '{')
    host.clear()
    expect(loadEditorPreferences()).toBe(defaultEditorPreferences)
  })

  test('take a patch over what is stored, within range, without what belongs to one project', () => {
    saveEditorPreferences({ frame: 'laptop', cursorStyle: 'dot', customWallpapers: ['a', '', 'a', 'b'], whisperModelPath: ' /m.bin ' })
    saveEditorPreferences({
      frame: null, cursorStyle: null, cursorSize: 99, customWallpapers: 'x', zoomMotionBlur: 0.8, zoomMotionBlurSampleCount: 21,
      webcam: { ...defaultEditorPreferences.webcam, size: 50, ...footage },
    } as object)
    const stored = host.get(key)
    expect(stored).toMatchObject({
      frame: null, cursorStyle: 'dot', cursorSize: 10, customWallpapers: ['a', 'b'], zoomTemporalMotionBlur: 0.8, zoomMotionBlurSampleCount: 13,
      zoomInOverlapMs: 200, whisperModelPath: '/m.bin', webcam: { size: 50, sourcePath: null, timeOffsetMs: 0 },
    })
    expect(stored).not.toHaveProperty('zoomMotionBlurTuning')
    expect(stored).not.toHaveProperty('clipRegions')
    expect(JSON.parse(page.get(key) ?? '')).toEqual(stored)
    saveEditorPreferences({ whisperModelPath: null })
    expect(loadEditorPreferences().whisperModelPath).toBeNull()
  })

  test('keep uploaded pictures apart from what sliders write, and find those that earlier versions stored among them', () => {
    const [old, recent] = ['data:image/jpeg;base64,b2xk', 'data:image/jpeg;base64,bmV3']
    host.set(key, { wallpaper: old, customWallpapers: [old, '/clouds.mp4'], cursorSize: 4 })
    expect(loadEditorPreferences()).toMatchObject({ wallpaper: old, customWallpapers: [old, '/clouds.mp4'] })
    saveEditorPreferences({ cursorSize: 5 })
    expect(JSON.stringify(host.get(key))).not.toContain('data:')
    const write = vi.spyOn(window.appApi!, 'setAppSetting')
    saveEditorPreferences({ cursorSize: 6 })
    expect(write).toHaveBeenCalledTimes(1)
    expect(loadEditorPreferences()).toMatchObject({ wallpaper: old, customWallpapers: [old, '/clouds.mp4'], cursorSize: 6 })
    saveEditorPreferences({ wallpaper: '#00ff00', customWallpapers: [recent, old] })
    expect(loadEditorPreferences()).toMatchObject({ wallpaper: '#00ff00', customWallpapers: [recent, old] })
    // An earlier version that has run in between knows only of its own list.
    host.set(key, { ...host.get(key) as object, wallpaper: '/clouds.mp4', customWallpapers: ['/clouds.mp4', old] })
    saveEditorPreferences({ cursorSize: 7 })
    expect(loadEditorPreferences()).toMatchObject({ wallpaper: '/clouds.mp4', customWallpapers: ['/clouds.mp4', old, recent] })
    saveEditorPreferences({ wallpaper: recent, customWallpapers: [] })
    expect(loadEditorPreferences()).toMatchObject({ wallpaper: recent, customWallpapers: [] })
  })

  test('of a dragged slider are written once, but read at once, and never lost with the window', () => {
    const write = vi.spyOn(window.appApi!, 'setAppSetting')
    for (const cursorSize of [3, 4, 5]) saveEditorPreferencesSoon({ cursorSize })
    saveEditorPreferencesSoon({ cursorSway: 1 })
    expect(write).not.toHaveBeenCalled()
    vi.advanceTimersByTime(300)
    expect(write).toHaveBeenCalledTimes(1)
    expect(host.get(key)).toMatchObject({ cursorSize: 5, cursorSway: 1 })
    saveEditorPreferencesSoon({ cursorSize: 6 })
    expect(loadEditorPreferences().cursorSize).toBe(6)
    saveEditorPreferencesSoon({ cursorSize: 7 })
    window.dispatchEvent(new Event('pagehide'))
    expect(host.get(key)).toMatchObject({ cursorSize: 7 })
  })
})

describe('presets', () => {
  test('leave the webcam its footage, and are the same for any recording', () => {
    const state = frozen({ ...normalizeEditorState({ webcam: footage, zoomRegions: [{ id: 'zoom-1', startMs: 0 }] }) })
    const snapshot = normalizePresetSnapshot(normalizeEditorState({ webcam: { sourcePath: '/other.mp4', size: 70 }, cropRegion: { x: 0.2 } }))
    const applied = applyPresetSnapshot(state, snapshot)
    expect(applied).toMatchObject({ webcam: { ...footage, size: 70 }, cropRegion: { x: 0.2 }, zoomRegions: state.zoomRegions })
    expect(Object.keys(applied).sort()).toEqual(Object.keys(state).sort())
    expect(Object.keys(snapshot)).not.toContain('zoomRegions')
    expect(presetFingerprint(applied)).toBe(presetFingerprint(snapshot))
    expect(presetFingerprint({ ...applied, zoomMotionBlurSampleCount: 21 })).toBe(presetFingerprint(applied))
    expect(presetFingerprint({ ...applied, cursorSize: 3 })).not.toBe(presetFingerprint(applied))
  })

  test('are listed newest first, without entries that have no name', async () => {
    kept.set('a', { name: ' My \n look ', updatedAt: '2025-01-01' }).set('b', { id: 'b', name: 'New', updatedAt: '2026-01-01T00:00:00Z', createdAt: 'yesterday' })
    kept.set('c', 7).set('d', {}).set('e', { name: ' ' })
    const presets = await loadEditorPresets()
    expect(presets.map(({ name }) => name)).toEqual(['New', 'My look'])
    expect(presets[0]).toMatchObject({ id: 'b', createdAt: new Date().toISOString() })
  })

  test('of an earlier version are taken over with their pictures, each time it has written some, and none is lost on the way', async () => {
    const earlierKey = 'tavrix.editor.presets'
    const [sea, woods] = ['data:image/jpeg;base64,c2Vh', 'data:image/jpeg;base64,d29v']
    const earlier = [sea, woods, sea, '#00ff00'].map((wallpaper, index) => ({ id: `${index}`, name: `Look ${index}`, snapshot: { wallpaper } }))
    const wallpapers = async () => Object.fromEntries(await Promise.all((await loadEditorPresets()).map(async (preset) => [preset.name, (await presetSettings(preset)).wallpaper])))
    const all = { 'Look 0': sea, 'Look 1': woods, 'Look 2': sea, 'Look 3': '#00ff00' }

    host.set(earlierKey, earlier)
    page.set(earlierKey, JSON.stringify(earlier))
    // The disk is full after the first one.
    room = 1
    expect(await wallpapers()).toEqual(all)
    expect(host.get(earlierKey)).toEqual(earlier)
    await deleteEditorPreset('3')
    room = Infinity
    expect(await wallpapers()).toEqual({ ...all, 'Look 3': undefined })
    expect([host.get(earlierKey), JSON.parse(page.get(earlierKey)!), [...pictures.values()]]).toEqual([null, null, [sea, woods]])

    host.set(earlierKey, [{ id: 'later', name: 'Later', snapshot: { wallpaper: woods } }])
    expect(await wallpapers()).toEqual({ ...all, 'Look 3': undefined, Later: woods })
    const later = (await loadEditorPresets()).find(({ name }) => name === 'Later')!
    for (const [wallpaper, isSame] of [[woods, true], [sea, false], ['#00ff00', false]] as const) {
      expect(isSameSnapshot(later.snapshot, normalizePresetSnapshot({ wallpaper }))).toBe(isSame)
    }
  })
})
