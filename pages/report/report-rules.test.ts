/*
 * Checks what is settled before a report is sent: which descriptions are refused and in which
 * words, which files go along, how the reporter is told of them, and what context is gathered.
 * Most tests hand their input over as arguments. The last one works through `reportSlots` and the
 * action log, which are shared by the whole module, so the slots are emptied after each test.
 */
import { afterEach, expect, test } from 'vitest'
import type { CapturedEvent } from '../../bridge/records'
import { recordEditorAction } from '../shell/action-log'
import { reportSlots, type NarrationTiming, type ProjectContext } from '../shell/report-slots'
import { validateReportDescription } from './description-rules'
import { buildReportContext, buildReportFiles, describeEnclosures } from './report-context'

const noIssue = "Please describe the actual issue you're experiencing"
const noMeaning = 'Please provide a meaningful description'
const noWords = "That doesn't look like a valid description"
const tooShort = 'Please provide more detail about the issue'

// Null means accepted. Near pairs mark the borders: "aaaaa" is refused, but passes beside a real
// word; "angstrom units" is refused, but passes with a third word; "crashes" is too short, while
// "Exports crash" is enough. Chinese without spaces between words has to pass, though not one
// character five times over.
test.each([
  ['test', noIssue], ['Hello', noIssue], [' OK ', noIssue],
  ['aaaaa', noMeaning], ['----- -----', noMeaning], ['aaaaa broken', null], ['Film of 100000 frames has no sound', null], ['Error 0x80000000', null],
  ['It says Loading.....', null], ['-----\nTypeError: x is undefined\n-----', null],
  ['qwrtz plx', noWords], ['angstrom units', noWords], ['ababab abab', noWords],
  ['crashes', tooShort], ['Crash!', tooShort],
  ['crash', null], ['Exports crash', null], ['Scripts crash', null], ['OOM', null], ['screenshot', null], ['angstrom units here', null], ['书签不见了，请看看这里好吗', null],
  ['导出的 MP4 在 HTML 页面里不能播放，PNG 也不行', null], ['비디오를 MP4 로 내보내면 HTML 에서 재생되지 않아요', null], ['导出视频后没有声音', null], ['哈哈哈哈哈', noMeaning],
  ['TypeError: x is undefined\n        at render', null],
])('"%s" as a description: %s', (description, refusal) => {
  expect(validateReportDescription(description)).toBe(refusal)
})

const timing: NarrationTiming = {
  audioPath: 'C:\\voices\\take.wav', audioDurationSec: 2, segments: [], settings: {} as NarrationTiming['settings'], pacing: null, generatedAt: '2027-01-01T00:00:00.000Z',
}
const context = (audioPath: string) => ({
  videoLengthMs: 1000, recordingLengthMs: 2000, clips: [], zooms: [], audio: [{ audioPath, isNarration: true }],
  recordingPath: 'C:\\rec\\recording-1.mp4', project: { version: 1 },
}) as unknown as ProjectContext
const step: CapturedEvent = { t: 1, type: 'click' }
const names = (files: { name: string }[]) => files.map(({ name }) => name)

test('the files say what is open, and only of the take that is heard in it', () => {
  expect(buildReportFiles(null, null, [])).toEqual([])
  expect(names(buildReportFiles(null, timing, [step]))).toEqual(['narration-timing.json', 'capture-events.json'])
  // The take's path is not among this project's audio, so its timing stays out; without a project,
  // as above, it goes along. No steps, no capture-events.json.
  expect(names(buildReportFiles(context('other.wav'), timing, []))).toEqual(['editor-timeline.json', 'project.json'])
  // Taken by position, so the order of the files matters here. The recording's path is cut to its
  // file name, and the project has a file of its own instead of a place in the timeline.
  const [timeline, project, voice] = buildReportFiles(context(timing.audioPath), timing, [])
  expect(JSON.parse(timeline.text)).toEqual({
    videoLengthMs: 1000, recordingLengthMs: 2000, clips: [], zooms: [], audio: [{ audioPath: timing.audioPath, isNarration: true }], recording: 'recording-1.mp4',
  })
  expect(project.text).toBe('{"version":1}')
  expect(JSON.parse(voice.text).audioPath).toBe('take.wav')
})

test('whoever reports reads what goes along', () => {
  const nothing = { appState: [], activity: [], files: [], narrationScript: null, narrationPath: null, recordingPath: null }
  expect(describeEnclosures(nothing)).toBe("Sent along: Tavrix's logs.")
  const files = buildReportFiles(context('voice.wav'), null, [step])
  expect(describeEnclosures({ ...nothing, files, narrationPath: 'voice.wav', recordingPath: 'recording-1.mp4' })).toBe(
    "Sent along: the project, its recording with the pointer's path, the narration's text and voice, all that you did and typed in the browser while recording, and Tavrix's logs.",
  )
})

afterEach(() => Object.assign(reportSlots, { editorSummaryProvider: null, projectContextProvider: null, narrationScriptText: null }))

test('a report begins with what can be told; a view that fails is left out', () => {
  // 400 letters, to go over the 300 characters that a message may have.
  recordEditorAction('zoom', { text: 'z'.repeat(400) })
  expect(buildReportContext()).toMatchObject({ appState: [], narrationScript: null, files: [], narrationPath: null, recordingPath: null })
  expect(buildReportContext().activity[0].message).toHaveLength(300)
  // The throw costs only this view: the script's line and the narration's path must still arrive.
  reportSlots.editorSummaryProvider = () => { throw new Error('closing') }
  reportSlots.projectContextProvider = () => context('voice.wav')
  // Both sides of the limit: 300 letters are quoted whole, 301 are cut to 300 and an ellipsis. The
  // script itself keeps its full length, without the space and line break around it.
  for (const [length, end] of [[300, 'a"'], [301, 'a…"']] as const) {
    reportSlots.narrationScriptText = ` ${'a'.repeat(length)}\n`
    const { appState, narrationScript, narrationPath } = buildReportContext()
    expect([appState, narrationScript?.length, narrationPath]).toEqual([[`Narration script (${length} chars) starts: "${'a'.repeat(299)}${end}`], length, 'voice.wav'])
  }
})
