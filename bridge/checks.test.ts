/*
 * Calls `checkedArguments` with real entries of the operation table and pins both outcomes: the
 * sentence of a refusal, and the list that comes back when everything passes. Nothing is mocked,
 * so the cases also depend on each operation's channel leading to its own checks.
 */
import { expect, test } from 'vitest'
import { checkedArguments } from './checks'
import { appApiOperations as operations } from './operations'
import type { ExportAudioMuxOptions } from './export-records'

const source = { id: 'screen:1:0', name: 'Screen 1', display_id: '1', thumbnail: null, appIcon: null, sourceType: 'screen' }
const sound: ExportAudioMuxOptions = { audioMode: 'trim-source', trimSegments: [{ startMs: 0, endMs: 10 }] }

test('a refusal names the field and what stood there', () => {
  // The segment from `sound` is well-formed and stays first, so the bad one sits at index 1, which
  // is the 1 in the expected path.
  const segments = (endMs: unknown) => ({ ...sound, trimSegments: [...sound.trimSegments!, { startMs: 0, endMs }] })
  for (const [operation, args, refusal] of [
    [operations.selectSource, [], 'At source: expected object, got nothing'],
    [operations.selectSource, [[source]], 'At source: expected object, got a list'],
    [operations.selectSource, [{ ...source, id: 7 }], 'At source.id: expected string, got a number'],
    [operations.selectSource, [{ ...source, sourceType: 'tab' }], 'At source.sourceType: expected "screen" or "window", got a string'],
    [operations.nativeVideoExportFinish, ['a', segments('10')], 'At options.trimSegments.1.endMs: expected number, got a string'],
    [operations.nativeVideoExportFinish, ['a', segments(NaN)], 'At options.trimSegments.1.endMs: expected number, got NaN'],
    [operations.appendPageRecording, ['a', 'text'], 'At bytes: expected bytes, got a string'],
  ] as const) {
    expect(() => checkedArguments(operation, [...args]), refusal).toThrow(refusal)
  }
})

test('what is well-formed passes, without fields that nobody knows', () => {
  const bytes = new Uint8Array(3)
  // `toBe` asks for the same object: recorded bytes must come through the check without a copy.
  expect(checkedArguments(operations.appendPageRecording, ['a', bytes])[1]).toBe(bytes)
  expect(checkedArguments(operations.nativeVideoExportFinish, ['a', sound])).toEqual(['a', sound])
  expect(checkedArguments(operations.setRecordingPreferences, [{ microphoneEnabled: true, recordingsDir: '/etc' }]))
    .toEqual([{ microphoneEnabled: true }])
  // `saveProjectFile` has no entry among the checks, so the project must come back as the very
  // object that went in.
  const project = { anything: 1 }
  expect(checkedArguments(operations.saveProjectFile, [project])[0]).toBe(project)
})
