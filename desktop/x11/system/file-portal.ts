import { dirname, basename } from 'node:path'
import { fileURLToPath } from 'node:url'
import { Variant } from 'dbus-next'
import type { FileFilter } from '../../desktop'
import type { FilePicker } from './file-picker'
import type { BusTarget, SessionBus } from './session-bus'

const PORTAL: BusTarget = {
  service: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.FileChooser',
}

const FIRST_VERSION_WITH_FOLDER = 4

/** Null where the desktop has no such dialogs; a portal may run without anybody behind it who shows files. */
export async function portalFilePicker(bus: SessionBus, signal: AbortSignal): Promise<FilePicker & { startsInFolder: boolean } | null> {
  if (!await bus.has(PORTAL.service)) return null
  let version: number
  try {
    const [answer] = await bus.call({ ...PORTAL, interface: 'org.freedesktop.DBus.Properties' }, 'Get', {
      signature: 'ss', body: [PORTAL.interface, 'version'],
    })
    version = (answer as Variant<number>).value
  } catch {
    return null
  }
  return {
    startsInFolder: version >= FIRST_VERSION_WITH_FOLDER,
    open: (dialog) => request(bus, signal, 'OpenFile', dialog.parent?.systemId, dialog.title ?? 'Open', {
      multiple: new Variant('b', dialog.pick === 'files'),
      directory: new Variant('b', dialog.pick === 'folder'),
      ...filterOption(dialog.filters),
      ...(dialog.folder ? { current_folder: pathOption(dialog.folder) } : {}),
    }),
    async save(dialog) {
      const paths = await request(bus, signal, 'SaveFile', dialog.parent?.systemId, dialog.title ?? 'Save', {
        ...filterOption(dialog.filters),
        ...(dialog.path ? { current_folder: pathOption(dirname(dialog.path)), current_name: new Variant('s', basename(dialog.path)) } : {}),
      })
      return paths?.[0] ?? null
    },
  }
}

let requests = 0

async function request(
  bus: SessionBus, signal: AbortSignal, member: string, parent: number | null | undefined, title: string, options: Record<string, Variant>,
): Promise<string[] | null> {
  const connection = await bus.connect()
  const token = `dialog_${process.pid}_${++requests}`
  const sender = String((connection as unknown as { name: string } | null)?.name).slice(1).replaceAll('.', '_')
  const handle = `/org/freedesktop/portal/desktop/request/${sender}/${token}`
  let settle: (paths: string[] | null) => void
  const answer = new Promise<string[] | null>((resolve) => { settle = resolve })
  // Listening first: a quick answer may come before the call returns.
  const release = await bus.onSignal({ interface: 'org.freedesktop.portal.Request', path: handle }, 'Response', ([code, results]) => {
    const uris = (results as Record<string, Variant<string[]>>).uris?.value
    settle(code === 0 && uris?.length ? uris.map((uri) => fileURLToPath(uri)) : null)
  })
  const stop = () => {
    bus.call({ ...PORTAL, path: handle, interface: 'org.freedesktop.portal.Request' }, 'Close').catch(() => {})
    settle(null)
  }
  signal.addEventListener('abort', stop)
  try {
    if (signal.aborted) return null
    await bus.call(PORTAL, member, {
      signature: 'ssa{sv}',
      body: [parent ? `x11:${parent.toString(16)}` : '', title, { handle_token: new Variant('s', token), modal: new Variant('b', true), ...options }],
    })
    // A cancel that came before there was a dialog has closed none.
    if (signal.aborted) stop()
    return await answer
  } finally {
    signal.removeEventListener('abort', stop)
    release()
  }
}

const pathOption = (path: string) => new Variant('ay', Buffer.from(`${path}\0`))

function filterOption(filters: FileFilter[] | undefined): Record<string, Variant> {
  if (!filters?.length) return {}
  return {
    filters: new Variant('a(sa(us))', filters.map(({ name, extensions }) => [name, filePatterns(extensions).map((pattern) => [0, pattern])])),
  }
}

/** Patterns that take an extension in any letter case, as cameras write ".MP4". */
export function filePatterns(extensions: string[]): string[] {
  return extensions.map((extension) => extension === '*' ? '*'
    : `*.${[...extension].map((letter) => /[a-z]/i.test(letter) ? `[${letter.toLowerCase()}${letter.toUpperCase()}]` : letter).join('')}`)
}

