// What the application knows about the user's work at the moment a report begins. Whatever cannot be read is left out.

import type { CapturedEvent } from '../../bridge/records'
import type { ReportFile } from '../../bridge/report-records'
import { pathBaseName } from '../model/wording'
import { EditorActionLog } from '../shell/action-log'
import { reportSlots, type NarrationTiming, type ProjectContext } from '../shell/report-slots'

/**
 * In characters, for one entry of the activity as well as for the start of the script.
 */
const EXCERPT_LENGTH = 300

export interface ReportContext {
  /** Lines to read. */
  appState: string[]
  narrationScript: string | null
  /** What the user did, oldest first. */
  activity: { type: 'editor'; message: string; timestamp: string }[]
  files: ReportFile[]
  narrationPath: string | null
  recordingPath: string | null
}

/**
 * A provider that is not set, has no answer or throws comes out as null alike, so a broken one
 * costs only its own share of the report.
 */
function ask<Answer>(provider: (() => Answer) | null): Answer | null {
  try {
    return provider?.() ?? null
  } catch {
    return null
  }
}

export function buildReportContext(): ReportContext {
  // An empty script, or one of blanks alone, becomes null like a missing one, so a single check
  // serves for all of them below.
  const script = reportSlots.narrationScriptText?.trim() || null
  const project = ask(reportSlots.projectContextProvider)
  return {
    appState: [...ask(reportSlots.editorSummaryProvider) ?? [], ...(script ? [describeScript(script)] : [])],
    narrationScript: script,
    activity: EditorActionLog.map(({ action, details, at }) => ({
      type: 'editor',
      message: (details === undefined ? action : `${action} ${JSON.stringify(details)}`).slice(0, EXCERPT_LENGTH),
      timestamp: at,
    })),
    files: buildReportFiles(project, reportSlots.lastNarrationTiming, reportSlots.capturedEventsSnapshot ?? []),
    narrationPath: project?.audio.find(({ isNarration }) => isNarration)?.audioPath ?? null,
    recordingPath: project?.recordingPath ?? null,
  }
}

/** What goes with a report beside its words and pictures, so that nobody sends typed texts or a voice unawares. */
export function describeEnclosures({ files, narrationScript, narrationPath, recordingPath }: ReportContext): string {
  // Asked of the finished list and not of the project, so a file that could not be written is not
  // announced. The names must stay the same as in buildReportFiles, as only these strings link the
  // two.
  const has = (name: string) => files.some((file) => file.name === name)
  const enclosed = [
    has('project.json') && 'the project',
    recordingPath && "its recording with the pointer's path",
    (narrationScript || narrationPath) && "the narration's text and voice",
    has('capture-events.json') && 'all that you did and typed in the browser while recording',
    "Tavrix's logs",
  ].filter((each) => typeof each === 'string')
  return `Sent along: ${new Intl.ListFormat('en').format(enclosed)}.`
}

function describeScript(script: string): string {
  // Blanks and line breaks are folded before the cut, so the excerpt is one line of at most 300
  // characters. The count beside it is that of the script before the folding.
  const start = script.replace(/\s+/g, ' ').slice(0, EXCERPT_LENGTH)
  return `Narration script (${script.length} chars) starts: "${start}${script.length > EXCERPT_LENGTH ? '…' : ''}"`
}

const indented = (value: unknown) => JSON.stringify(value, null, 1)

/**
 * Without a project there is nothing to compare a narration with, and its timing goes along. A
 * value that JSON cannot write ends the whole run, so the files that would have come after it are
 * missing too.
 */
export function buildReportFiles(
  context: ProjectContext | null, timing: NarrationTiming | null, capturedEvents: readonly CapturedEvent[],
): ReportFile[] {
  const files: ReportFile[] = []
  try {
    if (context) {
      // Both are taken out of the timeline: the path comes back as a bare file name, and the
      // project gets a file of its own.
      const { recordingPath, project, ...timeline } = context
      files.push({ name: 'editor-timeline.json', text: indented({ ...timeline, recording: recordingPath && pathBaseName(recordingPath) }) })
      if (project) files.push({ name: 'project.json', text: JSON.stringify(project) })
    }
    // A take for another recording says nothing about this one.
    if (timing && (!context || context.audio.some(({ audioPath }) => audioPath === timing.audioPath))) {
      files.push({ name: 'narration-timing.json', text: indented({ ...timing, audioPath: pathBaseName(timing.audioPath) }) })
    }
    if (capturedEvents.length) files.push({ name: 'capture-events.json', text: indented(capturedEvents) })
  } catch {
    // Those made before go along.
  }
  return files
}
