import type { AppApi } from '../../bridge/operations'

const portalId = 'screen:linux-portal'

/** Under Wayland the system itself asks what to share, when the recording starts; no list can be shown before. */
export async function choiceIsTheSystems(host: AppApi): Promise<boolean> {
  try {
    const screens = await host.getSources({ types: ['screen'], thumbnailSize: { width: 1, height: 1 }, fetchWindowIcons: false })
    return screens.some((screen) => screen.id === portalId)
  } catch {
    return false
  }
}
