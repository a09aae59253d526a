// What the desktop layer takes from the user's desktop: dialogs, tray, notices, keyring, links. With real keys and
// clicks, and with the programs that real desktops run for them.

import { spawn, type ChildProcess } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { Variant, interface as service, sessionBus, type MessageBus } from 'dbus-next'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { createSystem, type SystemServices } from '../desktop/x11/system/index'
import { pause, TestScreen, waitFor } from './support/screen'

const icons = join(import.meta.dirname, '..', 'public', 'app-icons')
const icon = join(icons, 'tavrix-32.png')
let screen: TestScreen
let folder: string
/**
 * What run starts is kept here, and the keyring daemon is added by hand, so that afterAll can end
 * them before it closes their screen.
 */
const programs: ChildProcess[] = []

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  folder = mkdtempSync(join(tmpdir(), 'tavrix-system-'))
})
afterAll(async () => {
  for (const program of programs) program.kill()
  await screen.close()
  rmSync(folder, { recursive: true, force: true })
})

/**
 * Standard output is a pipe because the bus daemon reports its address there.
 */
function run(program: string, ...args: string[]): ChildProcess {
  const child = spawn(program, args, { env: { ...screen.environment }, stdio: ['ignore', 'pipe', 'ignore'] })
  programs.push(child)
  return child
}

/**
 * The given options come last and win over the defaults, so a test can swap the data directory or
 * the documents.
 */
const start = (options: Partial<Parameters<typeof createSystem>[0]> = {}) =>
  createSystem({ name: 'Tavrix', userDataDir: folder, display: screen.display, ...options })

/** Waits for a dialog that takes keys. */
async function dialogOpens(title: string): Promise<void> {
  // The title goes into a regular expression unescaped, so a title passed here must not contain
  // characters that mean something there.
  const window = await waitFor(`the dialog "${title}"`, async () => (await screen.findWindows(`^${title}$`)).find(({ visible }) => visible))
  // The X server reports 0 for no focus and 1 for focus that follows the pointer. A number above 1
  // is therefore a real window that holds the keyboard.
  await waitFor('its focus', async () => {
    await screen.tell('xdotool', 'windowactivate', '--sync', String(window.id))
    return Number(await screen.tell('xdotool', 'getwindowfocus')) > 1
  })
}

/** Files that come into the list after Ctrl+A are not chosen by it. Where it is full, choosing none and all shows. */
async function listIsFull(): Promise<void> {
  // One frame of the screen as an MD5 sum, without the mouse pointer, so that two looks can be
  // compared as short strings.
  const look = () => screen.tell('ffmpeg', '-loglevel', 'error', '-f', 'x11grab', '-draw_mouse', '0', '-i', screen.display, '-frames:v', '1', '-f', 'md5', '-')
  // Presses the key and takes pictures 100 ms apart until two in a row are equal, so what comes
  // back is the state at rest.
  const after = async (key: string) => {
    await screen.press(key)
    // Buttons fade from one state to the next, and are a little further in each picture.
    for (let before = '', now = ''; ; before = now) {
      await pause(100)
      now = await look()
      if (now === before) return now
    }
  }
  await waitFor('the files in the list', async () => {
    const [none, all] = [await after('ctrl+shift+a'), await after('ctrl+a')]
    // The round is repeated and must give the same two pictures. A file that came in meanwhile
    // changes one of them, and the wait starts over. Ctrl+A comes last on purpose: the caller
    // presses Return next and relies on the files still being selected.
    return none !== all && (await after('ctrl+shift+a')) === none && (await after('ctrl+a')) === all
  })
}

/** Presses Return until it is heard: while a dialog still reads its folder, it takes no answer. */
async function confirm<Answer>(dialog: Promise<Answer>): Promise<Answer> {
  // Turned into true because the answer itself may be null, which waitFor would take for nothing
  // yet.
  const answered = dialog.then(() => true)
  await waitFor('the answer', async () => {
    await screen.press('Return')
    // When a second passes without an answer, the race ends with nothing and the next round
    // presses Return again.
    return Promise.race([answered, pause(1000)])
  })
  return dialog
}

describe('without a session bus', () => {
  let services: SystemServices
  // The variables are set before the services start and are put back after these have stopped, so
  // that the services see one environment throughout.
  beforeAll(() => {
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '')
    vi.stubEnv('XDG_RUNTIME_DIR', folder)
    // As in containers, services and sessions from afar.
    for (const name of ['LC_ALL', 'LC_CTYPE', 'LANG']) vi.stubEnv(name, undefined)
    services = start()
  })
  afterAll(async () => {
    await services.stop()
    vi.unstubAllEnvs()
  })

  test('files and folders are picked and named by keys, and a dismissal picks nothing', async () => {
    const takes = join(folder, 'my takes')
    mkdirSync(takes)
    // An upper-case extension and an umlaut, a dollar sign with a space, and one file that the
    // filter has to keep out.
    for (const name of ['Öne.MP4', 'two $HOME.mp4', 'notes.txt']) writeFileSync(join(takes, name), '')
    const filters = [{ name: 'Videos | clips', extensions: ['mp4'] }]

    // The promise is kept without awaiting it, because it settles when the keys below have
    // answered the dialog.
    const several = services.dialogs.open({ title: 'Pick takes', pick: 'files', folder: takes, filters })
    await dialogOpens('Pick takes')
    await listIsFull()
    await screen.press('Return')
    // The order in which the dialog names the files does not matter, hence the sort. It goes by
    // character codes, so "t" comes before "Ö". The text file is missing although Ctrl+A took the
    // whole list.
    expect((await several)?.sort()).toEqual([join(takes, 'two $HOME.mp4'), join(takes, 'Öne.MP4')])

    const place = services.dialogs.open({ title: 'Pick a folder', pick: 'folder', folder: takes })
    await dialogOpens('Pick a folder')
    expect(await confirm(place)).toEqual([takes])

    const target = services.dialogs.save({ title: 'Save as', path: join(takes, 'Schöne "Aufnahme".mp4'), filters })
    await dialogOpens('Save as')
    expect(await confirm(target)).toBe(join(takes, 'Schöne "Aufnahme".mp4'))

    const nothing = services.dialogs.open({ title: 'Pick one', pick: 'file' })
    await dialogOpens('Pick one')
    await screen.press('Escape')
    expect(await nothing).toBeNull()
  })

  test('dialogs that are open at the end go with the application', async () => {
    const leaving = start()
    const open = leaving.dialogs.open({ title: 'Left open', pick: 'file' })
    await dialogOpens('Left open')
    await leaving.stop()
    // A stop answers an open dialog with null, just as Escape does, so whoever awaits it is not
    // left hanging.
    expect(await open).toBeNull()
    await waitFor('the end of the dialog', async () => (await screen.findWindows('Left open')).length === 0)
  })

  test('text is copied as it is, and only web addresses and existing full paths are opened', async () => {
    // Line breaks, the one at the end included, and characters that a shell would act on must come
    // through unchanged.
    const text = 'Zeile 1\n$HOME `id` "ü"\n'
    await services.system.writeClipboardText(text)
    // The program that answers pastes goes to the background first.
    expect(await waitFor('the text', () => screen.tell('xclip', '-selection', 'clipboard', '-o'))).toBe(text)
    // Three refusals with different grounds: a scheme that is not for the web, a relative path
    // that a program could take for an option, and a full path where nothing exists.
    await expect(services.system.openUrl('file:///etc/passwd')).rejects.toThrow('Blocked non-HTTP URL: file:')
    await expect(services.system.openPath('--help')).rejects.toThrow('Not a full path')
    await expect(services.system.openPath(join(folder, 'gone'))).rejects.toThrow('ENOENT')
    // With no bus there is nobody to show a notice, which gives null and not an error.
    expect(await services.system.notify({ title: 'Nobody', body: 'sees this' })).toBeNull()
  })

  test('the tray icon docks into a panel that starts later, takes clicks, and leaves with the application', async () => {
    const menus: unknown[] = []
    const trayServices = start({
      documents: {
        // This opens no menu. It notes where one was asked for and answers "1" at once, which the
        // tray takes as the entry at index 1, Quit.
        async openDocument(options) {
          menus.push(options.popupAt)
          return { answer: Promise.resolve('1'), close() {}, systemId: null }
        },
      },
    })
    const tray = await trayServices.system.createTray(icon)
    const events: string[] = []
    tray.onClick(() => events.push('click'))
    tray.setMenu([{ label: 'Open', run: () => events.push('open') }, { label: 'Quit', run: () => events.push('quit') }])
    // The panel is started after the icon was made, so the icon has to notice it and dock by
    // itself.
    run('trayer', '--edge', 'top', '--align', 'left', '--widthtype', 'request', '--height', '32')

    // The tooltip is also the title of the icon's window, by which the test finds it below.
    tray.setTooltip('Recording: Screen 1')
    // The panel may still move it when it is first seen.
    const middle = await waitFor('the icon in the panel', async () => {
      const window = (await screen.findWindows('^Recording: Screen 1$')).find(({ visible, width }) => visible && width >= 24)
      if (!window) return null
      // The colour is read five pixels above the middle, on the letter's bar. White has a red part
      // that begins with e or f, so the test fails on the blue ground and waits until the icon is
      // drawn. The result is the middle itself, where the clicks go.
      const [x, y] = [window.x + Math.floor(window.width / 2), window.y + Math.floor(window.height / 2)]
      // The letter's bar is white, the ground blue and the button red.
      return /^#[ef]/.test(await screen.colourAt(x, y - 5)) && { x, y }
    })
    await screen.click(middle.x, middle.y)
    // The pointer still rests on the icon from the click before, so no place is given. Button 3
    // asks for the menu, whose prepared answer runs Quit.
    await screen.tell('xdotool', 'click', '3')
    await waitFor('both clicks', () => events.length === 2)
    expect(events).toEqual(['click', 'quit'])
    expect(menus).toHaveLength(1)
    await trayServices.stop()
    await waitFor('an empty tray', async () => (await screen.findWindows('^Recording: Screen 1$')).length === 0)
  })
})

test.each(['plain', 'Téléchargements', "My 100 % (it's)"])('a link of the scheme reaches a command in the folder "%s" as one argument', async (name) => {
  // Both directories point into the test's folder, so that the registration leaves the user's own
  // settings alone.
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'))
  vi.stubEnv('XDG_CONFIG_HOME', join(folder, 'config'))
  mkdirSync(join(folder, 'config'), { recursive: true })
  mkdirSync(join(folder, name))
  const program = join(folder, name, 'take-link')
  // The script writes its arguments, one to a line, into a file beside itself. A link that was
  // split on its way would show as extra lines.
  writeFileSync(program, '#!/bin/sh\nprintf "%s\\n" "$@" > "$0.arguments"\n', { mode: 0o755 })
  try {
    const entry = () => readFileSync(join(folder, 'data/applications/tavrix-links.desktop'), 'utf8')
    await start().system.registerLinkScheme('tavrix', [program, '--link'])
    expect(entry()).toContain('NoDisplay=true')
    // The second registration writes the same entry again, and the line that hides it from menus
    // has to go.
    await start().system.registerLinkScheme('tavrix', [program, '--link'], { isInMenu: true })
    expect(entry()).not.toContain('NoDisplay')
    // The link holds an ampersand and $(id). Had a shell read it on the way, the output would not
    // show it unchanged.
    await screen.tell('env', `XDG_DATA_HOME=${join(folder, 'data')}`, `XDG_CONFIG_HOME=${join(folder, 'config')}`, 'xdg-open', 'tavrix://open?a=1&b=$(id)')
    expect(await waitFor('the command', () => readFileSync(`${program}.arguments`, 'utf8'))).toBe('--link\ntavrix://open?a=1&b=$(id)\n')
  } finally {
    vi.unstubAllEnvs()
  }
})

describe('with a session bus', () => {
  let services: SystemServices
  let panel: MessageBus

  beforeAll(async () => {
    const daemon = run('dbus-daemon', '--session', '--nofork', '--print-address')
    // The daemon prints its address when it is ready, so the first piece of output both carries
    // the address and tells that clients may connect.
    const address = await new Promise<string>((resolve) => daemon.stdout!.once('data', (text: Buffer) => resolve(text.toString().trim())))
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address)
    vi.stubEnv('XDG_RUNTIME_DIR', folder)
    // As in containers, services and sessions from afar.
    for (const name of ['LC_ALL', 'LC_CTYPE', 'LANG']) vi.stubEnv(name, undefined)
    services = start()
    // A second connection on the same bus. It plays the desktop's side: file manager, icon watcher
    // and screen saver.
    panel = sessionBus({ busAddress: address })
  })
  afterAll(async () => {
    await services.stop()
    panel.disconnect()
    vi.unstubAllEnvs()
  })

  test('a click on a notice comes back', async () => {
    run('dunst')
    let clicked = false
    // Dunst may not have its name on the bus yet, and a notice that nobody shows gives null. It is
    // sent again until one is taken.
    await waitFor('the notice', () => services.system.notify({
      title: 'Saved', body: 'a <b> & c.mp4', icon: join(icons, 'tavrix-128.png'), onClick: () => { clicked = true },
    }))
    // The click is repeated because a notice can be on the screen before it hears the mouse.
    // Button 2 is the one that dunst by default ties to a notice's action.
    await waitFor('its click', async () => {
      const notice = (await screen.findWindows('Dunst')).find(({ visible }) => visible)
      if (notice) await screen.tell('xdotool', 'mousemove', String(notice.x + 20), String(notice.y + 20), 'click', '2')
      return clicked
    }, { everyMs: 300 })
  })

  test('a file is shown in one window, also by a file manager that has to start first', async () => {
    const shown: string[][] = []
    class FileManager extends service.Interface {
      async ShowItems(files: string[]) {
        // Four seconds are like a file manager that has to start. A reveal that lost patience and
        // asked again would leave a second entry in the list.
        await pause(4000)
        shown.push(files)
      }
    }
    // The signature is a list of strings and one more string, the startup id, which ShowItems
    // leaves unread.
    FileManager.configureMembers({ methods: { ShowItems: { inSignature: 'ass' } } })
    panel.export('/org/freedesktop/FileManager1', new FileManager('org.freedesktop.FileManager1'))
    // The object is exported before the name is taken, so whoever sees the name finds the object
    // behind it.
    await panel.requestName('org.freedesktop.FileManager1', 0)
    await services.system.revealFile(icon)
    expect(shown).toEqual([[pathToFileURL(icon).href]])
  })

  test('a panel on the bus gets the icon, its menu and each change, and its clicks arrive', async () => {
    const registered: string[] = []
    class Watcher extends service.Interface {
      RegisterStatusNotifierItem(name: string) { registered.push(name) }
    }
    Watcher.configureMembers({ methods: { RegisterStatusNotifierItem: { inSignature: 's' } } })
    const tray = await services.system.createTray(icon)
    const events: string[] = []
    tray.onClick(() => events.push('click'))
    tray.setMenu([{ label: 'Show_it', run: () => events.push('show') }, 'separator', { label: 'Off', enabled: false, run: () => events.push('off') }])

    // The panel comes after the icon.
    panel.export('/StatusNotifierWatcher', new Watcher('org.kde.StatusNotifierWatcher'))
    // Taking the name is the sign for the icon to register. What it hands over is the bus name
    // under which its item and menu are reached below.
    await panel.requestName('org.kde.StatusNotifierWatcher', 0)
    const name = await waitFor('the icon', () => registered[0])

    const item = await panel.getProxyObject(name, '/StatusNotifierItem')
    const properties = item.getInterface('org.freedesktop.DBus.Properties')
    const read = async (property: string) => (await properties.Get('org.kde.StatusNotifierItem', property) as Variant).value
    tray.setTooltip('Recording')
    expect(await read('Title')).toBe('Recording')
    // Four bytes for each pixel: 24 × 24 × 4 is 2304, and 48 × 48 × 4 is 9216.
    expect((await read('IconPixmap')).map(([width, height, pixels]: [number, number, Buffer]) => [width, height, pixels.length])).toEqual([[24, 24, 2304], [48, 48, 9216]])
    await item.getInterface('org.kde.StatusNotifierItem').Activate(0, 0)

    const menu = (await panel.getProxyObject(name, await read('Menu'))).getInterface('com.canonical.dbusmenu')
    // Parent 0 is the root, depth -1 asks for the whole tree and the empty list for all
    // properties. The reply is a revision and a node of id, properties and children, of which the
    // children are kept.
    const [, [, , entries]] = await menu.GetLayout(0, -1, [])
    // The values are taken out of their Variants to compare them as plain objects. A single
    // underscore would mark an access key in this protocol, so the label's own is doubled.
    expect(entries.map((entry: Variant) => Object.fromEntries(Object.entries(entry.value[1] as Record<string, Variant>).map(([key, { value }]) => [key, value])))).toEqual([
      { label: 'Show__it', enabled: true }, { type: 'separator' }, { label: 'Off', enabled: false },
    ])
    // The click is sent to the separator and the disabled entry too. "show" alone may arrive.
    for (const entry of entries) await menu.Event(entry.value[0], 'clicked', new Variant('i', 0), 0)
    expect(events).toEqual(['click', 'show'])
    tray.remove()
  })

  test('the machine is kept awake until each reason has gone, however quickly', async () => {
    const held = new Map<number, unknown[]>()
    let lastCookie = 0
    class ScreenSaver extends service.Interface {
      /**
       * Cookies count up from 1, so lastCookie is also the number of requests so far.
       */
      Inhibit(...reason: string[]) {
        held.set(++lastCookie, reason)
        return lastCookie
      }
      UnInhibit(cookie: number) { held.delete(cookie) }
    }
    ScreenSaver.configureMembers({
      methods: { Inhibit: { inSignature: 'ss', outSignature: 'u' }, UnInhibit: { inSignature: 'u' } },
    })
    panel.export('/org/freedesktop/ScreenSaver', new ScreenSaver('org.freedesktop.ScreenSaver'))
    await panel.requestName('org.freedesktop.ScreenSaver', 0)

    const release = services.system.keepAwake('Recording')
    await waitFor('the request', () => held.size === 1)
    expect([...held.values()]).toEqual([['Tavrix', 'Recording']])
    // Released in the same breath, before the answer with the cookie can have come. The release
    // has to wait for that cookie, or the request would stay held.
    services.system.keepAwake('Exporting')()
    release()
    // A second call for the same reason must do no harm.
    release()
    // The count of 2 shows that the short request did arrive. An empty map alone could also mean
    // that it is still on its way.
    await waitFor('both to end', () => lastCookie === 2 && held.size === 0)
  })

  test('with an open keyring the key lies there, and texts stay readable', async () => {
    const keyring = spawn('gnome-keyring-daemon', ['--foreground', '--unlock', '--components=secrets'], {
      env: { ...screen.environment, XDG_DATA_HOME: join(folder, 'keyring'), DBUS_SESSION_BUS_ADDRESS: process.env.DBUS_SESSION_BUS_ADDRESS },
      stdio: ['pipe', 'ignore', 'ignore'],
    })
    programs.push(keyring)
    // The daemon reads the password up to the end of its input, so the stream is closed along with
    // it.
    keyring.stdin!.end('password')
    // Asking for it earlier would make the bus start a second one, which is locked.
    const names = (await panel.getProxyObject('org.freedesktop.DBus', '/org/freedesktop/DBus')).getInterface('org.freedesktop.DBus')
    await waitFor('the keyring', () => names.NameHasOwner('org.freedesktop.secrets'))
    const data = await services.system.encrypt('token')
    expect(data[0]).toBe(1)
    // Another data directory, so a key kept as a file in the first one would not be found.
    // Decrypting works because the key comes from the keyring.
    const restarted = start({ userDataDir: join(folder, 'elsewhere') })
    expect(await restarted.system.decrypt(data)).toBe('token')
    await restarted.stop()
  })
})
