/*
 * Pins down how platform strings are sorted into kinds and how the lines of an export's error text
 * follow one another.
 */
import { expect, test } from 'vitest'
import { buildModernExportError, platformFromString } from './export-errors'

test('platforms are told apart, also where one name contains another', () => {
  expect(['Win32', 'Linux x86_64', 'MacIntel', 'darwin', 'iPhone', ''].map(platformFromString)).toEqual(['win32', 'linux', 'darwin', 'darwin', 'darwin', 'unknown'])
})

test('the error text names the reason, the road, and what can be done', () => {
  const at = { platform: 'Linux', backendPreference: 'auto', width: 1920, height: 1080, frameRate: 30, encodeBackend: 'webcodecs', encoderName: 'avc1' } as const
  const text = buildModernExportError(new Error('Video encoding not supported on this system.'), { ...at, lastNativeExportError: 'no FFmpeg' })
  // Only the first eight lines are compared whole. No renderBackend is given, so no Renderer line
  // stands between output and encoder.
  expect(text.split('\n').slice(0, 8)).toEqual([
    'Doduzovev (Beta) export failed.',
    'Reason: Video encoding not supported on this system.',
    'Platform: Linux',
    'Requested backend mode: auto',
    'Output: 1920x1080 @ 30 FPS',
    'Encoder path: WebCodecs (avc1)',
    'Devido fallback: no FFmpeg',
    'Suggested actions:',
  ])
  expect(text).toContain('- Try Good or Medium quality')
  // The reason already holds the fallback text here, so a line of its own would say it twice.
  expect(buildModernExportError('no FFmpeg', { ...at, lastNativeExportError: 'no FFmpeg' })).not.toContain('Devido fallback')
})
