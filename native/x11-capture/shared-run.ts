/** Gives a function that does the task anew after each call, one run at a time. Calls that come before the next run has begun share it. */
export function sharedRun(task: () => Promise<void>): () => Promise<void> {
  let running = Promise.resolve()
  let next: Promise<void> | null = null
  return () => next ??= running = running.then(() => {
    next = null
    return task()
  }).catch(() => {})
}
