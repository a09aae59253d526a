/*
 * Offers the desktop portal's file dialogs as a file picker. The portal's version is read first,
 * which shows both whether it is there and whether it can start in a folder. Opening and saving
 * then build their options as typed bus values and go through one request function, which turns
 * the returned file addresses into plain paths. The pattern function is also used by the dialog
 * programs, so all pickers filter alike.
 */
import { dirname, basename } from 'node:path'
import { fileURLToPath } from 'node:url'
import { Variant } from 'dbus-next'
import type { FileFilter } from '../../desktop'
import { askPortal, parentName, portalNumber, portalTarget } from './desktop-portal'
import type { FilePicker } from './file-picker'
import type { SessionBus } from './session-bus'

const PORTAL = portalTarget('FileChooser')

const FIRST_VERSION_WITH_FOLDER = 4

/** Null where the desktop has no such dialogs. */
export async function portalFilePicker(bus: SessionBus, signal: AbortSignal): Promise<FilePicker & { startsInFolder: boolean } | null> {
  const version = await portalNumber(bus, PORTAL, 'version')
  if (version === null) return null
  return {
    startsInFolder: version >= FIRST_VERSION_WITH_FOLDER,
    open: (dialog) => request(bus, signal, 'OpenFile', dialog.parent?.systemId, dialog.title ?? 'Open', {
      multiple: new Variant('b', dialog.pick === 'files'),
      directory: new Variant('b', dialog.pick === 'folder'),
      ...filterOption(dialog.filters),
      ...(dialog.folder ? { current_folder: pathOption(dialog.folder) } : {}),
    }),
    async save(dialog) {
      // The suggested path is sent in two parts: "/home/clips/a.mp4" gives the folder
      // "/home/clips" and the name "a.mp4".
      const paths = await request(bus, signal, 'SaveFile', dialog.parent?.systemId, dialog.title ?? 'Save', {
        ...filterOption(dialog.filters),
        ...(dialog.path ? { current_folder: pathOption(dirname(dialog.path)), current_name: new Variant('s', basename(dialog.path)) } : {}),
      })
      return paths?.[0] ?? null
    },
  }
}

async function request(
  bus: SessionBus, signal: AbortSignal, member: string, parent: number | null | undefined, title: string, options: Record<string, Variant>,
): Promise<string[] | null> {
  const answer = await askPortal(bus, PORTAL, {
    member, signature: 'ss', body: [parentName(parent), title], options: { modal: new Variant('b', true), ...options }, signal,
  })
  const uris = answer?.uris as string[] | undefined
  // An empty list counts as a dismissal, so callers get either null or at least one path.
  return uris?.length ? uris.map((uri) => fileURLToPath(uri)) : null
}

/**
 * The path travels as bytes with a closing zero, not as a bus string: "/tmp" becomes five bytes.
 */
const pathOption = (path: string) => new Variant('ay', Buffer.from(`${path}\0`))

function filterOption(filters: FileFilter[] | undefined): Record<string, Variant> {
  // Without filters the option is left out altogether, rather than sent as an empty list.
  if (!filters?.length) return {}
  return {
    filters: new Variant('a(sa(us))', filters.map(({ name, extensions }) => [name, filePatterns(extensions).map((pattern) => [0, pattern])])),
  }
}

/** Patterns that take an extension in any letter case, as cameras write ".MP4". */
export function filePatterns(extensions: string[]): string[] {
  // Each ASCII letter becomes a pair and other characters stay: "mp4" gives "*.[mM][pP]4". A lone
  // "*" passes unchanged and matches names without an extension too.
  return extensions.map((extension) => extension === '*' ? '*'
    : `*.${[...extension].map((letter) => /[a-z]/i.test(letter) ? `[${letter.toLowerCase()}${letter.toUpperCase()}]` : letter).join('')}`)
}

