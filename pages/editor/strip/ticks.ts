const steps = [100, 200, 500, 1000, 2000, 5000, 10_000, 15_000, 30_000, 60_000, 120_000, 300_000, 600_000, 1_800_000, 3_600_000]
const LABEL_PX = 72

/** Round times along a ruler, far enough apart for their labels. */
export function rulerTicks(totalMs: number, widthPx: number): number[] {
  if (!(totalMs > 0) || !(widthPx > 0)) return []
  const least = (LABEL_PX / widthPx) * totalMs
  const step = steps.find((candidate) => candidate >= least) ?? steps.at(-1)!
  return Array.from({ length: Math.floor(totalMs / step) + 1 }, (_, index) => index * step)
}
