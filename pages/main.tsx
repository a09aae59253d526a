// The one page of all windows: marks the document, then shows the window's screen.

import './window-screen'
import type { ComponentType } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { I18nProvider } from './shell/i18n'
import { installBridgeApiGuard } from './shell/page-objects'
import { ThemeProvider } from './shell/theme'
import './shell/theme.css'
import { WindowGuard } from './window-guard'
import { loadScreen, WindowRouter } from './window-router'

installBridgeApiGuard()

document.documentElement.dataset.platform = /mac/i.test(navigator.platform) ? 'macos' : 'other'

const root = createRoot(document.getElementById('root')!)

/** Renders at once. In place of a `Suspense` fallback React would hold the screen back for 300 ms. */
const show = (screen: ComponentType | null) => flushSync(() => root.render(
  <WindowGuard>
    <ThemeProvider>
      <I18nProvider>
        <WindowRouter screen={screen} />
      </I18nProvider>
    </ThemeProvider>
  </WindowGuard>,
))

// First the theme alone, so that the first paint has the window's colours.
show(null)
void loadScreen().then(show, (error: unknown) => show(() => {
  throw error
}))

// For a driver outside that tries the page's media chain.
if (new URLSearchParams(location.search).get('wlPassthroughTest') === '1') {
  void import('./export/passthrough-test').then(({ registerPassthroughTestHook }) => registerPassthroughTestHook(), console.warn)
}
