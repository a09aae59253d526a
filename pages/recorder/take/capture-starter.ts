// Who records the picture: a program of the host where there is one for the source, or else the page itself.

import type { AppApi } from '../../../bridge/operations'
import type { CaptureSource } from '../../../bridge/records'
import { startNativeCapture } from './native-capture'
import { linuxPortalSource, startPageCapture } from './page-capture'
import type { PreparedTake } from './prepared-take'
import type { RecorderMessages } from './recorder-messages'
import { StartRefused, type ScreenCapture } from './screen-capture'

type PageCaptureOptions = Parameters<typeof startPageCapture>[2]

/** Of the page's own recorder. */
type OwnOptions = Pick<PageCaptureOptions, 'microphoneProfile' | 'calledOff' | 'onEnded' | 'onTrouble'>

/**
 * Keep one instance across takes: fallbackTold lives here, and a new instance would tell the user
 * again.
 */
export class CaptureStarter {
  private fallbackTold = false

  constructor(private readonly host: AppApi, private readonly messages: RecorderMessages, private readonly onMicrophoneMissing: () => void) {}

  /**
   * Tries the host's program first and goes on to the page's recorder when there is none or when a
   * whole screen fails to start. An error from the page's recorder reaches the caller.
   */
  async start(platform: string, { choice, name, options, program: loaded }: PreparedTake, ownOptions: OwnOptions): Promise<ScreenCapture> {
    const { source } = choice
    const systemPicks = source.id === linuxPortalSource.id
    // Shared by both ways of recording. The native one reports only system audio here; a
    // microphone that it lacks shows as needsMicrophoneTrack on the capture.
    const onMissing = (what: 'system-audio' | 'microphone') => {
      if (what === 'microphone') this.onMicrophoneMissing()
      void this.messages.alert(what === 'microphone'
        ? 'Microphone access was denied. Recording will continue without microphone audio.'
        : 'System audio is not available for this source. Recording will continue without system audio.')
    }
    let programFailed = false
    // With the system's picker the id names no real screen yet, so the prepared program decides
    // instead of a check by id.
    if (systemPicks ? loaded : await this.hasProgramFor(platform, source)) {
      try {
        // The await matters: without it a rejected start would leave this try and never reach the
        // fallback.
        return await startNativeCapture(this.host, platform, source, options, onMissing)
      } catch (error) {
        // The page can only record whole screens: it must not show more than the window that was chosen.
        if (platform === 'darwin' || source.id.startsWith('window:') || error instanceof StartRefused) throw error
        programFailed = true
        const program = platform === 'win32' ? 'Native Windows capture' : 'Native capture'
        this.tellFallback('warning', `${program} failed to start. Falling back to browser capture.`)
      }
    }

    // Set just around the start, in which the system asks what to share; the finally clears it
    // also when the user declines.
    if (systemPicks) this.host.hudOverlaySetSourceSelectionActive(true)
    try {
      // Awaited so that the finally runs after the start has settled. The cursor is drawn in only
      // when a Windows program was tried and failed, not when the check had already said there is
      // none.
      return await startPageCapture(this.host, source, { ...choice, ...ownOptions, takeName: name, drawCursor: programFailed && platform === 'win32', onMissing })
    } finally {
      if (systemPicks) this.host.hudOverlaySetSourceSelectionActive(false)
    }
  }

  /**
   * Off Windows the form of the id decides alone, so "window:12" gives true. On Windows only
   * screens are asked about, and a failed check counts as no program.
   */
  private async hasProgramFor(platform: string, source: CaptureSource): Promise<boolean> {
    if (platform !== 'win32') return /^(screen|window):/.test(source.id)
    if (!source.id.startsWith('screen:')) return false
    try {
      if ((await this.host.isNativeWindowsCaptureAvailable()).available) return true
      this.tellFallback('info', 'Native Windows capture is unavailable. Falling back to browser capture.')
    } catch {
      this.tellFallback('info', 'Unable to check native Windows capture. Falling back to browser capture.')
    }
    return false
  }

  /** Once is enough for a user who records ten takes in a row. */
  private tellFallback(kind: 'info' | 'warning', text: string): void {
    // One flag covers all three texts: after the first toast, a later one of another kind stays
    // silent too.
    if (!this.fallbackTold) this.messages.toast(kind, text)
    this.fallbackTold = true
  }
}
