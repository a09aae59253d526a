// What the host takes from pages where it reaches a file or a program: checked once, at the door. Arguments that a handler
// reads as outside data anyway (projects, cursor samples, microphone timing) pass as they are, and so do frames of exports.

import * as z from 'zod/mini'
import { avatarJobRequest } from './avatar-records'
import { captionsRequest } from './caption-records'
import { exportAudioMuxOptions, finalizeExportRequest, introOutroCardClipRequest, nativeExportStartOptions } from './export-records'
import { narrationOptions } from './narration-records'
import type { ArgsOf, Operation } from './operation'
import { appApiOperations, wrenlowOperations } from './operations'
import {
  captureSource, captureSourceQuery, currentVideoOptions, hudShape, isBytes, nativeRecordingOptions, recordingPreferences, recordingSession, type Bytes,
} from './records'
import { staticLayoutExportRequest } from './static-layout-records'

/**
 * An argument that may be left out must have an optional check, or the table does not compile.
 * `unknown` admits undefined too, which is why `preset` is wrapped in `z.optional`.
 */
type Check<Value> = undefined extends Value ? z.ZodMiniOptional<z.ZodMiniType<Value>> : z.ZodMiniType<Value>
/** One record for each argument: its name in refusals, and its check. */
type ChecksOf<Args extends unknown[]> = { [Index in keyof Args]-?: Record<string, Check<Args[Index]>> }
/**
 * Names are optional here, so an operation without an entry compiles, and its arguments pass as
 * they are.
 */
type Checks<Table> = { [Name in keyof Table]?: ChecksOf<ArgsOf<Table[Name]>> }

const text = z.string()
/**
 * A failed custom check has neither of the codes that `expectation` words itself, so this message
 * goes into the refusal as it stands and has to read well after "At bytes:".
 */
const bytes = z.custom<Bytes>(isBytes, 'expected bytes')
const optional = z.optional
/** Becomes a file's name. */
const pictureName = text.check(z.regex(/^[\w-]+$/, 'expected letters and digits'))

/** Longer ones fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1

const operations = { ...appApiOperations, ...wrenlowOperations }

/**
 * A check's place in its list is the argument's place in the call, so the order must follow the
 * operation's parameters. Each record holds one key, and that key is what a refusal calls the
 * argument: `{ text }` gives "At text: …". `satisfies` compares the table with the operations'
 * types yet keeps its exact keys for the lookup below.
 */
const checks = {
  hudOverlaySetShape: [{ shape: hudShape }],
  writeClipboard: [{ text }],
  getSources: [{ query: optional(captureSourceQuery) }],
  selectSource: [{ source: captureSource }],
  showSourceHighlight: [{ source: captureSource }],

  prepareNativeScreenRecording: [{ source: captureSource }, { options: nativeRecordingOptions }],
  startNativeScreenRecording: [{ source: captureSource }, { options: optional(nativeRecordingOptions) }],
  startFfmpegRecording: [{ source: captureSource }],
  storeRecordedVideo: [{ video: bytes }, { fileName: text }],
  openPageRecording: [{ fileName: text }],
  appendPageRecording: [
    { recordingId: text }, { bytes }, { stretches: optional(z.array(z.object({ startMs: z.number(), endMs: z.optional(z.number()) }))) },
  ],
  setCurrentVideoPath: [{ videoPath: text }, { options: optional(currentVideoOptions) }],
  setCurrentRecordingSession: [
    { session: z.nullable(recordingSession) }, { options: optional(z.object({ preserveProjectPath: optional(z.boolean()) })) },
  ],
  noteRunningTake: [{ session: recordingSession }],
  saveEditorPreset: [{ id: text }, { preset: z.optional(z.unknown()) }, { picture: optional(z.object({ name: pictureName, content: text })) }],
  deleteEditorPreset: [{ id: text }],
  readPresetPicture: [{ name: pictureName }],
  setRecordingPreferences: [{ preferences: z.partial(recordingPreferences) }],
  setCountdownDelay: [{ delaySec: z.number() }],

  checkForAppUpdates: [{ options: optional(z.object({ inline: optional(z.boolean()) })) }],
  downloadAvailableUpdate: [{ installAfterDownload: z.boolean() }],
  deferDownloadedUpdate: [{ delayMs: optional(z.number().check(z.positive(), z.maximum(LONGEST_TIMER_MS))) }],
  setRepo: [{ repositoryId: text }, { repositoryName: text }],

  getLocalMediaUrl: [{ mediaPath: text }],
  revealInFolder: [{ path: text }],

  generateAutoCaptions: [{ captionsRequest }],
  resumeAutoCaptions: [{ videoPath: text }],
  generateNarration: [{ script: text }, { options: optional(narrationOptions) }],
  generateAvatar: [{ avatarJobRequest }],
  resumeAvatar: [{ recordingPath: text }],
  searchAvatarGroups: [{ searchText: text }],
  listGroupLooks: [{ avatarGroupId: text }],

  nativeStaticLayoutExport: [{ staticLayoutExportRequest }],
  nativeStaticLayoutExportCancel: [{ sessionId: text }],
  nativeVideoExportStart: [{ startOptions: nativeExportStartOptions }],
  nativeVideoExportFinish: [{ sessionId: text }, { options: optional(exportAudioMuxOptions) }],
  muxExportedVideoAudio: [{ video: bytes }, { options: exportAudioMuxOptions }],
  muxExportedVideoAudioFromPath: [{ tempPath: text }, { options: exportAudioMuxOptions }],
  decodeExportSound: [{ mediaPath: text }, { tempPath: text }],
  encodeExportSound: [{ options: exportAudioMuxOptions }, { tempPath: text }],
  openExportStream: [{ options: optional(z.object({ extension: optional(text) })) }],
  writeExportStreamChunk: [{ streamId: text }, { position: z.number() }, { bytes }],
  closeExportStream: [{ streamId: text }, { options: optional(z.object({ abort: optional(z.boolean()) })) }],
  finalizeExportedVideo: [{ finalizeRequest: finalizeExportRequest }],
  exportIntroOutroCard: [{ cardClipRequest: introOutroCardClipRequest }],
  discardIntroOutroFrames: [{ dir: text }],
  saveExportedVideo: [{ file: bytes }, { fileName: text }],
  writeExportedVideoToPath: [{ file: bytes }, { path: text }],
} satisfies Checks<typeof operations>

/**
 * Keyed by channel, since that is all `checkedArguments` reads of an operation. Two checked
 * operations on one channel would leave only the later one's checks.
 */
const byChannel = new Map<string, Record<string, z.ZodMiniType>[]>(
  Object.entries(checks).map(([name, args]) => [operations[name as keyof typeof checks].channel, args]),
)

/** What a page sent, without fields that nobody knows. Throws a sentence that names the first field that is wrong. */
export function checkedArguments({ channel }: Operation, args: unknown[]): unknown[] {
  const expected = byChannel.get(channel)
  if (!expected) return args
  // Goes through the checks, not through what was sent: a missing argument reaches its check as
  // undefined, and surplus ones are dropped. `selectSource` with an empty list is thus refused
  // with "got nothing", while `deferDownloadedUpdate` with an empty list yields one undefined.
  return expected.map((argument, index) => {
    const [[name, check]] = Object.entries(argument)
    const result = z.safeParse(check, args[index])
    if (!result.success) throw new TypeError(refusal(name, args[index], result.error.issues[0]))
    // The parsed value, not `args[index]`: objects come out of the parse without their unknown
    // fields, so handlers must go on with the returned list.
    return result.data
  })
}

/**
 * The issue says where the fault is, and the value there is looked up again in what was sent. With
 * the path trimSegments, 1, endMs the walk ends at "10", which gives "At
 * options.trimSegments.1.endMs: expected number, got a string". An empty path leaves the argument
 * itself.
 */
function refusal(name: string, argument: unknown, issue: z.core.$ZodIssue): string {
  const given = issue.path.reduce<unknown>((value, key) => (value as Record<PropertyKey, unknown>)[key], argument)
  // `String` comes before `join` because a key may be a symbol, on which `join` throws.
  return `At ${[name, ...issue.path].map(String).join('.')}: ${expectation(issue)}, got ${kindOf(given)}`
}

/**
 * Wrong types and values outside a fixed set are worded here, the latter quoted as in "screen" or
 * "window". Whatever else fails brings its own message, so a message given to a check should begin
 * with "expected".
 */
function expectation(issue: z.core.$ZodIssue): string {
  if (issue.code === 'invalid_type') return `expected ${issue.expected}`
  if (issue.code === 'invalid_value') return `expected ${issue.values.map((value) => JSON.stringify(value)).join(' or ')}`
  return issue.message
}

/**
 * Names the kind and not the content, so that no long text or private value lands in the error.
 * The order matters: NaN and the infinities would otherwise read "expected number, got a number",
 * and `typeof` calls both null and lists objects.
 */
function kindOf(value: unknown): string {
  if (value === undefined) return 'nothing'
  if (value === null || Number.isNaN(value) || value === Infinity || value === -Infinity) return String(value)
  if (Array.isArray(value)) return 'a list'
  return typeof value === 'object' ? 'an object' : `a ${typeof value}`
}
