// Moments of a recording, in ms. The machine's clock may be put forward or back at any time; this one only ever goes on.
// Each process has its own, so a moment goes to another one in the machine's time, as it is at that moment.

/** Reads as the machine's clock did when the process began. */
export const steadyNow = () => performance.timeOrigin + performance.now()

/** How far the machine's clock is ahead. */
export function clockShift(): number {
  for (;;) {
    const before = steadyNow()
    const clock = Date.now()
    const after = steadyNow()
    // On a busy machine others may have had their turn between the two clocks.
    if (after - before < 5) return clock - (before + after) / 2
  }
}

export const toClockTime = (moment: number) => moment + clockShift()
export const fromClockTime = (time: number) => time - clockShift()
