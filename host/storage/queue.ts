import { setTimeout as pause } from 'node:timers/promises'

/**
 * Has one piece of work done after another, whatever becomes of those before it. With `patienceMs`, what takes longer than that, as
 * on a disk that does not answer, goes on beside the next.
 */
export function makeQueue({ patienceMs }: { patienceMs?: number } = {}) {
  let last: Promise<unknown> = Promise.resolve()
  return <Value>(work: () => Promise<Value>): Promise<Value> => {
    const start = last
    const turn = start.then(work)
    const end = patienceMs === undefined ? turn : Promise.race([turn, start.then(() => pause(patienceMs, null, { ref: false }))])
    last = end.catch(() => {})
    return turn
  }
}

/** A queue for each name. */
export function makeQueues() {
  const queues = new Map<string, ReturnType<typeof makeQueue>>()
  return <Value>(name: string, work: () => Promise<Value>): Promise<Value> => {
    const queue = queues.get(name) ?? makeQueue()
    queues.set(name, queue)
    return queue(work)
  }
}
