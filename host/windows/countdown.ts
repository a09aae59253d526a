// The seconds before a recording. One run at a time, and exactly one answer for each start: whatever happens to
// the window, the recorder that waits for the answer must get on.

import { appApiOperations } from '../../bridge/operations'
import type { DesktopWindow } from '../../desktop/desktop'
import { handle, send } from '../bridge'
import { closeCountdownWindow, createCountdownWindow } from './windows'

export type CountdownAnswer = { success: boolean; cancelled?: boolean; error?: string }

interface CountdownScreen {
  open(): Promise<DesktopWindow>
  close(): void
}

interface Run {
  remainingSec: number
  timer: NodeJS.Timeout | null
  answer(answer: CountdownAnswer): void
}

export class Countdown {
  private run: Run | null = null

  constructor(private readonly screen: CountdownScreen) {}

  /** Null when nothing is counted. */
  get remainingSec(): number | null {
    return this.run?.remainingSec ?? null
  }

  start(seconds: number): Promise<CountdownAnswer> {
    if (this.run) return Promise.resolve({ success: false, error: 'Countdown already in progress' })
    if (!Number.isFinite(seconds)) return Promise.resolve({ success: false, error: 'The countdown needs a number of seconds' })
    return new Promise((answer) => {
      const run: Run = { remainingSec: seconds, timer: null, answer }
      this.run = run
      void this.count(run)
    })
  }

  cancel(): void {
    if (this.run) this.end(this.run, { success: false, cancelled: true })
    else this.screen.close()
  }

  private async count(run: Run): Promise<void> {
    let window: DesktopWindow | null = null
    try {
      window = await this.screen.open()
      if (this.run !== run) {
        // Cancelled before the window was there to be closed.
        if (!window.isGone()) window.destroy()
        return
      }
      await window.whenLoaded()
    } catch (error) {
      // Closed by the user before it showed a number.
      if (window?.isGone()) return this.end(run, { success: false, cancelled: true })
      // The take begins when the user expects it, though nobody sees the seconds.
      console.error('The countdown cannot be shown:', error)
    }
    if (this.run !== run) return
    // It has the keyboard, so Alt+F4 falls on it.
    window?.on('closed', () => this.end(run, { success: false, cancelled: true }))
    send(window, appApiOperations.onCountdownTick, run.remainingSec)
    run.timer = setInterval(() => {
      run.remainingSec -= 1
      if (run.remainingSec <= 0) this.end(run, { success: true })
      else send(window, appApiOperations.onCountdownTick, run.remainingSec)
    }, 1000)
  }

  private end(run: Run, answer: CountdownAnswer): void {
    if (this.run !== run) return
    this.run = null
    if (run.timer) clearInterval(run.timer)
    this.screen.close()
    run.answer(answer)
  }
}

const countdown = new Countdown({ open: createCountdownWindow, close: closeCountdownWindow })

export const cancelCountdown = () => countdown.cancel()

/** `onStart`: what takes a moment may begin now. */
export function registerCountdownIpc(onStart: (seconds: number) => void): void {
  handle(appApiOperations.startCountdown, (_page, seconds) => {
    const answer = countdown.start(seconds)
    if (countdown.remainingSec !== null) onStart(seconds)
    return answer
  })
  handle(appApiOperations.cancelCountdown, () => {
    countdown.cancel()
    return { success: true }
  })
  handle(appApiOperations.getActiveCountdown, () => ({ success: true, seconds: countdown.remainingSec }))
}
