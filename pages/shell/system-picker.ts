import type { AppApi } from '../../bridge/operations'

/** The source that stands for a choice in the system's own picker. */
export const portalId = 'screen:linux-portal'

/** The screens alone, without their pictures. */
export const listScreens = (host: AppApi) => host.getSources({ types: ['screen'], thumbnailSize: { width: 1, height: 1 }, fetchWindowIcons: false })

/** Under Wayland the system itself asks what to share, when the recording starts; no list can be shown before. */
export async function choiceIsTheSystems(host: AppApi): Promise<boolean> {
  try {
    return (await listScreens(host)).some(({ id }) => id === portalId)
  } catch {
    return false
  }
}
