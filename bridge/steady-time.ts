// Moments of a recording, in ms. The machine's clock may be put forward or back at any time; this one only ever goes on.
// Each process has its own, so a moment goes to another one in the machine's time, as it is at that moment.

/** Reads as the machine's clock did when the process began. */
export const steadyNow = () => performance.timeOrigin + performance.now()

/** How far the machine's clock is ahead. */
export const clockShift = () => Date.now() - steadyNow()

export const toClockTime = (moment: number) => moment + clockShift()
export const fromClockTime = (time: number) => time - clockShift()
