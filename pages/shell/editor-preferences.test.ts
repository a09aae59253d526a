/*
 * Runs preferences, named presets and the user's own backgrounds against in-memory stores for the
 * host and the page. Settings are written to both; presets and backgrounds go through one shared
 * list of records, with their pictures beside it. The tests put values straight into the stores to
 * imitate what is already on the disk, call the functions, and then look at the stores or at the
 * next load. The stores, the room and the clock are set up afresh before each test.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { frozen } from '../model/frozen'
import { normalizeEditorState } from '../model/normalize-editor-state'
import {
  defaultEditorPreferences, loadEditorPreferences, loadStartingPreferences, saveEditorPreferences, saveEditorPreferencesSoon, takeOverNextBackground,
} from './editor-preferences'
import {
  applyPresetSnapshot, deleteEditorPreset, isSameSnapshot, loadEditorPresets, normalizePresetSnapshot, presetFingerprint, presetSettings,
} from './editor-presets'
import { deleteOwnBackground, loadOwnBackgrounds, saveOwnBackground, takeOverBackgrounds } from './own-backgrounds'

const key = 'tavrix.editor.preferences'
let host: Map<string, unknown>
let page: Map<string, string>
let kept: Map<string, unknown>
let pictures: Map<string, string>
/** For so many presets and backgrounds. */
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
        // Counts records without looking at the id, so a full store refuses even to overwrite one
        // that it has. The picture is not stored either, as this comes first.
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
    saveEditorPreferences({ frame: 'laptop', cursorStyle: 'dot', whisperModelPath: ' /m.bin ' })
    // Null clears the frame, while a cursor style of null falls back to the stored 'dot'. The size
    // 99 is cut to 10, and the sample count 21 is ignored, which leaves the default 13.
    saveEditorPreferences({
      frame: null, cursorStyle: null, cursorSize: 99, zoomMotionBlur: 0.8, zoomMotionBlurSampleCount: 21,
      webcam: { ...defaultEditorPreferences.webcam, size: 50, ...footage },
    } as object)
    const stored = host.get(key)
    expect(stored).toMatchObject({
      frame: null, cursorStyle: 'dot', cursorSize: 10, zoomTemporalMotionBlur: 0.8, zoomMotionBlurSampleCount: 13,
      zoomInOverlapMs: 200, whisperModelPath: '/m.bin', webcam: { size: 50, sourcePath: null, timeOffsetMs: 0 },
    })
    expect(stored).not.toHaveProperty('zoomMotionBlurTuning')
    expect(stored).not.toHaveProperty('clipRegions')
    expect(JSON.parse(page.get(key) ?? '')).toEqual(stored)
    saveEditorPreferences({ whisperModelPath: null })
    expect(loadEditorPreferences().whisperModelPath).toBeNull()
  })

  test('stay what they were when a project has a background on the web or a shape that shows nothing', () => {
    saveEditorPreferences({ wallpaper: '#00ff00', frame: 'laptop', aspectRatio: '4:5', cursorSize: 4 })
    const own = { wallpaper: '#00ff00', frame: 'laptop', aspectRatio: '4:5', cursorSize: 7 }
    // A leading blank and capitals do not hide a web address. As numbers the shapes are about 0.02
    // and 10.8, outside the range from 0.2 to 5.
    for (const odd of [
      { wallpaper: 'https://example.test/x.png' }, { wallpaper: ' HTTP://192.168.0.1/x.mp4' }, { frame: 'http://example.test/frame.png' }, { aspectRatio: '1:49' }, { aspectRatio: '970:90' },
    ]) {
      // The odd entry is dropped before the patch is laid over the stored settings, so the old
      // value stays and the cursor size beside it is still saved.
      saveEditorPreferences({ ...odd, cursorSize: 7 } as object)
      expect(loadEditorPreferences()).toMatchObject(own)
      // An earlier version has stored it.
      host.set(key, { ...own, ...odd })
      const [name] = Object.keys(odd) as ('wallpaper' | 'frame' | 'aspectRatio')[]
      expect(loadEditorPreferences()).toMatchObject({ ...own, [name!]: defaultEditorPreferences[name!] })
      host.set(key, own)
    }
    // Both limits are allowed, as the ratio has to be beyond 5 or below 0.2 to be refused.
    for (const aspectRatio of ['1:5', '5:1', 'native'] as const) {
      saveEditorPreferences({ aspectRatio })
      expect(loadEditorPreferences().aspectRatio).toBe(aspectRatio)
    }
  })

  test('leave an uploaded background to the host, and the next recording begins with whatever was chosen last, also in an earlier version', async () => {
    const [old, recent] = ['data:image/jpeg;base64,b2xk', 'data:image/jpeg;base64,bmV3']
    const next = async () => (await loadStartingPreferences()).wallpaper
    const write = vi.spyOn(window.appApi!, 'setAppSetting')
    // Each earlier version has its own place for them.
    const among = () => void host.set(key, { wallpaper: old, cursorSize: 4 })
    const apart = () => void host.set(key, { cursorSize: 4 }).set('tavrix.editor.wallpaper', old)
    for (const store of [among, apart]) {
      store()
      // With no room the picture cannot arrive, so the old place must stay as it was, and saving
      // another setting afterwards must not empty it either.
      room = 0
      await expect(takeOverNextBackground()).rejects.toThrow()
      saveEditorPreferences({ cursorSize: 5 })
      expect(await next()).toBe(old)
      room = Infinity
      await takeOverNextBackground()
      expect([await next(), JSON.stringify([...host])]).toEqual([old, expect.not.stringContaining('data:')])
      // A colour is written into the preferences themselves and so wins over the uploaded picture,
      // whose record is still there.
      saveEditorPreferences({ wallpaper: '#00ff00' })
      expect(await next()).toBe('#00ff00')
      write.mockClear()
      // The picture goes to the host while the settings are written without it. The next load
      // waits for it to arrive before it looks for the record.
      saveEditorPreferences({ wallpaper: recent })
      expect(JSON.stringify(write.mock.calls)).not.toContain('data:')
      expect([await next(), loadEditorPreferences().cursorSize]).toEqual([recent, 5])
    }
  })

  test('hand over the backgrounds that earlier versions have stored, each time there are some, and none is lost on the way', async () => {
    const [sea, woods, sky] = ['data:image/jpeg;base64,c2Vh', 'data:image/jpeg;base64,d29v', 'data:image/jpeg;base64,c2t5'] as const
    const clouds = '/clouds.mp4'
    host.set(key, { customWallpapers: [sea, clouds] }).set('tavrix.editor.wallpapers', [woods, sea])
    // The disk is full after the first one.
    room = 1
    await expect(takeOverBackgrounds()).rejects.toThrow()
    // An ordinary save rewrites the preferences and must carry along the list in them that has not
    // been taken over yet.
    saveEditorPreferences({ cursorSize: 5 })
    expect(await loadOwnBackgrounds()).toEqual([sea, clouds, woods])
    room = Infinity
    // This one still lies in its old place and has to go from there too, or the next take-over
    // would bring it back.
    await deleteOwnBackground(clouds)
    await takeOverBackgrounds()
    expect([await loadOwnBackgrounds(), JSON.stringify([...host])]).toEqual([[sea, woods], expect.not.stringContaining('data:')])

    vi.advanceTimersByTime(1000)
    host.set('tavrix.editor.wallpapers', [sky])
    await takeOverBackgrounds()
    await saveOwnBackground(clouds, Date.now())
    expect(await loadOwnBackgrounds()).toEqual([sky, sea, woods, clouds])
    // A picture that cannot be read just now.
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    // One read fails, once. The picture is left out of that list, but nothing is deleted, so the
    // next call shows it again.
    vi.spyOn(window.appApi!, 'readPresetPicture').mockRejectedValueOnce(new Error('EIO'))
    expect(await loadOwnBackgrounds()).toEqual([sea, woods, clouds])
    expect(await loadOwnBackgrounds()).toEqual([sky, sea, woods, clouds])
    expect(await loadEditorPresets()).toEqual([])
  })

  test('of a dragged slider are written once, but read at once, and never lost with the window', () => {
    const write = vi.spyOn(window.appApi!, 'setAppSetting')
    // Patches pile up and a later value replaces an earlier one, so the single write holds size 5
    // and the sway. Each call starts the 250 ms of quiet again, and 300 ms is past them.
    for (const cursorSize of [3, 4, 5]) saveEditorPreferencesSoon({ cursorSize })
    saveEditorPreferencesSoon({ cursorSway: 1 })
    expect(write).not.toHaveBeenCalled()
    vi.advanceTimersByTime(300)
    expect(write).toHaveBeenCalledTimes(1)
    expect(host.get(key)).toMatchObject({ cursorSize: 5, cursorSway: 1 })
    saveEditorPreferencesSoon({ cursorSize: 6 })
    // Loading first writes out what is waiting, so 6 is seen although no time has passed.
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
    // A snapshot also carries the two whisper paths, which are no part of the editor state and
    // must not slip into it.
    expect(Object.keys(applied).sort()).toEqual(Object.keys(state).sort())
    expect(Object.keys(snapshot)).not.toContain('zoomRegions')
    // The value is normalized first, so footage and zoom regions do not count. Nor does the sample
    // count, which goes back to its default.
    expect(presetFingerprint(applied)).toBe(presetFingerprint(snapshot))
    expect(presetFingerprint({ ...applied, zoomMotionBlurSampleCount: 21 })).toBe(presetFingerprint(applied))
    expect(presetFingerprint({ ...applied, cursorSize: 3 })).not.toBe(presetFingerprint(applied))
  })

  test('are listed newest first, without entries that have no name', async () => {
    kept.set('a', { name: ' My \n look ', updatedAt: '2025-01-01' }).set('b', { id: 'b', name: 'New', updatedAt: '2026-01-01T00:00:00Z', createdAt: 'yesterday' })
    kept.set('c', 7).set('d', {}).set('e', { name: ' ' })
    const presets = await loadEditorPresets()
    expect(presets.map(({ name }) => name)).toEqual(['New', 'My look'])
    // 'yesterday' cannot be read as a date, so the present time is used; the clock stands still,
    // which makes the two equal.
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
    // Look 0 has arrived, but the full store refuses it when it is saved again. It is then both
    // left over and listed, and must appear once: four presets, not five.
    expect(await loadEditorPresets()).toHaveLength(4)
    expect(host.get(earlierKey)).toEqual(earlier)
    // Look 3 has not arrived yet, so it has to go from the earlier list, or the next load would
    // bring it back.
    await deleteEditorPreset('3')
    room = Infinity
    expect(await wallpapers()).toEqual({ ...all, 'Look 3': undefined })
    // Looks 0 and 2 have the same picture and share one entry, so three presets with uploads leave
    // two pictures.
    expect([host.get(earlierKey), JSON.parse(page.get(earlierKey)!), [...pictures.values()]]).toEqual([null, null, [sea, woods]])

    host.set(earlierKey, [{ id: 'later', name: 'Later', snapshot: { wallpaper: woods } }])
    expect(await wallpapers()).toEqual({ ...all, 'Look 3': undefined, Later: woods })
    const later = (await loadEditorPresets()).find(({ name }) => name === 'Later')!
    // The stored preset holds the name of its picture and the editor the picture itself, so the
    // comparison has to match one with the other.
    for (const [wallpaper, isSame] of [[woods, true], [sea, false], ['#00ff00', false]] as const) {
      expect(isSameSnapshot(later.snapshot, normalizePresetSnapshot({ wallpaper }))).toBe(isSame)
    }
  })
})
