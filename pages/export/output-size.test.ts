/*
 * Checks picture sizes and bit rates against worked numbers. Sizes are written as text such as
 * 1920x1080, which `size` turns into objects for both the input and the expected side. Most cases
 * are tables of single calls; one test instead sweeps 2000 made-up recordings through
 * `computeAspectOutputSize`, the quality and GIF scaling and `computeRenderLayout`, to see whether
 * rounding to even sides leaves a visible border.
 */
import { expect, test } from 'vitest'
import { computeRenderLayout } from '../render/scene/layout'
import { computeAspectOutputSize, computeExportBitrate, gifOutputSize, qualityOutputSize, roomyOutputSize } from './output-size'

const size = (text: string) => {
  const [width, height] = text.split('x').map(Number)
  return { width: width!, height: height! }
}

test.each([
  ['1920x1080', '16:9', '1920x1080'], ['1920x1080', '9:16', '1080x1920'], ['1920x1080', '1:1', '1080x1080'], ['1920x1080', '4:3', '1440x1080'],
  ['2560x1600', '16:9', '2560x1440'], ['1080x1920', '16:9', '1920x1080'], ['1366x768', '4:5', '768x960'], ['1367x769', 'native', '1366x768'],
])('%s as %s is %s', (source, ratio, expected) => {
  expect(computeAspectOutputSize(size(source), ratio)).toEqual(size(expected))
})

test.each([
  ['a chat window', '760x800', '16:9', '1422x800'], ['a wide window', '1100x800', '16:9', '1422x800'], ['a window in an upright film', '1100x800', '9:16', '1080x1920'],
  ['a screen of full HD', '1920x1080', '16:9', '1920x1080'], ['a larger screen', '2560x1600', '16:9', '2560x1440'], ['an upright phone', '1080x2340', '1:1', '1080x1080'],
  ['a window in its own shape', '760x800', 'native', '760x800'],
])('the film of %s of %s as %s has room for all of it: %s', (_name, source, ratio, expected) => {
  expect(roomyOutputSize(size(source), ratio)).toEqual(size(expected))
})

test('a recording without a background fills its film, whatever its window, its crop and the quality', () => {
  const gaps: string[] = []
  for (let index = 0; index < 2000; index += 1) {
    // Remainders spread the windows over widths 300 to 2599 and heights 200 to 1499 and stay the
    // same on each run, so a failing case can be repeated.
    const video = { width: 300 + ((index * 977) % 2300), height: 200 + ((index * 571) % 1300) }
    // Odd indexes get a crop that stays inside the picture: x ends at 0.1 + 0.89 = 0.99 at most,
    // the height at about 0.96.
    const cropRegion = index % 2 ? { x: 0.1, y: 0, width: 0.3 + (index % 60) / 100, height: 0.35 + (index % 47) / 75 } : undefined
    const { width = 1, height = 1 } = cropRegion ?? {}
    const full = computeAspectOutputSize({ width: video.width * width, height: video.height * height }, 'native')
    const sizes = [...(['source', 'high', 'good', 'medium'] as const).map((quality) => qualityOutputSize(full, quality)), gifOutputSize(full, 'medium')]
    for (const canvas of sizes) {
      const { outline } = computeRenderLayout({ canvas, video, cropRegion, padding: 0, borderRadius: 0 })!
      // An outline that starts right of or below the corner leaves a gap; the tolerance only
      // absorbs floating-point noise.
      if (outline.x > 1e-6 || outline.y > 1e-6) gaps.push(`${video.width}x${video.height} as ${canvas.width}x${canvas.height}`)
    }
  }
  expect(gaps).toEqual([])
})

test('quality and GIF presets scale to even sides', () => {
  const full = size('1920x1080')
  expect((['source', 'high', 'good', 'medium'] as const).map((quality) => qualityOutputSize(full, quality))).toEqual(['1920x1080', '1728x972', '1440x810', '1152x648'].map(size))
  // 1366x768 at a height of 720 gives 1280.6, rounded to 1281 and raised to 1282. A source no
  // taller than its preset comes back as it is, odd sides included.
  expect([gifOutputSize(size('1366x768'), 'medium'), gifOutputSize(full, 'large'), gifOutputSize(size('801x601'), 'original')]).toEqual(['1282x720', '1920x1080', '801x601'].map(size))
})

test.each([
  ['1920x1080', 30, 'source', 'balanced', false, 15_000_000],
  ['1920x1080', 30, 'source', 'balanced', true, 22_000_000],
  ['1728x972', 30, 'high', 'balanced', true, 14_400_000],
  ['1920x1080', 60, 'source', 'balanced', true, 31_112_698],
  ['1920x1080', 30, 'source', 'fast', true, 3_000_000],
  ['1152x648', 24, 'medium', 'fast', false, 2_000_000],
] as const)('%s at %i, %s, %s, host road %s: %i bit/s', (text, frameRate, quality, encodingMode, useModernNativeStaticLayout, expected) => {
  // The third row: 20,000,000 halved is 10,000,000, but the floor of 16,000,000 times a load of
  // 0.9 lifts it to 14,400,000.
  expect(computeExportBitrate({ ...size(text), frameRate, quality, encodingMode, useModernNativeStaticLayout })).toBe(expected)
})
