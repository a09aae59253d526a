// Which room of the house may use which: imports run one way, and what is not listed is a wall.

import { dirname, join, relative } from 'node:path'
import { projectDir } from './project.mjs'

/**
 * Lists that several entries share: a room added to one of them opens to each entry that uses it.
 */
const belowPanels = ['pages/account', 'pages/report', 'pages/render', 'pages/extensions', 'pages/media', 'pages/shell', 'pages/model', 'bridge', 'locales']
const hall = ['host', 'host/storage', 'host/running-desktop.ts', 'bridge', 'desktop']
/**
 * Contains hall, so a room added to hall reaches the features as well.
 */
const belowFeatures = ['host/windows', ...hall]
/**
 * Only host/application.ts takes this whole list. A feature reaches another one just by naming it
 * in its own entry.
 */
const allFeatures = ['host/capture', 'host/library', 'host/media', 'host/export', 'host/export/static-layout', 'host/captions', 'host/avatar', 'host/narration', 'host/service', 'host/reports', 'host/steps', 'host/scripts', 'host/agent', 'host/extensions', 'host/updates']

/** A folder, or a file that stands above or below the rest of its folder, with the rooms that it may import from. */
export const rooms = {
  bridge: ['pages/model'],
  locales: ['pages/model'],
  workers: ['bridge'],
  'workers/kernels': [],

  desktop: ['desktop/x11'],
  'desktop/releases': ['desktop', 'bridge'],
  'desktop/x11': ['desktop', 'bridge'],
  native: ['desktop', 'desktop/x11', 'bridge', 'pages/model'],

  'host/running-desktop.ts': ['desktop'],
  'host/storage': ['host/running-desktop.ts', 'bridge'],
  host: hall,
  'host/windows': hall,
  'host/main.ts': ['host/application.ts', ...hall],
  'host/application.ts': ['host/window-recovery.ts', 'host/recording-controls.ts', ...belowFeatures, ...allFeatures],
  'host/window-recovery.ts': ['host/recording-controls.ts', ...belowFeatures],
  'host/recording-controls.ts': ['host/capture', 'host/steps', ...belowFeatures],
  'host/agent': ['host/recording-controls.ts', 'host/scripts', 'host/service', 'host/steps', 'host/capture', ...belowFeatures],
  'host/media': hall,
  'host/library': ['host/media', 'pages/model', ...belowFeatures],
  'host/capture': ['host/capture/x11', 'host/capture/capture-sources.ts', 'host/library', 'host/media', 'native', 'pages/model', ...belowFeatures],
  'host/capture/capture-sources.ts': ['host/capture', 'host/capture/x11', 'desktop/x11', ...belowFeatures],
  'host/capture/x11': ['host/capture', 'desktop/x11', 'native', 'pages/model', ...hall],
  'host/export': ['host/library', 'host/media', 'pages/model', ...belowFeatures],
  'host/export/static-layout': ['host/export', 'host/media', 'pages/model', ...belowFeatures],
  'host/captions': ['host/library', 'host/media', 'pages/model', ...belowFeatures],
  'host/avatar': ['host/library', 'host/media', ...belowFeatures],
  'host/narration': ['host/library', 'host/service', ...belowFeatures],
  'host/service': belowFeatures,
  'host/reports': ['host/service', 'host/media', ...belowFeatures],
  'host/steps': ['host/service', ...belowFeatures],
  'host/scripts': ['host/steps', 'host/service', 'host/library', 'pages/model', ...belowFeatures],
  'host/extensions': ['host/media', ...belowFeatures],
  'host/updates': ['desktop/releases', ...belowFeatures],

  'pages/model': [],
  'pages/agent': ['bridge'],
  'pages/shell': ['pages/model', 'bridge', 'locales'],
  'pages/account': ['pages/shell', 'bridge'],
  'pages/report': ['pages/account', 'pages/shell', 'pages/model', 'bridge'],
  'pages/media': ['pages/shell', 'pages/model', 'bridge', 'workers'],
  'pages/extensions': ['pages/shell', 'pages/model', 'bridge'],
  'pages/render': ['pages/extensions', 'pages/media', 'pages/shell', 'pages/model', 'bridge', 'workers/kernels'],
  'pages/home/library': belowPanels,
  'pages/cards': belowPanels,
  'pages/narration': ['pages/panels', ...belowPanels],
  'pages/panels': belowPanels,
  'pages/timeline': ['workers', ...belowPanels],
  'pages/export': ['workers', ...belowPanels],
  'pages/recorder': ['pages/home/library', ...belowPanels],
  'pages/home': ['pages/home/library', 'pages/recorder', ...belowPanels],
  'pages/editor': ['pages/cards', 'pages/narration', 'pages/panels', 'pages/timeline', 'pages/export', 'pages/home/library', ...belowPanels],
  pages: ['pages/report', 'pages/editor', 'pages/home', 'pages/recorder', 'pages/export', 'pages/shell'],
}

/** Plain data and pure functions that run anywhere: no package either. */
const withoutPackages = ['pages/model']

/**
 * Gives the closest entry for a path from the project's root: host/storage/files.ts belongs to
 * host/storage, not to host. It works on the text alone, so the file need not exist.
 */
function roomOf(path) {
  // Imports may leave out the extension. Without this test "host/main" would climb to host and
  // miss the entry host/main.ts, which has other rights.
  if (Object.hasOwn(rooms, `${path}.ts`)) return `${path}.ts`
  let place = path
  while (!Object.hasOwn(rooms, place)) {
    // The climb ends at the topmost name: scripts/build stops at scripts, a path out of the
    // project at "..", and both belong to no room.
    if (!place.includes('/')) return null
    place = dirname(place)
  }
  return place
}

/** The lint rule that guards the walls. */
export const doors = {
  meta: { type: 'problem', schema: [], messages: {
    wall: '{{from}} imports nothing from {{to}}. Which room may use which stands in scripts/rooms.mjs.',
  } },
  create(context) {
    // Rooms are named from the project's root, while the linter hands over an absolute path.
    const file = relative(projectDir, context.filename)
    const from = roomOf(file)
    // A file outside the rooms, such as one in scripts, gets no listeners and may import what it
    // likes.
    if (!from) return {}
    const check = ({ source }) => {
      // An export without "from" has no source, and import() can take a computed expression.
      // Neither holds a fixed path to look up.
      if (typeof source?.value !== 'string') return
      // Whatever does not start with a dot counts as a package, built-in modules such as node:fs
      // included.
      const isPackage = !source.value.startsWith('.')
      const to = isPackage ? source.value : roomOf(join(dirname(file), source.value))
      // A relative import is open within its room, to places outside the rooms, and to rooms
      // listed for the importer. Rights do not pass on: host/narration may use host/library, which
      // may use host/media, yet host/narration itself may not. Nor does a folder own its inner
      // rooms: workers does not list workers/kernels, so that import is a wall.
      const isOpen = isPackage ? !withoutPackages.includes(from) : !to || to === from || rooms[from].includes(to)
      if (!isOpen) context.report({ node: source, messageId: 'wall', data: { from, to } })
    }
    // Re-exports and import() go through the same check as plain imports, since each of them ties
    // one room to another just as well.
    return { ImportDeclaration: check, ImportExpression: check, ExportNamedDeclaration: check, ExportAllDeclaration: check }
  },
}
