/** Runs a step of the host and logs how long it took. */
export async function timed<Result>(step: string, run: () => Promise<Result>): Promise<Result> {
  console.log(`[PERF:MAIN] ${step}: STARTED`)
  const startedAt = performance.now()
  const result = await run()
  console.log(`[PERF:MAIN] ${step}: COMPLETED in ${Math.round(performance.now() - startedAt)}ms`)
  return result
}
