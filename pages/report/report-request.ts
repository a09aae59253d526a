/** Heard by the report sheet of the window, wherever that is. */
export const reportBugEvent = 'wl:report-bug'

let isUnheard = false

/** The sheet's code comes after the window: what was asked for before waits for it. */
export const takeUnheardRequest = () => {
  const wasUnheard = isUnheard
  isUnheard = false
  return wasUnheard
}

export const requestBugReport = () => {
  // Whoever hears it prevents its default.
  isUnheard = window.dispatchEvent(new Event(reportBugEvent, { cancelable: true }))
}
