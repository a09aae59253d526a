/*
 * Checks how a source's name is divided into application and title, and which type it gets. Each
 * row holds a case name, the fields laid over a bare source and the fields expected.
 */
import { expect, it } from 'vitest'
import { normalizeCaptureSource } from './capture-source'

const listed = { display_id: '', thumbnail: null, appIcon: null }

it.each([
  ['a title after the application', { id: 'window:1', name: 'Notes — Shopping list' }, { name: 'Shopping list', appName: 'Notes', sourceType: 'window' }],
  ['a title with a dash of its own', { id: 'window:1', name: 'A — B — C' }, { name: 'B — C', appName: 'A' }],
  ['a name without a title', { id: 'window:1', name: 'Terminal' }, { name: 'Terminal', windowTitle: 'Terminal' }],
  ['a title told apart', { id: 'window:1', name: 'x', appName: 'Notes', windowTitle: 'Plan — draft' }, { name: 'Plan — draft', appName: 'Notes' }],
  ['a screen', { id: 'screen:1', name: 'Screen 1 — left' }, { name: 'Screen 1 — left', sourceType: 'screen' }],
])('%s', (_, source, shown) => {
  // Only the fields a row names are compared; the cast lets its incomplete source through the type
  // check.
  expect(normalizeCaptureSource({ ...listed, ...source } as never)).toMatchObject(shown)
})
