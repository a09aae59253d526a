/** Cuts text that comes in pieces into its lines; one without an end is not whole. */
export function createLineReader(onLine: (line: string) => void): (text: string) => void {
  let unfinished = ''
  return (text) => {
    const lines = (unfinished + text).split(/\r?\n/)
    unfinished = lines.pop()!
    lines.forEach(onLine)
  }
}
