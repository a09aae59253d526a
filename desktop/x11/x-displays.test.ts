/*
 * Runs XDisplays on a hand-made RANDR with two adjoining outputs at scale 1.5, and checks that
 * only the logical bounds are rounded.
 */
import { expect, test } from 'vitest'
import type { XDisplay } from './x-display'
import { XDisplays } from './x-displays'

test('a screen keeps its own pixels where the desktop is enlarged, however its place is rounded', async () => {
  const crtcs = [{ x: 0, y: 0, width: 1366, height: 768, mode: 1 }, { x: 1366, y: 0, width: 1921, height: 1080, mode: 1 }]
  const answers: Record<string, (of: number) => unknown> = {
    GetScreenResourcesCurrent: () => ({ config_timestamp: 0, outputs: [0, 1] }),
    GetOutputPrimary: () => 0,
    GetOutputInfo: (output) => ({ crtc: output + 1, connection: 0, name: `Output ${output}` }),
    GetCrtcInfo: (crtc) => crtcs[crtc - 1],
  }
  const x = {
    root: 1, numbers: async () => [], extension: async () => ({ SelectInput: () => {} }),
    askExtension: async (_extension: unknown, request: string, of: number) => answers[request](of),
  } as unknown as XDisplay
  const [, second] = (await XDisplays.open(x, 1.5)).all()
  // 1366 / 1.5 is 910.67 and 1921 / 1.5 is 1280.67, so both round up; scaling 911 back would give
  // 1366.5 instead of 1366.
  expect(second).toMatchObject({ bounds: { x: 911, width: 1281 }, physicalBounds: { x: 1366, y: 0, width: 1921, height: 1080 } })
})
