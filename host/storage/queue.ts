/** Has one piece of work done after another, whatever becomes of those before it. */
export function makeQueue() {
  let last: Promise<unknown> = Promise.resolve()
  return <Value>(work: () => Promise<Value>): Promise<Value> => {
    const turn = last.catch(() => {}).then(work)
    last = turn
    return turn
  }
}
