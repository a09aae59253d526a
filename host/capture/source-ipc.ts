import { closedWindowId } from '../../bridge/closed-window'
import { appApiOperations } from '../../bridge/operations'
import type { CaptureSource } from '../../bridge/records'
import { handle } from '../bridge'
import { appendDebugLog } from '../debug-log'
import { getScreen } from '../running-desktop'
import { broadcast, getSourceSelectorWindow } from '../windows/window-registry'
import { getSources, screenSourceId } from './capture-sources'
import { keepSelectedSource, selectedSource, windowNumber } from './captured-source'
import { showSourceHighlight } from './source-highlight'
import { stopWindowTracking } from './window-bounds'
import { watchForClosing } from './x11/x11-windows'

async function select(source: CaptureSource): Promise<void> {
  keepSelectedSource(source)
  const window = process.platform === 'linux' && windowNumber(source)
  // Whoever hears of the choice may close the window at once.
  if (window) await watchForClosing(window, () => forget(source)).catch(() => forget(source))
  broadcast(appApiOperations.onSelectedSourceChanged, source)
}

/** The next program that starts gets the numbers of the one that has ended, and its window would be filmed. */
function forget(source: CaptureSource): void {
  if (selectedSource() === source) keepSelectedSource({ ...source, id: closedWindowId })
}

/** The picked source; when a recording is started from afar and none is picked, the primary screen. */
export function ensureDefaultSource(): CaptureSource {
  const picked = selectedSource()
  if (picked) return picked
  const primary = getScreen().primary()
  const source: CaptureSource = {
    id: screenSourceId(primary),
    name: 'Primary screen',
    display_id: primary.id,
    thumbnail: null,
    appIcon: null,
    sourceType: 'screen',
  }
  void select(source)
  appendDebugLog('rec', `remote start: no source picked — using primary display (${source.id})`)
  return source
}

export function registerSourceIpc(): void {
  handle(appApiOperations.getSources, (_page, query) => getSources(query))
  handle(appApiOperations.getSelectedSource, () => selectedSource())
  handle(appApiOperations.showSourceHighlight, (_page, source) => showSourceHighlight(source))
  handle(appApiOperations.selectSource, async (_page, source) => {
    await select(source)
    stopWindowTracking()
    getSourceSelectorWindow()?.destroy()
    return source
  })
}
