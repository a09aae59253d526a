// What an agent can do with the application: record, read the browser's steps, and work its windows.

import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import * as z from 'zod/mini'
import { errorText } from '../../bridge/error-text'
import type { StudioAction, StudioArgs } from '../../bridge/studio-records'
import { DEV_SERVER_MODE } from '../storage/folders'
import { isRecording } from '../recording-state'
import { appVersion } from '../release'
import { refreshAiAccess } from '../scripts/ai-access'
import { getAuthStatus } from '../service/stored-sign-ins'
import { getActiveCaptureSession, getStepsSoFar } from '../steps/capture-session'
import { listConnectedExtensions } from '../steps/browser-extension-connections'
import { runEditorAutomation } from './editor-automation'
import { formatEventLine } from './event-line'
import { requestRemoteRecord } from './remote-record'
import {
  captureWindow, clickTarget, evalInWindow, formatWindowSnapshot, hoverTarget, listAppWindows, pressKeyInWindow, readWindowSnapshot,
  resolveTargetWindow, scrollTarget, typeIntoWindow, waitForWindowText,
} from './window-automation'

/**
 * `enum`, `array`, `minLength` and `minimum` stay behind `z.`; `enum` is a reserved word and could
 * not be a plain local name.
 */
const { boolean, describe, int, number, optional, string } = z

/**
 * The input shapes below spread this one. Without an id the handlers pass `undefined` on, and
 * resolveTargetWindow picks a window itself, waiting up to 3 s for one to show.
 */
const WINDOW = { windowId: optional(int().check(describe('From list_windows. Default: the focused window, else the biggest visible one'))) }
/**
 * Nothing here demands a ref or a text. With neither, type_text writes into the focused field,
 * while click and hover need x and y instead.
 */
const TARGET = {
  ...WINDOW,
  ref: optional(string().check(describe('Element ref from read_window, e.g. e12'))),
  text: optional(string().check(describe('Visible label to match instead of a ref, e.g. Export'))),
}
/**
 * A ref or text wins over x and y in click and hover. Their points are checked later against the
 * page's own size, since a schema cannot know it.
 */
const PLACE = { ...TARGET, x: optional(number()), y: optional(number()) }

const DEFAULT_TEXT_WAIT_MS = 10_000

/**
 * Strings go out as they are, so prepared lines are not quoted a second time; other values become
 * indented JSON. `undefined` has no JSON form, so handlers must return something else.
 */
const toolText = (value: unknown): CallToolResult =>
  ({ content: [{ type: 'text', text: typeof value === 'string' ? value : JSON.stringify(value, null, 2) }] })

const toolError = (text: string): CallToolResult => ({ ...toolText(`error: ${text}`), isError: true })

/** What goes wrong at a window is for the agent to read, and to try otherwise. */
const atWindow = <Input>(act: (input: Input) => unknown) => async (input: Input): Promise<CallToolResult> => {
  // The `await` has to stay inside the `try`: `act` may return a value or a promise, and a
  // rejection would otherwise slip past the `catch`.
  try {
    return toolText(await act(input))
  } catch (error) {
    return toolError(errorText(error))
  }
}

/**
 * A missing, closed or slow editor comes back as `ok: false` with an error text, not as an
 * exception, so it reaches the agent as ordinary text without `isError`. `limitMs` bounds the wait
 * for the studio's answer.
 */
const inStudio = (action: StudioAction, limitMs: number) => async (args: StudioArgs): Promise<CallToolResult> =>
  toolText(await runEditorAutomation(action, args, limitMs))

/** A fresh one for each request; everything lasting lives in the application itself. */
export function createAgentMcpServer(): McpServer {
  const server = new McpServer({ name: 'tavrix', version: appVersion })
  addRecorderTools(server)
  addNarrationTools(server)
  addWindowTools(server)
  return server
}

function addRecorderTools(server: McpServer): void {
  server.registerTool('recorder_status', {
    description: 'Is Tavrix recording, how many browser steps were captured, and is the user logged in (needed for AI script + voice).',
  }, async () => {
    // The full list is fetched though only its length is reported; get_events hands out the steps
    // themselves.
    const steps = await getStepsSoFar()
    // Neither call needs the other's result, so they run side by side; if one rejects, the whole
    // status fails.
    const [{ selectedRepoName }, access] = await Promise.all([getAuthStatus(), refreshAiAccess()])
    // Recording state and session are read after the waits above, so they are current. `?? null`
    // keeps `sessionId` in the JSON, which drops undefined keys.
    return toolText({
      recording: isRecording(), sessionId: getActiveCaptureSession()?.id ?? null, capturedSteps: steps.length,
      // Testers may have their scripts written, too.
      loggedIn: access.ok, repo: selectedRepoName,
      extensionsConnected: await listConnectedExtensions(),
    })
  })
  // The spread is evaluated first, so the extensions are listed after the start has succeeded or
  // failed, and are reported in both cases.
  server.registerTool('start_recording', {
    description: 'Start a screen recording (last-used screen, else the primary display). Every CONNECTED Chrome extension starts capturing clicks at the same moment — check extensionsConnected (here or in recorder_status) includes the profile you will drive; a sleeping extension is missing and misses the start until a page event wakes it. Returns once frames are being recorded (after any countdown).',
  }, async () => toolText({ ...await requestRemoteRecord('start'), extensionsConnected: await listConnectedExtensions() }))
  // With nothing being recorded this still answers `ok: true`. During a start that is only coming
  // up, it calls that start off.
  server.registerTool('stop_recording', {
    description: 'Stop the recording. Tavrix opens the editor with the video; captured steps are ready a few seconds later (get_events).',
  }, async () => toolText(await requestRemoteRecord('stop')))
  server.registerTool('get_events', {
    description: 'Captured browser steps of the current/last recording, one per line: seconds from recording start, type, the element the pointer acted on, and the page. Use these times to line narration up with what is on screen.',
    inputSchema: { raw: optional(boolean().check(describe('Return full JSON instead of lines'))) },
  }, async ({ raw }) => {
    const events = await getStepsSoFar()
    // Raw output skips the fallback sentence below: no steps give an empty JSON array.
    if (raw) return toolText(events)
    // Joining no lines gives an empty string, which is falsy, so the agent gets a sentence instead
    // of a blank answer.
    return toolText(events.map(formatEventLine).join('\n') || 'No captured steps yet.')
  })
}

function addNarrationTools(server: McpServer): void {
  // Without an inputSchema the SDK calls the handler with its request context as first argument.
  // The wrapper keeps that from being sent to the studio as its arguments.
  server.registerTool('get_narration_state', {
    description: "What the editor's narration studio holds: script text, video length, whether audio was generated and added.",
  }, () => inStudio('state', 15_000)({}))
  // The parsed input is passed on unchanged as the studio's arguments, so the schema's keys must
  // be those of StudioArgs. The limit is four minutes, against the one-minute default of
  // runEditorAutomation.
  server.registerTool('generate_script', {
    description: "Ask Wrenlow's AI to write the narration from the captured steps (and screenshots of silent stretches). Replaces the studio's script and returns it.",
    inputSchema: {
      lang: optional(z.enum(['en', 'hi', 'hinglish']).check(describe("Script + voice language. Default: the studio's setting"))),
      parts: optional(z.enum(['continue', 'rewrite-all']).check(describe("This recording continues an earlier one of the same walkthrough. 'continue' writes THIS part only, knowing what the earlier parts already said (no second introduction); 'rewrite-all' writes one script covering every part. Default: stands on its own."))),
    },
  }, inStudio('generate-script', 240_000))
  // An empty script is refused by the schema before the editor is asked; one of spaces alone
  // passes.
  server.registerTool('set_script', {
    description: 'Put your own narration script into the studio (replaces the current one). Write it paced to the step times from get_events.',
    inputSchema: { text: string().check(z.minLength(1)) },
  }, inStudio('set-script', 15_000))
  // Takes no input, hence the wrapper as in get_narration_state. Five minutes is the longest limit
  // among the studio tools.
  server.registerTool('generate_audio', {
    description: "Voice the studio's script (text-to-speech with the studio's voice/language). Returns the audio path and its length.",
  }, () => inStudio('generate-audio', 300_000)({}))
  // A negative start is refused by the schema. An omitted one is not filled in here; the studio
  // receives no `startSec`.
  server.registerTool('add_audio_to_video', {
    description: 'Place the generated narration audio on the video timeline so it is in the export.',
    inputSchema: { startSec: optional(number().check(z.minimum(0), describe('Where the narration starts in the video. Default 0'))) },
  }, inStudio('add-audio-to-video', 30_000))
}

/**
 * Handlers resolve the window first and then act on it. Rest destructuring takes `windowId` out,
 * so the functions in window-automation get only the query that concerns the page.
 */
function addWindowTools(server: McpServer): void {
  server.registerTool('list_windows', {
    description: 'Every Tavrix window (Home, editor, recorder HUD…) with its id.',
  }, atWindow(listAppWindows))
  server.registerTool('read_window', {
    description: 'Everything you can interact with in a window — buttons, inputs, tabs, links — one per line with a ref (e12), its label, value and state. Refs change when the screen changes: read again after navigating.',
    inputSchema: WINDOW,
  }, atWindow(async ({ windowId }) => {
    // Resolved once and used for both reading and formatting, so the id in the heading belongs to
    // the window whose elements follow.
    const window = await resolveTargetWindow(windowId)
    return formatWindowSnapshot(window, await readWindowSnapshot(window))
  }))
  server.registerTool('screenshot_window', {
    description: 'PNG of a window, to see what is on screen.',
    inputSchema: WINDOW,
  }, async ({ windowId }) => {
    // Has its own `try` because atWindow would turn the result into text, and this one must carry
    // an image.
    try {
      const { png, width, pageWidth } = await captureWindow(await resolveTargetWindow(windowId))
      const picture = { type: 'image' as const, data: png.toString('base64'), mimeType: 'image/png' }
      // Equal widths mean one picture pixel per CSS pixel, so points need no conversion.
      if (width === pageWidth) return { content: [picture] }
      // For a picture 1400 px wide of a page 2100 wide the factor is 1.500: a point at x 200 in
      // the picture is clicked at x 300.
      const scale = `The picture is ${width} px wide, the page ${pageWidth}. Multiply a point in it by ${(pageWidth / width).toFixed(3)} for the x and y of a click.`
      return { content: [picture, { type: 'text', text: scale }] }
    } catch (error) {
      return toolError(errorText(error))
    }
  })
  // `double` and `right` travel inside `query`; clickTarget separates them from the place. A
  // disabled or covered target is an error, not a click without effect.
  server.registerTool('click', {
    description: 'Click like a mouse: by ref (from read_window), by visible label, or at x,y (CSS px in the window). Scrolls the target into view first.',
    inputSchema: { ...PLACE, double: optional(boolean()), right: optional(boolean()) },
  }, atWindow(async ({ windowId, ...query }) => clickTarget(await resolveTargetWindow(windowId), query)))
  // Unlike click, this accepts a disabled target, so its tooltip can still be read.
  server.registerTool('hover', {
    description: 'Move the pointer onto something without clicking — opens hover cards and tooltips.',
    inputSchema: PLACE,
  }, atWindow(async ({ windowId, ...query }) => hoverTarget(await resolveTargetWindow(windowId), query)))
  // `value` is what gets typed, because `text` already names the label to look for.
  server.registerTool('type_text', {
    description: 'Type text into the focused field, or click a field (ref/label) first and type there.',
    inputSchema: { ...TARGET, value: string() },
  }, atWindow(async ({ windowId, value, ...query }) => typeIntoWindow(await resolveTargetWindow(windowId), value, query)))
  // Up, Down, Left, Right and Space are translated to the names the page knows; other keys are
  // passed on as given.
  server.registerTool('press_key', {
    description: 'Press a key: Enter, Escape, Tab, Backspace, Delete, Up, Down, Left, Right, Space, or a letter. Menu shortcuts (⌘⇧G) are not reachable this way.',
    inputSchema: { ...WINDOW, key: string(), modifiers: optional(z.array(z.enum(['shift', 'control', 'alt', 'meta']))) },
  }, atWindow(async ({ windowId, key, modifiers }) => pressKeyInWindow(await resolveTargetWindow(windowId), key, modifiers)))
  // Does not lead the cursor there or check for covering elements as click does. The answer gives
  // the distance the page reports, not the `dy` asked for.
  server.registerTool('scroll', {
    description: 'Scroll the panel under a ref/label/point (or the page) by dy px; positive = down.',
    inputSchema: { ...PLACE, dy: number() },
  }, atWindow(async ({ windowId, ...query }) => scrollTarget(await resolveTargetWindow(windowId), query)))
  // Hands over the id and not a resolved window, since waitForWindowText resolves anew at each
  // look and can so follow the text into another window. A timeout is a normal answer, not an
  // error; `??` lets a `timeoutMs` of 0 stand.
  server.registerTool('wait_for_text', {
    description: 'Wait until some text appears in a window (e.g. after a click that loads).',
    inputSchema: { ...WINDOW, value: string(), timeoutMs: optional(number()) },
  }, atWindow(async ({ windowId, value, timeoutMs }) =>
    await waitForWindowText(windowId, value, timeoutMs ?? DEFAULT_TEXT_WAIT_MS) ? 'found' : 'not found before timeout'))
  // What is registered below this line exists only in development mode, so tools for everyone
  // belong above it.
  if (!DEV_SERVER_MODE) return
  server.registerTool('eval_in_window', {
    description: 'Development builds only: runs page code in a window and returns the result as JSON, to read state while debugging.',
    inputSchema: { ...WINDOW, code: string() },
  }, atWindow(async ({ windowId, code }) => evalInWindow(await resolveTargetWindow(windowId), code)))
}
