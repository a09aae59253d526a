// An extension whose code never returns holds up the editor's page for good, and would again at each start. The page
// cannot tell, so the host asks it time and again, and leaves a mark on the disk for as long as no answer comes.

import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { errorText } from '../../bridge/error-text'
import type { DesktopWindow } from '../../desktop/desktop'

const askEveryMs = 1000
/** All in questions. */
const untilMarked = 4
const untilTold = 12
const untilToldAgain = 60

export class ExtensionWatch {
  private page: DesktopWindow | null = null
  private isGivenUp = false

  constructor(private readonly mark: string, private readonly onHeldUp: (page: DesktopWindow) => Promise<void>) {}

  /** Before a page runs what the user has installed. Answers whether the last page that did so was held up until its end. */
  begin(page: DesktopWindow): boolean {
    if (this.page === page) return false
    const wasHeldUp = existsSync(this.mark)
    this.page = page
    this.isGivenUp = false
    this.setMark(false)
    this.follow(page)
    return wasHeldUp
  }

  /** Before the page is closed for not answering. Until the user has decided that, it may answer again. */
  giveUp(): void {
    this.isGivenUp = true
  }

  private follow(page: DesktopWindow): void {
    let unanswered = 0
    let tellAt = untilTold
    const timer = setInterval(() => {
      if (unanswered === 0) {
        void page.whenResponsive().catch(() => {}).then(() => (unanswered = 0))
      }
      unanswered += 1
      this.setMark(unanswered > untilMarked)
      if (unanswered < tellAt) return
      tellAt = Infinity
      void this.onHeldUp(page).finally(() => (tellAt = unanswered > 1 ? unanswered + untilToldAgain : untilTold))
    }, askEveryMs)
    const releases = [
      page.on('closed', () => end({ wasHeldUp: this.isGivenUp || unanswered > untilMarked })),
      page.on('crashed', () => end({ wasHeldUp: true })),
    ]
    const end = ({ wasHeldUp }: { wasHeldUp: boolean }) => {
      clearInterval(timer)
      releases.forEach((release) => release())
      this.page = null
      this.setMark(wasHeldUp)
    }
  }

  /** At once: the application may be ended the next moment. */
  private setMark(isSet: boolean): void {
    if (isSet === existsSync(this.mark)) return
    try {
      if (isSet) writeFileSync(this.mark, '')
      else rmSync(this.mark)
    } catch (error) {
      console.warn(`[extensions] The next start will not know whether they held up the editor: ${errorText(error)}`)
    }
  }
}
