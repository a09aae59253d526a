// Which room of the house may use which: imports run one way, and what is not listed is a wall.

import { dirname, join, relative } from 'node:path'
import { projectDir } from './project.mjs'

const belowPanels = ['pages/account', 'pages/report', 'pages/render', 'pages/extensions', 'pages/media', 'pages/shell', 'pages/model', 'bridge', 'locales']
const allFeatures = ['host/capture', 'host/library', 'host/media', 'host/export', 'host/export/static-layout', 'host/captions', 'host/avatar', 'host/narration', 'host/service', 'host/reports', 'host/steps', 'host/scripts', 'host/agent', 'host/extensions', 'host/updates']

/** A folder, or a file that stands above the rest of its folder, with the rooms that it may import from. */
export const rooms = {
  bridge: ['pages/model'],
  locales: ['pages/model'],
  workers: ['bridge'],
  'workers/kernels': [],

  desktop: ['desktop/x11'],
  'desktop/releases': ['desktop', 'bridge'],
  'desktop/x11': ['desktop', 'bridge'],
  native: ['desktop', 'desktop/x11', 'bridge'],

  host: ['bridge', 'desktop'],
  'host/main.ts': ['host/application.ts', 'host', 'bridge', 'desktop'],
  'host/application.ts': ['host/window-recovery.ts', 'host/recording-controls.ts', 'host', 'bridge', 'desktop', ...allFeatures],
  'host/window-recovery.ts': ['host/recording-controls.ts', 'host', 'bridge', 'desktop'],
  'host/recording-controls.ts': ['host', 'host/capture', 'host/steps'],
  'host/agent': ['host/recording-controls.ts', 'host/scripts', 'host/service', 'host/steps', 'host/capture', 'host', 'bridge', 'desktop'],
  'host/media': ['host', 'bridge', 'desktop'],
  'host/library': ['host/media', 'host', 'bridge', 'desktop', 'pages/model'],
  'host/capture': [
    'host/capture/x11', 'host/capture/capture-sources.ts', 'host/library', 'host/media', 'host', 'bridge', 'desktop', 'native', 'pages/model',
  ],
  'host/capture/capture-sources.ts': ['host/capture', 'host/capture/x11', 'host', 'bridge', 'desktop', 'desktop/x11'],
  'host/capture/x11': ['host/capture', 'host', 'desktop', 'desktop/x11', 'native', 'pages/model'],
  'host/export': ['host/media', 'host', 'bridge', 'desktop', 'pages/model'],
  'host/export/static-layout': ['host/export', 'host/media', 'host', 'bridge', 'desktop', 'pages/model'],
  'host/captions': ['host/library', 'host/media', 'host', 'bridge', 'desktop', 'pages/model'],
  'host/avatar': ['host/library', 'host/media', 'host', 'bridge', 'desktop'],
  'host/narration': ['host/library', 'host/service', 'host', 'bridge', 'desktop'],
  'host/service': ['host', 'bridge', 'desktop'],
  'host/reports': ['host/service', 'host/media', 'host', 'bridge', 'desktop'],
  'host/steps': ['host/service', 'host', 'bridge', 'desktop'],
  'host/scripts': ['host/steps', 'host/service', 'host/library', 'host', 'bridge', 'desktop', 'pages/model'],
  'host/extensions': ['host/media', 'host', 'bridge', 'desktop'],
  'host/updates': ['host', 'bridge', 'desktop', 'desktop/releases'],

  'pages/model': [],
  'pages/agent': ['bridge'],
  'pages/shell': ['pages/model', 'bridge', 'locales'],
  'pages/account': ['pages/shell', 'bridge'],
  'pages/report': ['pages/account', 'pages/shell', 'pages/model', 'bridge'],
  'pages/media': ['pages/shell', 'pages/model', 'bridge', 'workers'],
  'pages/extensions': ['pages/shell', 'pages/model', 'bridge'],
  'pages/render': ['pages/extensions', 'pages/media', 'pages/shell', 'pages/model', 'bridge', 'workers/kernels'],
  'pages/library': belowPanels,
  'pages/cards': belowPanels,
  'pages/narration': ['pages/panels', ...belowPanels],
  'pages/panels': belowPanels,
  'pages/timeline': ['workers', ...belowPanels],
  'pages/export': ['workers', ...belowPanels],
  'pages/recorder': ['pages/library', ...belowPanels],
  'pages/editor': ['pages/cards', 'pages/narration', 'pages/panels', 'pages/timeline', 'pages/export', 'pages/library', ...belowPanels],
  pages: ['pages/report', 'pages/editor', 'pages/recorder', 'pages/export', 'pages/shell'],
}

/** Plain data and pure functions that run anywhere: no package either. */
const withoutPackages = ['pages/model']

function roomOf(path) {
  if (Object.hasOwn(rooms, `${path}.ts`)) return `${path}.ts`
  let place = path
  while (!Object.hasOwn(rooms, place)) {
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
    const file = relative(projectDir, context.filename)
    const from = roomOf(file)
    if (!from) return {}
    const check = ({ source }) => {
      if (typeof source?.value !== 'string') return
      const isPackage = !source.value.startsWith('.')
      const to = isPackage ? source.value : roomOf(join(dirname(file), source.value))
      const isOpen = isPackage ? !withoutPackages.includes(from) : !to || to === from || rooms[from].includes(to)
      if (!isOpen) context.report({ node: source, messageId: 'wall', data: { from, to } })
    }
    return { ImportDeclaration: check, ImportExpression: check, ExportNamedDeclaration: check, ExportAllDeclaration: check }
  },
}
