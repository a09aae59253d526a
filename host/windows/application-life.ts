// The application ends when nothing is left that the user could see or that still works for the user.

const SETTLE_MS = 100

let switches = 0
let isInUse: () => boolean = () => true
let end: () => void = () => {}

export function endWhenUnused(inUse: () => boolean, endApplication: () => void): void {
  isInUse = inUse
  end = endApplication
}

/** Called when something that kept the application alive is gone. */
export function considerEnding(): void {
  setTimeout(() => {
    if (switches === 0 && !isInUse()) end()
  }, SETTLE_MS)
}

/** One window goes, another comes: in between there is none, and that is no reason to end. */
export async function whileSwitching<Result>(run: () => Promise<Result>): Promise<Result> {
  switches += 1
  try {
    return await run()
  } finally {
    switches -= 1
    considerEnding()
  }
}
