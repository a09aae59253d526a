/*
 * Imports small extensions, written as strings, into a real page and checks what the host lets
 * them do and what it clears away after them. The tests share one stubbed bridge, while the host
 * is new for each of them. Extension code reports through the array seen, which is also a global
 * of the page. After every misbehaving extension the same checks follow: no registration is left,
 * the editor still saves, and another extension draws correctly.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { ExtensionPermission, InstalledExtension } from '../../bridge/extension-records'
import { EditorSession } from '../editor/session/editor-session'
import { ProjectSaver } from '../editor/session/project-saver'
import { installBridgeApiGuard } from '../shell/page-objects'
import { ExtensionHost } from './extension-host'
import type { RenderHookContext } from './render-hook'

const saveProjectFile = vi.fn(async () => ({ success: true, path: '/r/take.tavrix', projectId: 'id' }))
/** What the extensions of the tests have seen. */
const seen: unknown[] = []

beforeAll(() => {
  // The extensions' modules come from blob addresses and can't import from here, so seen has to be
  // a global for them.
  Object.assign(window, {
    appApi: { saveProjectFile, getAppSetting: () => null, setAppSetting: () => true, setHasUnsavedChanges() {} },
    wrenlow: { logEditorAction() {} },
    seen,
  })
  installBridgeApiGuard()
})

let host: ExtensionHost
beforeEach(() => {
  host = new ExtensionHost()
  // Emptied in place, because window.seen refers to this very array. Clearing the storage after
  // the host is made is early enough, as settings are read only on first use.
  seen.length = 0
  localStorage.clear()
})
// Also brings the real clock back when a test fails halfway through with a fake one.
afterEach(() => vi.useRealTimers())

const describe = (id: string, permissions: ExtensionPermission[] = ['render', 'ui']): InstalledExtension => ({
  manifest: { id, name: id, version: '1', description: '', main: 'main.js', permissions }, status: 'active', path: `/extensions/${id}`, builtin: false,
})
/**
 * Every call gives a new address. A browser evaluates a module once per address, so the same code
 * activated again really starts afresh.
 */
const script = (code: string) => URL.createObjectURL(new Blob([code], { type: 'text/javascript' }))
const activate = (id: string, code: string, permissions?: ExtensionPermission[]) => host.activateExtension(describe(id, permissions), script(code))

/**
 * The order matters to the tests that compare counts: registerAll gives [1, 0, 0, 1, 1, 0, 0, 1],
 * for one render hook, one setting callback, one frame and one settings panel.
 */
const registered = () => [
  host.renderHooks, host.cursorEffects, host.eventHandlers, host.settingCallbacks, host.frames, host.wallpapers, host.cursorStyles, host.settingsPanels,
].map((list) => list.length)
const nothing = [0, 0, 0, 0, 0, 0, 0, 0]

/** Registers one of each kind that needs no picture file. */
const registerAll = `
  api.registerRenderHook('final', () => {})
  api.registerFrame({ id: 'frame', label: 'Frame', dataUrl: 'data:,' })
  api.registerSettingsPanel({ id: 'panel', label: 'Panel', fields: [] })
  api.onSettingChange(() => {})`

function frameContext(): RenderHookContext {
  const ctx = Object.assign(document.createElement('canvas'), { width: 40, height: 40 }).getContext('2d')!
  return { ctx, width: 40, height: 40 } as RenderHookContext
}

/** A well-behaved extension draws a green square of ten, under a camera that shows everything twice as large. */
async function expectNextDrawsRight(): Promise<void> {
  await activate('good', `export const activate = (api) => api.registerRenderHook('final', ({ ctx }) => { ctx.fillStyle = 'lime'; ctx.fillRect(0, 0, 10, 10) })`)
  const context = frameContext()
  // Stands for a caller that has its own state on the stack while the hooks run, as the checks
  // below need one saved state and a scale to compare with.
  context.ctx.save()
  context.ctx.scale(2, 2)
  host.executeRenderHooks('final', context)
  // The hook has set lime, yet the caller finds its own scale and the default black again, so the
  // host must put the drawing state back.
  expect(context.ctx.getTransform().a).toBe(2)
  expect(context.ctx.fillStyle).toBe('#000000')
  context.ctx.restore()
  // Shows that the stack is as deep as before. Had a hook's save been left open, this restore
  // would only have undone that one, and the scale would still be 2.
  expect(context.ctx.getTransform().a).toBe(1)
  const greenAt = (at: number) => context.ctx.getImageData(at, at, 1, 1).data[1]
  // Ten units at double scale cover pixels 0 to 19, so 18 is green and 22 untouched.
  expect([greenAt(18), greenAt(22)]).toEqual([255, 0])
  await host.deactivateExtension('good')
}

async function expectEditorSaves(): Promise<void> {
  // The mock keeps its calls between uses, and a case that runs out of time comes here twice, so
  // without this the count of one would fail.
  saveProjectFile.mockClear()
  const session = new EditorSession({ keepsPreferences: false })
  const work = { sourcePath: '/r/take.mp4', projectPath: '/r/take.tavrix', projectId: null, isStored: true }
  session.open({ work, videoUrl: '', state: session.state.document })
  session.change({ borderRadius: 33 })
  expect(await new ProjectSaver(session).flush()).toBe(true)
  expect(saveProjectFile).toHaveBeenCalledOnce()
}

/** Lets an extension's time run out as soon as it has begun. */
async function runOutOfTime(beganWith: unknown): Promise<void> {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // Once this has been reported, the extension's code is running and the host has already set its
  // time limit, so moving the clock is sure to reach it.
  await expect.poll(() => seen).toContain(beganWith)
  // Saves while the extension still hangs. During a start the page's objects are withheld from
  // extensions at this moment, and the editor must get at its bridge all the same.
  await expectEditorSaves()
  await vi.advanceTimersByTimeAsync(10_000)
}

/**
 * Each key completes the title of the test below. A case must end with no extension active, since
 * that is checked right after it.
 */
const misbehaving: Record<string, () => Promise<unknown>> = {
  'has no entry file any more': () => expect(host.activateExtension(describe('bad'), `/gone/main.js`)).rejects.toThrow(),
  'exports no activate': () => expect(activate('bad', 'export const start = () => {}')).rejects.toThrow('activate'),
  async 'fails while it starts'() {
    await expect(activate('bad', `
      export const activate = (api) => { ${registerAll}; throw new Error('No luck') }
      export const deactivate = () => seen.push('deactivated')`)).rejects.toThrow('No luck')
    // A module that was loaded is asked to deactivate even though its start failed, and the caller
    // still receives the first error, not one from the clearing up.
    expect(seen).toEqual(['deactivated'])
  },
  async 'never answers, and registers more after its time'() {
    // The clock must be fake before the host sets its limit, or advancing it would not touch that
    // timer.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    // The expectation is attached now and awaited later, so the rejection already has a handler
    // when the time runs out.
    const started = expect(activate('bad', `
      export const activate = (api) => { ${registerAll}; seen.push('begun', api); return new Promise(() => {}) }`)).rejects.toThrow('did not answer within 10 seconds')
    await runOutOfTime('begun')
    await started
    // The extension has pushed 'begun' and then its api, which it could go on using after the
    // failure. The ended run makes that api refuse.
    const api = seen[1] as { registerRenderHook(phase: string, hook: () => void): void }
    expect(() => api.registerRenderHook('final', () => {})).toThrow("Extension 'bad' is not running")
  },
  async 'never lets go'() {
    await activate('bad', `
      export const activate = (api) => { ${registerAll} }
      export const deactivate = () => { seen.push('leaving'); return new Promise(() => {}) }`)
    // The extension has started on the real clock; only the limit for its deactivation is to run
    // out. The host swallows that timeout, so stopped resolves and the registrations go
    // regardless.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const stopped = host.deactivateExtension('bad')
    await runOutOfTime('leaving')
    await stopped
  },
  async 'is switched on, off and on again before it has started'() {
    const code = `
      export const activate = async (api) => { await new Promise((resolve) => setTimeout(resolve, 20)); ${registerAll} }`
    // The four switches queue up: start, stop, start, then a stop and start in one. Without turns,
    // the second would find nothing active during the first one's 20 milliseconds, and what that
    // registers later would remain.
    await Promise.all([activate('bad', code), host.deactivateExtension('bad'), activate('bad', code), activate('bad', code)])
    expect(registered()).toEqual([1, 0, 0, 1, 1, 0, 0, 1])
    // A sync that lists the extension as disabled stops it, which leaves the host empty for the
    // checks that follow.
    await host.syncConfiguredExtensions([{ ...describe('bad'), status: 'disabled' }])
  },
  async 'draws with hooks that fail, leave states open or restore too often'() {
    await activate('bad', `
      export const activate = (api) => {
        api.registerRenderHook('final', () => { throw new Error('No luck') })
        api.registerRenderHook('final', ({ ctx }) => { ctx.save(); ctx.save(); ctx.translate(99, 99); ctx.fillStyle = 'red'; ctx.globalAlpha = 0.1 })
        api.registerRenderHook('final', ({ ctx }) => { for (let n = 0; n < 9; n++) ctx.restore(); ctx.scale(7, 7) })
      }`)
    // Runs while the three bad hooks are still registered. Unchecked, the open states would shift
    // and fade the square, and the nine restores would take away the caller's own scale.
    await expectNextDrawsRight()
    await host.deactivateExtension('bad')
  },
}

test.each(Object.entries(misbehaving))('an extension that %s harms neither the others nor the editor', async (_, misbehave) => {
  await misbehave()
  vi.useRealTimers()
  expect(registered()).toEqual(nothing)
  expect(host.getActiveExtensions()).toEqual([])
  await expectEditorSaves()
  await expectNextDrawsRight()
  // Counted again, since the well-behaved extension must have left nothing either.
  expect(registered()).toEqual(nothing)
})

test('while an extension is loaded and starts, the host\'s objects are empty for it; afterwards they are whole again', async () => {
  // Looks at both objects by listing, by the in operator and by direct access, so that a member
  // hidden from only one of these would show up.
  const look = `seen.push([appApi, wrenlow].map((object) => [Object.keys(object).length, 'saveProjectFile' in object, typeof object.saveProjectFile, typeof object.logEditorAction]))`
  await activate('curious', `
    ${look}
    export async function activate() { ${look}; await new Promise((resolve) => setTimeout(resolve, 10)); ${look} }`)
  const empty = [0, false, 'undefined', 'undefined']
  // Three looks: while the module is evaluated, when activate begins, and after it has waited, for
  // the objects must stay empty across an await.
  expect(seen).toEqual(Array(3).fill([empty, empty]))
  expect(typeof window.appApi!.saveProjectFile).toBe('function')
  expect(Object.keys(window.wrenlow!)).toEqual(['logEditorAction'])
})

test('what an extension has no permission for fails with the reason, and nothing is registered', async () => {
  const calls: [call: string, permission: ExtensionPermission, method: string][] = [
    ['registerRenderHook("final", () => {})', 'render', 'registerRenderHook'],
    ['registerCursorEffect(() => {})', 'cursor', 'registerCursorEffect'],
    ['registerFrame({ id: "a", label: "A", dataUrl: "data:," })', 'ui', 'registerFrame'],
    ['registerSettingsPanel({ id: "a", label: "A", fields: [] })', 'ui', 'registerSettingsPanel'],
    ['registerWallpaper({ id: "a", label: "A", file: "a.png" })', 'assets', 'registerWallpaper'],
    ['registerCursorStyle({ id: "a", label: "A", defaultImage: "a.png" })', 'assets', 'registerCursorStyle'],
    ['resolveAsset("a.png")', 'assets', 'resolveAsset'],
    ['playSound("a.mp3")', 'audio', 'playSound'],
    ['on("cursor:click", () => {})', 'cursor', 'on(cursor:click)'],
    ['on("playback:play", () => {})', 'timeline', 'on(playback:play)'],
    ['on("timeline:region-added", () => {})', 'timeline', 'on(timeline:region-added)'],
    ['on("export:start", () => {})', 'export', 'on(export:start)'],
  ]
  for (const [call, permission, method] of calls) {
    // Without a permission the call throws inside activate, so the whole activation rejects.
    // Comparing with an Error checks the entire message, where a string would only have to occur
    // in it.
    await expect(activate('denied', `export const activate = (api) => { api.${call} }`, []))
      .rejects.toThrow(new Error(`Extension 'denied' lacks '${permission}' permission required for ${method}()`))
    expect(registered()).toEqual(nothing)
    // The one named permission suffices for the call, and an event name outside the known groups
    // needs none.
    await activate('allowed', `export const activate = (api) => { api.${call}; api.on('its own', () => {}) }`, [permission])
    await host.deactivateExtension('allowed')
  }
})

test('an extension hears of events and settings, reads the scene in copies, and brings what the panels list', async () => {
  host.setCursorTelemetry([{ timeMs: 0, cx: 0, cy: 0.5, interactionType: 'click' }, { timeMs: 100, cx: 1, cy: 0.5 }])
  host.setVideoLayout({ maskRect: { x: 1, y: 2, width: 3, height: 4 }, canvasWidth: 160, canvasHeight: 90, borderRadius: 0, padding: 5 })
  const changes = vi.fn()
  host.onChange(changes)
  await activate('guide', `
    export function activate(api) {
      api.on('playback:play', () => { throw new Error('No luck') })
      const stop = api.on('playback:play', ({ timeMs }) => seen.push(timeMs))
      api.on('playback:pause', () => { stop(); stop() })
      api.onSettingChange((key, value) => seen.push([key, value, api.getAllSettings()]))
      api.registerFrame({ id: 'drawn', label: 'Drawn', file: 'unused.png', draw: (context, width, height) => seen.push([width, height]) })
      api.registerWallpaper({ id: 'sea', label: 'Sea', file: 'pictures/sea #1.jpg'.replace('#', '%23') })
      api.getVideoLayout().maskRect.x = 99
      seen.push(api.getCursorAt(50), api.getCursorAt(250).cx, api.getVideoLayout().maskRect.x, api.getCanvasDimensions(), api.resolveAsset('a/b.png'))
    }`, ['timeline', 'ui', 'assets'])
  // At 50 ms the position is halfway between the samples and the click comes from the earlier one;
  // at 250 ms the last sample holds, so cx is 1. The layout's x is still 1 although the extension
  // wrote 99 into its copy. Taking the entries out with splice leaves seen empty for the events
  // below.
  expect(seen.splice(0)).toEqual([
    [192, 108], { timeMs: 50, cx: 0.5, cy: 0.5, interactionType: 'click' }, 1, 1, { width: 160, height: 90 },
    expect.stringMatching(/^http.*\/extension-files\/guide\/[^/]+\/a\/b\.png$/),
  ])
  expect(host.getFrames()).toEqual([expect.objectContaining({ id: 'guide/drawn', filePath: expect.stringMatching(/^data:image\/png/) })])
  expect(host.getContributedWallpapers()).toEqual([expect.objectContaining({ resolvedUrl: 'file:///extensions/guide/pictures/sea%20%231.jpg' })])
  // The first listener throws and the second still hears 7. The pause then removes the second,
  // where stopping twice does no harm, so 8 is not heard.
  host.emitEvent({ type: 'playback:play', timeMs: 7 })
  host.emitEvent({ type: 'playback:pause' })
  host.emitEvent({ type: 'playback:play', timeMs: 8 })
  changes.mockClear()
  host.setExtensionSetting('guide', 'size', 3)
  // The callback already reads the new value through getAllSettings, because it is stored before
  // anyone is told.
  expect(seen).toEqual([7, ['size', 3, { size: 3 }]])
  expect(changes).toHaveBeenCalledOnce()
})

test('icons come when the first is drawn: what lacked them is drawn once more', async () => {
  const drawn = vi.fn()
  host.onChange(drawn)
  await activate('icons', `
    export const activate = (api) => api.registerFrame({ id: 'icons', label: 'Icons', draw: (context) =>
      ['Heart', 'HeartIcon', 'IconBase', 'No such icon'].forEach((name, place) => api.drawIcon(context, name, 20 + 40 * place, 50, 32, 'red', 'fill')) })`)
  // The first drawing finds no icons and only starts their loading, so the thumbnail is fetched
  // anew in each round until the redrawn one appears.
  await expect.poll(async () => {
    const picture = new Image()
    picture.src = host.getFrames()[0]!.thumbnailPath
    await picture.decode()
    const { ctx } = frameContext()
    // Widens the canvas to hold all four places. Drawing 30 higher moves the icons' centres from
    // 50 to 20, the row that is read.
    ctx.canvas.width = 192
    ctx.drawImage(picture, 0, -30)
    return [20, 60, 100, 140].map((x) => ctx.getImageData(x, 20, 1, 1).data[0])
  }).toEqual([255, 255, 0, 0])
  expect(drawn.mock.calls.length).toBeGreaterThan(2)
})

test('settings are written once a burst is over, or at once when the extension stops, and survive the page', async () => {
  const key = 'tavrix.extension-settings.v1'
  localStorage.setItem(key, JSON.stringify({ broken: [1], kept: { color: 'red' } }))
  await activate('kept', 'export const activate = () => {}')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const stored = () => JSON.parse(localStorage.getItem(key)!)
  host.setExtensionSetting('kept', 'size', 1)
  vi.advanceTimersByTime(400)
  host.setExtensionSetting('kept', 'size', 2)
  vi.advanceTimersByTime(400)
  // The second change came at 400 and restarted the delay of 500, so at 800 nothing is written
  // yet, and at 900 both changes are stored as one.
  expect(stored().kept).toEqual({ color: 'red' })
  vi.advanceTimersByTime(100)
  expect(stored()).toEqual({ broken: {}, kept: { color: 'red', size: 2 } })
  host.setExtensionSetting('kept', 'size', 3)
  await host.deactivateExtension('kept')
  // No time has passed since the last change, so a new host can find 3 only because stopping wrote
  // it at once.
  expect(new ExtensionHost().getExtensionSetting('kept', 'size')).toBe(3)
})
