/** Of a chosen source, once its window has closed: another one may get that one's number. */
export const closedWindowId = 'window:closed'
