const underWay = new Set<Promise<unknown>>()

/** Notes work that a test waits for. */
export function noteWork<Answer>(work: Promise<Answer>): Promise<Answer> {
  const forget = () => void underWay.delete(work)
  underWay.add(work)
  work.then(forget, forget)
  return work
}

/** A test that has reached its limit goes on unseen, and the next one would find its files. For `afterEach`. */
export async function endOfWork(): Promise<void> {
  while (underWay.size > 0) await Promise.allSettled(underWay)
}
