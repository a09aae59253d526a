/** Heard by the report sheet of the window, wherever that is. */
export const reportBugEvent = 'wl:report-bug'

export const requestBugReport = () => void window.dispatchEvent(new Event(reportBugEvent))
