/*
 * Drives a whole desktop on an X screen of its own: windows are opened through the desktop object,
 * real keys and clicks come from outside, and the outcome is read from the desktop, from the X
 * server or inside the page. One screen and one desktop with its page engine are started before
 * the tests and shared by most of them, while the windows are destroyed after each test. Tests
 * that need a missing display, a stuck engine or no window manager start their own. X server,
 * window manager and engine work at their own pace, so steps wait for a visible state, and fixed
 * pauses mostly give something unwanted the time to show itself.
 */
import { createHook } from 'node:async_hooks'
import { execFile, type ChildProcess } from 'node:child_process'
import { createHash } from 'node:crypto'
import { request } from 'node:http'
import { promisify } from 'node:util'
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { EnginePage } from '../desktop/x11/engine-page'
import type { DesktopWindow } from '../desktop'
import { XDisplay } from '../desktop/x11/x-display'
import { pause, TestScreen, waitFor } from './support/screen'
import { startTestDesktop, type TestDesktop } from './support/test-desktop'

let screen: TestScreen
let test1: TestDesktop

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1600, height: 900 })
  // The engine's fake devices provide a camera and a microphone on machines that have none. The
  // test of getUserMedia depends on them.
  test1 = await startTestDesktop(screen, ['--use-fake-device-for-media-stream'])
})
afterEach(() => {
  // Destroyed and not closed, because closing asks a window's guard, and several tests leave one
  // behind that answers false.
  for (const window of test1.desktop.windows()) window.destroy()
})
afterAll(async () => {
  await test1?.stop()
  await screen?.close()
})

/** Waits until the message box or menu that is open or will soon be hears keys. */
async function boxHasKeyboard(): Promise<void> {
  // Message boxes and menus are listed apart from the windows, so windows() would not find them.
  const box = await waitFor('the box', () => test1.desktop.boxes().find((one) => one.isVisible()))
  // A box can be visible before its page has the focus, and keys pressed in between would be lost.
  await waitFor('its keyboard', () => box.evaluate('document.hasFocus()'))
}

describe('windows', () => {
  test('stay hidden until they are shown, and come back where they were', async () => {
    const window = await test1.open({ bounds: { x: 200, y: 120, width: 600, height: 400 } })
    expect((await screen.describeWindow(window.systemId!)).visible).toBe(false)
    await waitFor('its own title', async () => (await screen.describeWindow(window.systemId!)).title === 'Window')
    // Hidden pages go on drawing, where a browser's would wait.
    await test1.run(window, 'new Promise((done) => { let left = 5; (function next() { left-- > 0 ? requestAnimationFrame(next) : done(0) })() })')

    window.show()
    await waitFor('the window', async () => (await screen.describeWindow(window.systemId!)).visible)
    await waitFor('its place', () => window.isFocused() && window.bounds().x === 200)
    expect(window.bounds()).toEqual({ x: 200, y: 120, width: 600, height: 400 })
    await waitFor('its picture', async () => await screen.colourAt(500, 300) === '#204060')

    // The X server's figure may differ from bounds() by the window's frame, so the test compares
    // two of its own figures: a move from 200 to 300 must add 100.
    const { x } = await screen.describeWindow(window.systemId!)
    window.setBounds({ x: 300 })
    await waitFor('its new place', async () => (await screen.describeWindow(window.systemId!)).x === x + 100)
    window.hide()
    await waitFor('the window to go', async () => !(await screen.describeWindow(window.systemId!)).visible)
    window.show()
    await waitFor('the window', async () => (await screen.describeWindow(window.systemId!)).visible)
    // A window manager may still shift a window after it is shown. The pause lets a wrong place
    // appear before the bounds are compared.
    await pause(200)
    expect(window.bounds()).toEqual({ x: 300, y: 120, width: 600, height: 400 })
  })

  test('report what the window manager does with them', async () => {
    const window = await test1.open()
    const events: string[] = []
    // Each event is noted together with its values, so "full-screen" with true becomes
    // "full-screen true".
    for (const event of ['minimized', 'restored', 'full-screen', 'focus', 'blur'] as const) window.on(event, (...values) => events.push([event, ...values].join(' ')))
    window.show()
    await waitFor('focus', () => window.isFocused())
    window.minimize()
    await waitFor('it to be minimised', () => window.isMinimized())
    expect(window.isVisible()).toBe(false)
    window.restore()
    await waitFor('it to come back', () => !window.isMinimized())
    await test1.run(window, 'void addEventListener("keydown", ({ key }) => (window.pressed = key))')
    // Focus in the window system does not yet mean that the page hears keys, so the key is pressed
    // anew until the page has noted it.
    await waitFor('its keyboard', async () => {
      await screen.press('a')
      return await test1.run(window, 'window.pressed') === 'a'
    })
    window.setFullScreen(true)
    // The size alone could change before the desktop has reported it, so both the full height of
    // 900 and the event are required.
    await waitFor('full screen', async () => (await screen.describeWindow(window.systemId!)).height === 900 && events.includes('full-screen true'))
    window.setFullScreen(false)
    await waitFor('the old size', () => window.bounds().height === 400)
    window.maximize()
    await waitFor('the largest size', () => window.isMaximized() && window.bounds().width === 1600)
    // Focus and blur are left out because their number depends on how the window manager goes
    // about its work. The others must come once each and in this order.
    expect(events.filter((event) => !/focus|blur/.test(event))).toEqual(['minimized', 'restored', 'full-screen true', 'full-screen false'])
  })

  test('a bar floats cut to its outline, takes no keyboard and lets clicks pass beside it', async () => {
    const below = await test1.open({ bounds: { x: 300, y: 200, width: 800, height: 500 } })
    below.show()
    await waitFor('focus', () => below.isFocused())
    const bar = await test1.open({ frame: false, alwaysOnTop: true, inTaskbar: false, focusable: false, resizable: false, bounds: { x: 500, y: 400, width: 400, height: 100 } })
    await test1.run(bar, 'document.body.style.background = "#c02020"; addEventListener("pointerdown", () => { window.clicks = (window.clicks ?? 0) + 1 })')
    await test1.run(below, 'addEventListener("pointerdown", () => { window.clicks = (window.clicks ?? 0) + 1 })')
    // A radius of 50 on a height of 100 makes both ends half circles. The point 504, 404 lies 4
    // pixels inside the bar's corner, about 65 from the circle's centre, and is therefore cut
    // away. The point 700, 450 is the bar's middle.
    bar.setOutline([{ x: 0, y: 0, width: 400, height: 100, radius: 50 }])
    bar.show({ focus: false })
    await waitFor('the bar', async () => await screen.colourAt(700, 450) === '#c02020')
    expect(bar.bounds()).toEqual({ x: 500, y: 400, width: 400, height: 100 })
    await waitFor('the window below beside it', async () => await screen.colourAt(504, 404) === '#204060')

    // One click goes to the corner that was cut off and one to the middle. The first has to reach
    // the window below.
    await screen.click(504, 404)
    await screen.click(700, 450)
    const clicks = () => Promise.all([below, bar].map((window) => test1.run(window, 'window.clicks')))
    await waitFor('both clicks', async () => (await clicks()).every(Boolean))
    await pause(200)
    // Exactly one each: a click that reached both windows would have counted twice after the
    // pause.
    expect(await clicks()).toEqual([1, 1])
    expect([below.isFocused(), bar.isFocused()]).toEqual([true, false])
    // Even when the window below is raised, the bar has to stay in front of it.
    below.raise()
    await pause(200)
    expect(await screen.colourAt(700, 450)).toBe('#c02020')
  })

  test('leave the keyboard and the front to whoever works in another one when they are clicked without a hand', async () => {
    // The windows overlap from x 400 to 800. The point 500, 400 lies in both, so its colour tells
    // which one is in front.
    const bounds = { x: 200, y: 200, width: 600, height: 400 }
    const [clicked, above] = await Promise.all([test1.open({ bounds }), test1.open({ bounds: { ...bounds, x: 400 } })])
    await test1.run(clicked, 'document.body.innerHTML = "<input style=position:fixed;inset:0>"; 0')
    // Shown one after the other, each waiting for focus, so that the second one surely ends up in
    // front and with the keyboard.
    for (const window of [clicked, above]) {
      window.show()
      await waitFor('focus', () => window.isFocused())
    }
    await test1.run(above, 'document.body.style.background = "#c02020"; addEventListener("keydown", ({ key }) => { window.keys = (window.keys ?? "") + key }); 0')
    await waitFor('the upper window', async () => await screen.colourAt(500, 400) === '#c02020')
    await waitFor('its keyboard', () => test1.run(above, 'document.hasFocus()'))
    // Not awaited yet: the keys go on arriving while the other window is clicked and written into.
    const typing = screen.type('typed on')
    // These clicks go straight into the page, past the pointer of the screen. The page takes them,
    // but its window must not come forward or draw the keyboard to itself.
    for (let click = 0; click < 3; click++) await clicked.input.click({ x: 50, y: 50 })
    await clicked.input.insertText('elsewhere')
    await typing
    await waitFor('every key', async () => await test1.run(above, 'window.keys') === 'typed on')
    // The text arrived in a window that has no keyboard in the window system, and the typing next
    // door lost no letter to it.
    expect(await test1.run(clicked, 'document.activeElement.value')).toBe('elsewhere')
    expect(above.isFocused()).toBe(true)
    await waitFor('the upper window again', async () => await screen.colourAt(500, 400) === '#c02020')

    // An explicit request for focus is the counterpart and must still work.
    clicked.focus()
    await waitFor('focus for who asks', () => clicked.isFocused())
  })

  test('keep their outline through changes of size, and take it from the marks in their page', async () => {
    // Asks the X server for the outline it really applies. The answer has the form width x height
    // + left + top, for example 400x100+0+120.
    const shape = async (window: DesktopWindow) => /shape extents:\s+(\S+)/.exec(await screen.tell('xwininfo', '-shape', '-id', String(window.systemId)))?.[1]
    const [bar, card] = await Promise.all([1, 2].map(() => test1.open({ frame: false, transparent: true, bounds: { x: 300, y: 300, width: 400, height: 100 } })))
    bar.show()
    for (let step = 0; step < 9; step++) {
      // The heights run 100, 160, 220 three times over, and the outline keeps to the lowest 100
      // pixels. The last step has a height of 220, so the outline must end up at 120 from the top.
      const height = 100 + step % 3 * 60
      bar.setBounds({ height })
      bar.setOutline([{ x: 0, y: height - 100, width: 400, height: 100, radius: 50 }])
      // Short enough that a new size is asked for while the last may still be on its way. An
      // outline that was cut for an older size would show in the end result.
      await pause(30)
    }
    await pause(300)
    expect(await shape(bar)).toBe('400x100+0+120')

    // Nobody calls setOutline here. The marked element is 200 by 50 with a margin of 10, and this
    // is the outline expected below.
    await test1.run(card, 'document.body.innerHTML = `<div id="card" data-window-outline style="margin:10px;width:200px;height:50px;border-radius:12px"></div>`; 0')
    card.show()
    await waitFor('the outline', async () => await shape(card) === '200x50+10+10')
    // An element with an id can be reached as a global of the page, here card. Its size changes
    // without any word to the host, and the outline has to follow.
    await test1.run(card, 'card.style.height = "80px"; 0')
    await waitFor('the new outline', async () => await shape(card) === '200x80+10+10')
  })

  test('a message box stands over its window, which waits and gets the keyboard back', async () => {
    const window = await test1.open({ bounds: { x: 200, y: 200, width: 800, height: 500 } })
    await test1.run(window, 'addEventListener("keydown", () => { window.keys = (window.keys ?? 0) + 1 })')
    window.show()
    await waitFor('focus', () => window.isFocused())
    // The promise gives the index of the chosen button, so it stays open until Return has been
    // pressed.
    const answer = test1.desktop.dialogs.message({ parent: window, message: 'Save?', buttons: ['Save', 'Cancel'], defaultButton: 0, cancelButton: 1 })
    const box = await waitFor('the box', async () => (await screen.findWindows('^Tavrix$')).find(({ visible }) => visible))
    // The box is on the screen by now, yet it does not count among the application's windows.
    expect(test1.desktop.windows()).toEqual([window])
    await waitFor('the box to have the keyboard', () => !window.isFocused())
    await boxHasKeyboard()
    // Return picks the default button, index 0, and so Save.
    await screen.press('Return')
    expect(await answer).toBe(0)
    await waitFor('focus', () => window.isFocused())
    // The window system gives the keyboard back before the engine hears that the page may have it.
    await waitFor('a key', async () => {
      await screen.press('a')
      return await test1.run(window, 'window.keys') !== undefined
    }, { everyMs: 300 })
    // The window begins at x 200, so the box lies to the right of its left edge and not in a
    // corner of the screen.
    expect(box.x).toBeGreaterThan(200)
  })

  test('a frameless window is dragged by the region that its page marks, not by the controls in it', async () => {
    const window = await test1.open({ frame: false, bounds: { x: 300, y: 300, width: 400, height: 200 } })
    await test1.run(window, `document.body.innerHTML = '<div data-window-drag style="height:100px"><button style="width:100px;height:50px">Press</button></div>'`)
    window.show()
    await waitFor('focus', () => window.isFocused())
    await waitFor('its picture', async () => await screen.colourAt(600, 350) === '#204060')
    // The drag starts in the marked strip, right of the button, and goes 100 to the right and 70
    // down: from 300, 300 to 400, 370.
    await screen.drag({ x: 600, y: 350 }, { x: 700, y: 420 })
    // The desktop knows where the window is to stand before it stands there.
    await waitFor('the new place', async () => {
      const { x, y } = await screen.describeWindow(window.systemId!)
      return x === 400 && y === 370
    })
    // The window now stands at 400, 370, so this drag starts 20 pixels into it both ways, on the
    // button. The window has to stay.
    await screen.drag({ x: 420, y: 390 }, { x: 600, y: 420 })
    await pause(300)
    expect(window.bounds()).toEqual({ x: 400, y: 370, width: 400, height: 200 })
  })

  test('a bar that is placed twice in a row has not been moved by anybody', async () => {
    const bar = await test1.open({ frame: false, transparent: true, bounds: { x: 200, y: 100, width: 300, height: 100 } })
    bar.show()
    const standsAt = (x: number) => waitFor(`the bar at ${x}`, async () => (await screen.describeWindow(bar.systemId!)).x === x)
    await standsAt(200)
    await pause(300)
    const seenAt: number[] = []
    // The listener is added after the bar has settled, so that its first placing does not count.
    bar.on('moved', () => seenAt.push(bar.bounds().x))
    // Both places are asked for while the window manager is held back. It then deals with 400 when
    // 600 is already wanted, and this late news must not be taken for a move by the user.
    await screen.withoutWindowManager(async () => {
      for (const x of [400, 600]) {
        bar.setBounds({ x })
        await pause(100)
      }
    })
    await standsAt(600)
    await pause(300)
    expect(seenAt).toEqual([])
    // This move does come from outside, and here bounds() has to follow it.
    await screen.tell('xdotool', 'windowmove', String(bar.systemId), '400', '100')
    await waitFor('its new place', () => bar.bounds().x === 400)
  })

  // Each case is a text for the title and an X request that another client sends against the
  // engine's inner window.
  test.each([
    ['hides the engine\'s window inside the one that holds it', (x: XDisplay, inner: number) => x.do('UnmapWindow', inner)],
    ['takes it out of there, as a window manager does that is late', (x: XDisplay, inner: number) => x.do('ReparentWindow', inner, x.root, 900, 500)],
  ])('are seen again when something %s', async (_, take) => {
    const window = await test1.open({ frame: false, transparent: true, bounds: { x: 300, y: 300, width: 400, height: 100 } })
    window.setOutline([{ x: 0, y: 0, width: 400, height: 100, radius: 50 }])
    window.show()
    await waitFor('the page', async () => await screen.colourAt(500, 350) === '#204060')
    // A connection of its own, so that for the X server the request comes from a stranger and not
    // from the desktop.
    const somebody = await XDisplay.open(screen.display)
    try {
      // Asks the server who sits in the outer window. The first child before the disturbance is
      // the engine's window, and the same id must be back afterwards.
      const held = async () => (await somebody.ask<{ children: number[] }>('QueryTree', window.systemId)).children
      const [inner] = await held()
      take(somebody, inner)
      // From here on the server has taken it away.
      await somebody.settled()
      await waitFor('the engine\'s window to come back', async () => (await held()).includes(inner) && (await screen.describeWindow(inner)).visible)
      // Being in its place again is not enough, because the page must also be drawn there.
      await waitFor('the page in it', async () => await screen.colourAt(500, 350) === '#204060')
    } finally {
      somebody.close()
    }
  })

  test('opened at the same moment each get their own page', async () => {
    // Four pages are under way together, and the engine may report them in another order. The
    // number in the query shows whether a window got somebody else's page.
    const windows = await Promise.all([1, 2, 3, 4].map((number) => test1.open({ query: `?number=${number}`, title: `Window ${number}` })))
    expect(await Promise.all(windows.map((window) => test1.run(window, 'location.search')))).toEqual(['?number=1', '?number=2', '?number=3', '?number=4'])
    for (const [index, window] of windows.entries()) {
      window.show()
      await waitFor('its own title', async () => (await screen.describeWindow(window.systemId!)).title === `Window ${index + 1}`)
    }
    // The list also keeps the order in which the windows were asked for.
    expect(test1.desktop.windows()).toEqual(windows)
  })

  test('pages have WebGL2, and nothing of the host but its two objects', async () => {
    const window = await test1.open()
    expect(await test1.run(window, '!!document.createElement("canvas").getContext("webgl2")')).toBe(true)
    // A fresh iframe has the browser's own globals. What the page has beyond them was added by the
    // host or the page itself. Names made of digits are passed over, since a window lists its
    // frames by number.
    expect(await test1.run(window, `(() => {
      const frame = document.body.appendChild(document.createElement('iframe'))
      const own = new Set(Object.getOwnPropertyNames(frame.contentWindow))
      frame.remove()
      return Object.getOwnPropertyNames(window).filter((name) => !own.has(name) && !/^\\d+$/.test(name))
    })()`)).toEqual(['appApi', 'wrenlow'])
  })
})

describe('closing', () => {
  test('asks the guard first, whoever closes the window', async () => {
    const window = await test1.open()
    // Handed out one by one: the first two requests are refused and the third is granted.
    const answers = [false, false, true]
    const guard = vi.fn(async () => {
      // The page must be able to save while the question is open.
      await test1.run(window, '1')
      return answers.shift()!
    })
    window.guardClose(guard)
    window.show()
    await waitFor('focus', () => window.isFocused())
    // By its answer the page has also heard of the guard.
    await window.whenResponsive()
    // Here the request comes from outside through the window system, and further down once from
    // the application's own close(). Both have to ask the guard.
    await screen.closeWindow(window.systemId!)
    // Waits for the guard's settled answer and not just for the call, since the next request is to
    // come when the first question is over.
    await waitFor('the first question', () => guard.mock.settledResults.length === 1 && guard.mock.settledResults[0].type === 'fulfilled')
    await pause(300)
    window.close()
    await waitFor('the second question', () => guard.mock.settledResults[1]?.type === 'fulfilled')
    // Time for a window to go that should not. Only then does it mean something that it is still
    // there.
    await pause(300)
    expect(window.isGone()).toBe(false)
    expect((await screen.describeWindow(window.systemId!)).visible).toBe(true)
    const lastClosed = vi.fn()
    // Registered before the close that counts, or the event could pass unheard.
    test1.desktop.onLastWindowClosed(lastClosed)
    await screen.closeWindow(window.systemId!)
    await waitFor('the window to close', () => window.isGone())
    expect(guard).toHaveBeenCalledTimes(3)
    await waitFor('the end of the last window', () => lastClosed.mock.calls.length === 1)
  })

  test('a guarded page may load itself anew, and is guarded again afterwards', async () => {
    const window = await test1.open()
    // A guard may answer directly as well as through a promise. This one would refuse each close.
    const guard = vi.fn(() => false)
    window.guardClose(guard)
    // The listener is set before the reload begins, so the event cannot be missed.
    const loaded = new Promise<void>((done) => window.on('loaded', done))
    // The reload waits 50 ms so that this call can still be answered by the old page. The mark on
    // window goes with that page, which is how the new one is told apart.
    await test1.run(window, 'window.old = true; setTimeout(() => location.reload(), 50); 0')
    // A question asked while the pages change may stay unanswered for long. After half a second
    // the race gives up, and waitFor asks again.
    await waitFor('the new page', async () => await Promise.race([test1.run(window, 'window.old === undefined'), pause(500)]))
    expect(guard).not.toHaveBeenCalled()
    window.show()
    await waitFor('focus', () => window.isFocused())
    await loaded
    // The new page has to hear of the guard too. Its answer shows that it is far enough for the
    // close to be tried.
    await window.whenResponsive()
    await screen.closeWindow(window.systemId!)
    await waitFor('the question', () => guard.mock.calls.length === 1)
    expect(window.isGone()).toBe(false)
  })

  test('a window without a guard just closes, and a destroyed one asks nobody', async () => {
    const [one, two] = await Promise.all([test1.open(), test1.open()])
    const guard = vi.fn(() => false)
    // This guard refuses, yet the window goes: destroy() passes the guard by, and that is what
    // afterEach builds on.
    two.guardClose(guard)
    one.close()
    two.destroy()
    await waitFor('both to close', () => test1.desktop.windows().length === 0)
    expect(guard).not.toHaveBeenCalled()
  })

  test('a page that crashes and an engine that is killed are reported, and new windows open afterwards', async () => {
    const window = await test1.open()
    const crashed = vi.fn()
    const closed = vi.fn()
    window.on('crashed', crashed)
    window.on('closed', closed)
    // The page object is not part of the window's public type, so the cast reaches inside to send
    // the engine's own crash command.
    const inside = window as unknown as { page: EnginePage }
    // The crash can fail the call that caused it, so the rejection is swallowed.
    inside.page.call('Page.crash').catch(() => {})
    await waitFor('the crash', () => crashed.mock.calls.length === 1)
    // A crashed page leaves its window in place, and a reload brings the page back to life.
    window.reload()
    await window.whenLoaded()
    expect(await test1.run(window, '1 + 1')).toBe(2)

    const engine = await (test1.desktop as unknown as { engine: Promise<{ process: { pid: number } }> }).engine
    // Now the whole engine dies, and the window goes with it. The next open() has to start another
    // engine, which later tests use as well.
    process.kill(engine.process.pid, 'SIGKILL')
    await waitFor('the end of the window', () => closed.mock.calls.length === 1)
    const next = await test1.open()
    expect(await test1.run(next, '2 + 2')).toBe(4)
  })
})

describe('pages', () => {
  test('may not open windows or leave; outside addresses go to the user\'s browser', async () => {
    // The spy keeps addresses from really being opened and records them for counting.
    const opened = vi.spyOn(test1.desktop.system, 'openUrl').mockResolvedValue()
    const window = await test1.open()
    window.show()
    await waitFor('focus', () => window.isFocused())
    // Five ways out of a page: a new window, a change of location, a link with a target, a plain
    // link and a click with Ctrl. Each address ends in its index, so each can be told apart. The
    // third one creates the link that the last two use, so the order matters.
    for (const [index, code] of [
      'window.open("https://example.com/0")',
      'location.href = "https://example.com/1"',
      'document.body.innerHTML = `<a id="a" target="_blank" href="https://example.com/2">out</a>`; a.click()',
      'a.target = ""; a.href = "https://example.com/3"; a.click()',
      'a.href = "https://example.com/4"; a.dispatchEvent(new MouseEvent("click", { ctrlKey: true, bubbles: true, cancelable: true }))',
    ].entries()) {
      // The trailing 0 makes the result a plain number, where the code itself might give something
      // that cannot be sent back.
      await test1.run(window, `${code}; 0`)
      await waitFor(`address ${index}`, () => opened.mock.calls.some(([url]) => url === `https://example.com/${index}`))
    }
    // A local file, a page of the same origin, a mail address and a script: none of them may open
    // a window or go to the user's browser.
    for (const code of ['window.open("file:///etc/passwd")', 'window.open("/inside")', 'location.href = "mailto:a@example.com"', 'window.open("javascript:1")']) await test1.run(window, `${code}; 0`)
    await pause(500)
    // The count is still that of the five web addresses, so the four others were dropped.
    expect(opened).toHaveBeenCalledTimes(5)
    expect(test1.desktop.windows()).toHaveLength(1)
    // The page itself has not moved, in spite of the attempts to change its location.
    expect(await test1.run(window, 'location.href')).toBe(`${test1.origin}/`)
    // The pattern matches any title that is not empty. Small helper windows are left out by their
    // width.
    expect((await screen.findWindows('.')).filter(({ visible, width }) => visible && width > 300)).toHaveLength(1)
    opened.mockRestore()
  })

  test('show none of the browser beneath them: its keys do nothing, and a text field has the menu of one', async () => {
    const window = await test1.open({ bounds: { x: 200, y: 200, width: 600, height: 400 } })
    await test1.run(window, `document.body.innerHTML = '<input value="word" style="position:fixed;inset:0;font-size:40px">'
      window.blurs = 0; document.querySelector('input').addEventListener('blur', () => window.blurs++)`)
    window.show()
    await waitFor('focus', () => window.isFocused())
    const { x, y, width, height } = await screen.describeWindow(window.systemId!)
    await screen.click(x + width / 2, y + height / 2)
    // The first word of each line of wmctrl -l is the window's id.
    const openWindows = async () => (await screen.tell('wmctrl', '-l')).trim().split('\n').map((line) => line.split(' ')[0])
    // The last test's windows may still be on their way out.
    const before = await openWindows()
    const opened: string[] = []
    // The engine's own messages tell of pages that open and vanish again between two looks at the
    // list of windows.
    const { pipe } = await (test1.desktop as unknown as { engine: Promise<{ pipe: { on(session: string, listener: (event: string) => void): () => void } }> }).engine
    const release = pipe.on('', (event) => { if (event === 'Target.attachedToTarget') opened.push(event) })
    const guard = vi.fn(() => false)
    window.guardClose(guard)
    // Keys that mean something in a browser: task manager, developer tools, new window, help,
    // clearing data and reloading.
    await screen.press('shift+Escape', 'ctrl+shift+i', 'ctrl+shift+c', 'F12', 'ctrl+n', 'F1', 'ctrl+shift+Delete', 'XF86Reload', 'ctrl+XF86Reload')
    await pause(1000)
    release()
    expect(opened, 'Pages that come and go at once').toEqual([])
    expect(guard, 'Loaded anew, the page would go').not.toHaveBeenCalled()
    // Only ids that were not there before count, so a window of the last test that is slow to go
    // does no harm.
    expect((await openWindows()).filter((id) => !before.includes(id))).toEqual([])

    // Opens the field's menu with a right click in its middle, walks to an entry with the given
    // keys and takes it with Return. It ends when the window has the focus back, so the next call
    // can begin.
    const choose = async (...keys: string[]) => {
      await screen.tell('xdotool', 'mousemove', String(x + width / 2), String(y + height / 2), 'click', '3')
      await boxHasKeyboard()
      await screen.press(...keys, 'Return')
      await waitFor('the page', () => window.isFocused())
    }
    const text = () => test1.run<string>(window, 'document.querySelector("input").value')
    // From the top, Up goes round to the last entry, which selects everything: the four letters of
    // "word".
    await choose('Up')
    await waitFor('the selection', () => test1.run(window, '(({ selectionStart, selectionEnd }) => selectionEnd - selectionStart === 4)(document.querySelector("input"))'))
    // With a selection, the first entry that can be used is Cut. It empties the field and puts
    // "word" on the clipboard for the two pastes that follow.
    await choose('Down')
    await waitFor('the cut', async () => await text() === '')
    // Nothing is selected now, so that pasting comes first.
    await choose('Down')
    await waitFor('the first paste', async () => await text() === 'word')
    // Nothing is selected after the first paste, so the second adds to the text and does not
    // replace it.
    await choose('Down')
    await waitFor('the paste', async () => await text() === 'wordword')
    // The menu took the keyboard four times, but the field must not notice, since pages often act
    // on a blur.
    expect(await test1.run(window, 'window.blurs')).toBe(0)
  })

  test('keep their size when the wheel is turned with Ctrl, from the first turn on', async () => {
    const window = await test1.open({ bounds: { x: 200, y: 200, width: 600, height: 400 } })
    window.show()
    await waitFor('focus', () => window.isFocused())
    // Zooming changes innerWidth, because it counts in the page's own pixels: at 110 % a window of
    // 600 would report about 545.
    const width = () => test1.run<number>(window, 'innerWidth')
    /** Chromium 150 passes over what is turned within a quarter of a second after a window has come. */
    const hearsWheel = async (run: (code: string) => Promise<unknown>, x: number, y: number) => {
      // The caller passes in how code is run, since windows and boxes are reached in different
      // ways. The wheel is turned without Ctrl until the page has heard it, so that the real trial
      // cannot pass just because the turn was lost.
      await run('addEventListener("wheel", () => { window.hearsWheel = true }); 0')
      await waitFor('the wheel in the page', async () => {
        await screen.tell('xdotool', 'mousemove', `${x}`, `${y}`, 'click', '4')
        return await run('window.hearsWheel === true')
      // Turns that follow one another at once all go where the first one went.
      }, { everyMs: 700 })
    }
    // Two turns with Ctrl held, 0.3 seconds apart. The first sleep lets the pointer arrive, and
    // the last click comes before Ctrl is let go.
    const turn = (x: number, y: number) => screen.tell('xdotool', 'mousemove', `${x}`, `${y}`, 'sleep', '0.1', 'keydown', 'ctrl', 'click', '4', 'sleep', '0.3', 'click', '4', 'keyup', 'ctrl')
    const { width: before } = await screen.describeWindow(window.systemId!)
    // The page starts out unzoomed: its width equals the one that the X server reports.
    await waitFor('its size in the page', async () => await width() === before)
    await hearsWheel((code) => test1.run(window, code), 500, 400)
    await turn(500, 400)
    await pause(300)
    expect(await width()).toBe(before)

    const answer = test1.desktop.dialogs.message({ title: 'Sized', message: 'As large as before?', buttons: ['Yes'], parent: window })
    await boxHasKeyboard()
    const box = await screen.describeWindow(test1.desktop.boxes()[0].systemId!)
    // The same trial over a message box, which is a page too. Zooming there must not carry over to
    // the window's page either, so its width is read again.
    await hearsWheel((code) => test1.desktop.boxes()[0].evaluate(code), box.x + 50, box.y + 20)
    await turn(box.x + 50, box.y + 20)
    await pause(300)
    expect(await width()).toBe(before)
    // Taking the box away ends the question, and awaiting the answer leaves nothing open for the
    // next test.
    test1.desktop.boxes()[0].destroy()
    await answer
  })

  test('get camera and microphone without a question, and nothing else', async () => {
    const window = await test1.open()
    // The states are asked for without using the devices. The two that are denied are refused at
    // once, without a prompt that would stay open.
    const states = await test1.run(window, `Promise.all(['camera', 'microphone', 'geolocation', 'notifications'].map((name) => navigator.permissions.query({ name }).then(({ state }) => state)))`)
    expect(states).toEqual(['granted', 'granted', 'denied', 'denied'])
    expect(await test1.run(window, `navigator.mediaDevices.getUserMedia({ audio: true, video: true }).then((stream) => stream.getTracks().map(({ kind, readyState }) => kind + ' ' + readyState).sort())`))
      .toEqual(['audio live', 'video live'])
  })

  test('send 200 batches of 2 MiB for two sessions, 8 in flight each, whole and in order', async () => {
    const window = await test1.open()
    const received: Record<string, string[]> = { a: [], b: [] }
    // Each batch is hashed when it arrives, so 800 MiB need not be kept. The reply carries the
    // request's number, by which the page knows which of its eight open calls is done.
    const release = test1.desktop.pages.listen('native-video-export-write-frames-async', (page, write) => {
      const { sessionId, requestId, frameDataList } = write as { sessionId: string; requestId: number; frameDataList: Uint8Array[] }
      // The page sends each batch as two pieces, 1000 bytes and the rest. Hashed one after the
      // other, they give the sum of the whole batch.
      received[sessionId].push(createHash('md5').update(frameDataList[0]).update(frameDataList[1]).digest('hex'))
      page.send('native-video-export-write-frame-result', { sessionId, requestId, success: true })
    })
    const batch = 2 * 1024 * 1024
    const startMs = performance.now()
    // Eight workers for each session share one counter. It is read and raised with no await in
    // between, so no two take the same number. The number stands in the first four bytes and the
    // rest is filled by number and seed, so a lost, mixed or swapped batch changes its sum. Both
    // pieces are views of one buffer, so their offsets have to be respected.
    const results = await test1.run(window, `(async () => {
      const send = async (session, seed) => {
        let next = 0, done = 0
        const worker = async () => {
          while (next < 200) {
            const bytes = new Uint8Array(${batch}).fill((next + seed) % 251)
            new DataView(bytes.buffer).setUint32(0, next++)
            const { success } = await appApi.nativeVideoExportWriteFrames(session, [bytes.subarray(0, 1000), bytes.subarray(1000)])
            if (success) done++
          }
        }
        await Promise.all(Array.from({ length: 8 }, worker))
        return done
      }
      return Promise.all([send('a', 1), send('b', 7)])
    })()`)
    // Two sessions of 200 batches with 2 MiB each make 800 MiB.
    console.log(`800 MiB from page to host: ${Math.round(800 / (performance.now() - startMs) * 1000)} MiB/s`)
    release()
    expect(results).toEqual([200, 200])
    for (const [session, seed] of [['a', 1], ['b', 7]] as const) {
      // The same batches are built anew on this side. DataView writes the highest byte first
      // unless told otherwise, hence the big-endian number. For session a, batch 3 is filled with
      // 4. Comparing the lists as a whole also checks the order.
      const expected = Array.from({ length: 200 }, (_, index) => {
        const bytes = Buffer.alloc(batch, (index + seed) % 251)
        bytes.writeUInt32BE(index)
        return createHash('md5').update(bytes).digest('hex')
      })
      expect(received[session]).toEqual(expected)
    }
  })

  test('get answers, refusals by name, settings at once, and events that came before they listened', async () => {
    const window = await test1.open()
    // The releases are kept and called at the end, because the desktop is shared and later tests
    // must not get these answers.
    const releases = [
      test1.desktop.pages.answer('read-local-file', (_page, path) => ({ success: true, path, data: new Uint8Array([1, 2, 3]) })),
      test1.desktop.pages.answer('get-platform', () => { throw new Error('No platform today') }),
      test1.desktop.pages.answerSync('app-settings:get', (_page, key) => ({ success: key !== 'broken', value: key === 'false' ? false : undefined })),
    ]
    expect(await test1.run(window, 'appApi.readLocalFile("/ü")')).toEqual({ success: true, path: '/ü', data: new Uint8Array([1, 2, 3]) })
    await expect(test1.run(window, 'appApi.getPlatform()')).rejects.toThrow('No platform today')
    // Nobody answers this channel here, and the refusal has to name it.
    await expect(test1.run(window, 'appApi.hideOsCursor()')).rejects.toThrow('hide-cursor')
    // The value false must survive as it is, while a missing value and a failed read both come out
    // as null.
    expect(await test1.run(window, '["false", "missing", "broken"].map(appApi.getAppSetting)')).toEqual([false, null, null])
    // There is no answer for setting a value either. As a synchronous call it returns false and
    // does not throw.
    expect(await test1.run(window, 'appApi.setAppSetting("a", 1)')).toBe(false)

    // Sent before the page listens. Of the two countdown ticks the later one is kept, so 3 is gone
    // and 2 arrives, while the narration text is not kept at all.
    for (const count of [3, 2]) window.send('countdown-tick', count)
    window.send('narration-progress', 'old')
    await pause(100)
    expect(await test1.run(window, `new Promise((done) => {
      const heard = []
      appApi.onNarrationProgress((text) => heard.push(text))
      appApi.onCountdownTick((count) => heard.push(count))
      setTimeout(() => done(heard), 200)
    })`)).toEqual([2])
    for (const release of releases) release()
  })

  test('are the only ones who reach the host', async () => {
    const window = await test1.open()
    // As long as a hexadecimal secret of 32 bytes, but not the one that the page was given.
    const secret = 'f'.repeat(64)
    // Plays a program outside the page that posts to the same address as the page does. The body
    // is read to its end and dropped, as the status code is all that counts.
    const status = (headers: Record<string, string>) => new Promise((done) => {
      request(`${test1.origin}/~page/sync`, { method: 'POST', headers }, (response) => done(response.resume().statusCode)).end('[["app-settings:get","a"],[]]')
    })
    expect(await status({})).toBe(403)
    expect(await status({ 'x-page-secret': secret, origin: test1.origin })).toBe(403)
    // The secret travels as the second subprotocol, since a page cannot add headers of its own to
    // a WebSocket. Success and failure both come back as text.
    const connect = (protocols: string[], origin: string) => new Promise((done) => {
      const socket = new WebSocket(`${test1.origin.replace('http', 'ws')}/~page/line`, protocols, { origin })
      socket.on('open', () => done('open')).on('error', (error) => done(error.message))
    })
    expect(await connect(['page-line', secret], test1.origin)).toContain('403')
    // The right secret from a page of another origin is no good either.
    const admitted = (test1.desktop.pages as unknown as { pages: Map<DesktopWindow, { secret: string }> }).pages.get(window)!.secret
    expect(await connect(['page-line', admitted], 'http://evil.example')).toContain('403')
    expect(await status({ 'x-page-secret': admitted, origin: 'http://evil.example' })).toBe(403)
  })

  test('go on where they were when their socket breaks', async () => {
    const window = await test1.open()
    let asked = 0
    // The 20 ms keep an answer on its way for most of the time, so a cut is likely to strike in
    // the middle of a call.
    const release = test1.desktop.pages.answer('get-platform', async () => {
      asked++
      await pause(20)
      return asked
    })
    // Sixty calls in a row take at least 1.2 seconds, and the four cuts come about 250, 500, 750
    // and 1000 ms after the start, while the page is still asking.
    const answers = test1.run<number[]>(window, `(async () => { const all = []; for (let i = 0; i < 60; i++) all.push(await appApi.getPlatform()); return all })()`)
    const pages = (test1.desktop.pages as unknown as { pages: Map<DesktopWindow, { socket: { terminate(): void } | null }> }).pages
    for (let cut = 0; cut < 4; cut++) {
      await pause(250)
      pages.get(window)!.socket?.terminate()
    }
    // The answers must be 1 to 60 without a gap. A question that was lost would leave the page
    // waiting, and one that was handled twice would skip a number.
    expect(await answers).toEqual(Array.from({ length: 60 }, (_, index) => index + 1))
    release()
  })
})

test('a question to a screen that has gone is answered as such', async () => {
  // A screen of its own, since the test takes it away and the shared one is still needed.
  const leaving = await TestScreen.open({ windowManager: false })
  const [asking, holding] = await Promise.all([XDisplay.open(leaving.display), XDisplay.open(leaving.display)])
  // Nobody else is served from here on.
  holding.do('GrabServer')
  await holding.settled()
  // The expectation is attached before the screen closes, so that the rejection finds somebody to
  // handle it.
  const question = expect(asking.geometry(asking.root)).rejects.toThrow('The connection to the display has ended')
  await leaving.close()
  await question
  // A question asked after the end must fail too, and not wait for an answer that cannot come.
  await expect(asking.geometry(asking.root)).rejects.toThrow('The connection to the display has ended')
})

test('the host is idle when nothing happens', async () => {
  const window = await test1.open()
  window.show()
  let calls = 0
  // The hook runs before each asynchronous callback in this process, so the counter sees timers,
  // sockets and promises alike.
  const counter = createHook({ before: () => void calls++ }).enable()
  // Now and then the engine or the test runner has a word to say. Whatever polls leaves no such pause.
  await waitFor('three seconds of rest', async () => {
    // Each try starts from zero. A timer that polls twice a second would come to six calls in
    // three seconds and never get below five.
    calls = 0
    await pause(3000)
    return calls < 5
  })
  counter.disable()
})

test('a page engine that is stuck is ended a few seconds after the desktop', async () => {
  const stuck = await startTestDesktop(screen)
  await stuck.open()
  const engine = await (stuck.desktop as unknown as { engine: Promise<{ process: ChildProcess }> }).engine
  // A stopped process can neither answer nor act on a polite request to end. SIGKILL works on it
  // nonetheless, and the desktop's stop has to go that far.
  engine.process.kill('SIGSTOP')
  await stuck.stop()
  expect(engine.process.signalCode).toBe('SIGKILL')
})

test('a machine without a screen gets one of its own, which others cannot look at and which goes with the desktop', async () => {
  // Keeps the message off the test's output and records it, because the number of the new display
  // is read from it below.
  const said = vi.spyOn(console, 'log').mockImplementation(() => {})
  // Undefined removes the variables, so the desktop finds no screen to use.
  for (const name of ['DISPLAY', 'WAYLAND_DISPLAY', 'XAUTHORITY']) vi.stubEnv(name, undefined)
  const alone = await startTestDesktop(null)
  const window = await alone.open()
  window.show()
  await waitFor('its size in the page', async () => await alone.run(window, 'innerWidth') === 600)
  expect(alone.desktop.displays.primary().bounds).toEqual({ x: 0, y: 0, width: 1920, height: 1080 })
  const display = /virtual one, display (:\d+)/.exec(String(said.mock.calls[0]))![1]
  // Runs xdpyinfo with the given environment: it succeeds where the display lets it in and rejects
  // where not.
  const look = (environment: NodeJS.ProcessEnv) => promisify(execFile)('xdpyinfo', [], { env: environment })
  // Whatever looks for a screen finds this one; without the desktop's word nobody gets in.
  expect((await look(process.env)).stdout).toContain(`name of display:    ${display}`)
  // An empty authority file holds no key to the display, so the X server turns the caller away.
  await expect(look({ ...process.env, XAUTHORITY: '/dev/null' })).rejects.toThrow('Authorization required')
  // Read while the desktop runs, because the path is still needed to look for the process after
  // the stop.
  const cookie = process.env.XAUTHORITY!
  // By its process: another screen may take the number at once.
  const isThere = async () => (await promisify(execFile)('pgrep', ['-f', `Xvfb.*${cookie}`])).stdout !== ''
  // This shows that the pattern finds the process at all. Without it, the failure to find it later
  // would prove little.
  expect(await isThere()).toBe(true)
  await alone.stop()
  // Checked before the stubs are undone, because that would put the old value back and hide what
  // the desktop left behind.
  expect(process.env.DISPLAY).toBeUndefined()
  // pgrep ends with an error code when nothing matches, so the rejection means that the screen's
  // process is gone.
  await expect(isThere()).rejects.toThrow()
  vi.unstubAllEnvs()
  said.mockRestore()
})

describe('without a window manager', () => {
  let bare: TestScreen
  let test2: TestDesktop
  // The desktop needs its screen to be there first, and they are taken down in the opposite order.
  beforeAll(async () => {
    bare = await TestScreen.open({ width: 1280, height: 720, windowManager: false })
    test2 = await startTestDesktop(bare)
  })
  afterAll(async () => {
    await test2?.stop()
    await bare?.close()
  })

  test('windows show, take the keyboard, fill the screen and go back', async () => {
    const window = await test2.open({ bounds: { x: 100, y: 50, width: 600, height: 400 } })
    expect((await bare.describeWindow(window.systemId!)).visible).toBe(false)
    window.show()
    await waitFor('focus', () => window.isFocused())
    // Nobody puts a frame around the window here, so the X server's figures must be the very ones
    // that were asked for.
    expect(await bare.describeWindow(window.systemId!)).toMatchObject({ x: 100, y: 50, width: 600, height: 400, visible: true })
    window.maximize()
    // With no window manager to ask, the desktop itself has to give the window the whole width of
    // 1280.
    await waitFor('the whole screen', async () => (await bare.describeWindow(window.systemId!)).width === 1280)
    window.restore()
    await waitFor('the old place', async () => (await bare.describeWindow(window.systemId!)).x === 100)
    window.minimize()
    await waitFor('it to go', async () => !(await bare.describeWindow(window.systemId!)).visible)
    expect(window.isMinimized()).toBe(true)
    // The same call that undid the maximising also has to bring back a minimised window.
    window.restore()
    await waitFor('it to come back', async () => (await bare.describeWindow(window.systemId!)).visible)
    window.close()
    await waitFor('it to close', () => window.isGone())
  })

  test('a screen that changes its size is reported', async () => {
    const changed = vi.fn()
    test2.desktop.displays.onChange(changed)
    // A mode is a name, a pixel clock in MHz and four timings each for width and height, here
    // without any blanking. It has to be defined, then added to the output and then chosen, in
    // this order.
    await bare.tell('xrandr', '--newmode', 'small', '10', '800', '800', '800', '800', '600', '600', '600', '600')
    await bare.tell('xrandr', '--addmode', 'screen', 'small')
    await bare.tell('xrandr', '--output', 'screen', '--mode', 'small')
    await waitFor('the report', () => changed.mock.calls.length > 0)
    expect(changed).toHaveBeenCalledWith('metrics')
    // No panel takes a strip of this screen, so the work area is as large as the screen itself.
    expect(test2.desktop.displays.primary()).toMatchObject({ bounds: { width: 800, height: 600 }, workArea: { width: 800, height: 600 } })
  })
})
