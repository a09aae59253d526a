// The one page of all windows: marks the document, then shows the window's screen.

import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { I18nProvider } from './shell/i18n'
import { installBridgeApiGuard } from './shell/page-objects'
import { ThemeProvider } from './shell/theme'
import './shell/theme.css'
import { WindowGuard } from './window-guard'
import { WindowRouter } from './window-router'

installBridgeApiGuard()

document.documentElement.dataset.platform = /mac/i.test(navigator.platform) ? 'macos' : 'other'

// At once, so that the first paint shows the finished page.
flushSync(() => createRoot(document.getElementById('root')!).render(
  <WindowGuard>
    <ThemeProvider>
      <I18nProvider>
        <WindowRouter />
      </I18nProvider>
    </ThemeProvider>
  </WindowGuard>,
))

// For a driver outside that tries the page's media chain.
if (new URLSearchParams(location.search).get('wlPassthroughTest') === '1') {
  void import('./export/passthrough-test').then(({ registerPassthroughTestHook }) => registerPassthroughTestHook(), console.warn)
}
