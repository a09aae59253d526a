// A take that has ended while its disk has not taken all of it: a folder in the network that is slower than the film, or one that has
// lost its connection. Its program writes on, for as long as that takes, and all else goes on meanwhile.

import type { Release } from '../../desktop/desktop'
import { followChoice } from '../library/current-recording'
import { filesInWork } from '../library/files-in-work'
import { keepNotice, takeNotice } from '../library/unread-notices'
import { isQuitting } from '../quit'
import { getDesktop } from '../running-desktop'
import { isAnswering } from '../storage/answering-disks'
import { takeCursorTelemetry } from './cursor-telemetry'
import type { LateTake } from './finalise-recording'
import { letGoOfCapture, setRunningCapture } from './running-capture'

const END_IS_MISSING = 'The end of this recording is missing: its folder had not taken it yet when Tavrix was closed.'

export class SlowDisk {
  /** None before there was something to wait for. */
  late?: LateTake
  private letSleep: Release = () => {}
  private mayLoseEnd = false

  constructor(private readonly videoPath: string) {}

  /** Asked again and again while something is still to be written. Who ends the application waits no longer than usual. */
  mayTakeLonger(): boolean {
    if (!this.late) {
      this.late = { isWanted: followChoice(), storeCursor: takeCursorTelemetry() }
      letGoOfCapture()
      this.letSleep = getDesktop().system.keepAwake('Storing the recording')
    }
    if (!isQuitting()) return true
    if (!this.mayLoseEnd) {
      this.mayLoseEnd = true
      // The session may end before the program is given up.
      void keepNotice(this.videoPath, END_IS_MISSING)
      // Whatever follows then need not find out first that the disk says nothing.
      void isAnswering(this.videoPath)
    }
    return false
  }

  async forgetLoss(): Promise<void> {
    if (this.mayLoseEnd) await takeNotice(this.videoPath)
  }

  async end(): Promise<void> {
    this.letSleep()
    await (this.late ? filesInWork.finish(this.videoPath) : setRunningCapture(null))
  }
}
