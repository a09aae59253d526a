// Each window opens the page with its kind in the address. Screens load by themselves, so that the recording bar does
// not wait for the editor's code. This module comes first: the screen's code is on its way before the page's own has run.

import type { ComponentType } from 'react'

export const windowKind = new URLSearchParams(location.search).get('windowType') ?? ''

const screens: Partial<Record<string, () => Promise<ComponentType>>> = {
  home: async () => (await import('./home/home-screen')).HomeScreen,
  'hud-overlay': async () => (await import('./recorder/bar/hud-overlay')).HudOverlay,
  'source-selector': async () => (await import('./recorder/source/source-selector')).SourceSelector,
  countdown: async () => (await import('./recorder/countdown-overlay')).CountdownOverlay,
  'update-toast': async () => (await import('./recorder/update-prompt')).UpdatePrompt,
  editor: async () => (await import('./editor/editor-window')).EditorWindow,
}

/** Undefined where the address names no window. */
export const loadingScreen = screens[windowKind]?.()
