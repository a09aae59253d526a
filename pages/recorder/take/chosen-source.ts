import type { AppApi } from '../../../bridge/operations'
import type { CaptureSource } from '../../../bridge/records'
import { choiceIsTheSystems, listScreens } from '../../shell/system-picker'
import { linuxPortalSource } from './page-capture'

/** What the user has chosen to record, or else the main screen, which is the chosen one then. Null when there is nothing to record. */
export async function chosenSource(host: AppApi): Promise<CaptureSource | null> {
  const selected = await host.getSelectedSource()
  if (selected) return selected
  const source = (await choiceIsTheSystems(host)) ? linuxPortalSource : await mainScreen(host)
  if (source) await host.selectSource(source).catch(() => {})
  return source
}

async function mainScreen(host: AppApi): Promise<CaptureSource | null> {
  const screens = await listScreens(host).catch(() => [])
  return screens.find(({ isPrimary }) => isPrimary) ?? screens[0] ?? null
}
