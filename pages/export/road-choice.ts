import { errorText } from '../../bridge/error-text'
import type { ExportBackendPreference } from '../model/export-settings'
import { getRuntimePlatform } from './export-errors'
import type { ProgressReporter } from './export-progress'
import type { ExportRoad } from './export-road'
import { HostMp4, type HostMp4Config } from './host-mp4'
import { PageMp4, type PageMp4Config } from './page-mp4'
import { ExportCancelled, type RunSteps } from './run-steps'

export interface RoadConfig extends PageMp4Config, HostMp4Config {
  backendPreference?: ExportBackendPreference
}

/**
 * The page's own file comes first where its encoder uses hardware or where the user asks for it; the host's where the
 * platform's encoders are better reached from there. `onHostClosed` is told why the host's road did not open.
 */
export async function openRoad(
  config: RoadConfig, steps: RunSteps, progress: ProgressReporter, onHostClosed: (reason: string) => void,
): Promise<ExportRoad> {
  const { backendPreference = 'auto' } = config
  const openPage = () => steps.step(PageMp4.open(config, steps, progress))
  const tryHost = async () => {
    try {
      // A session that starts after a cancel would otherwise go on without an owner.
      return await steps.timed('nativeSessionStartMs', HostMp4.open(config, steps, progress), (late) => late.cancel())
    } catch (error) {
      if (error instanceof ExportCancelled) throw error
      onHostClosed(errorText(error))
      return null
    }
  }

  const platform = getRuntimePlatform()
  const isHostFirst = backendPreference === 'devido' || (backendPreference === 'auto' && (platform === 'darwin' || platform === 'win32'))
  if (isHostFirst) return (await tryHost()) ?? openPage()
  if (backendPreference === 'webcodecs') return openPage()
  const page = await openPage().catch((error: Error) => error)
  if (page instanceof ExportCancelled || (page instanceof PageMp4 && page.usesHardware)) return settled(page)
  return (await tryHost()) ?? settled(page)
}

function settled<Road>(opened: Road | Error): Road {
  if (opened instanceof Error) throw opened
  return opened
}
