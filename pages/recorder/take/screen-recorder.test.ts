/*
 * Runs whole takes of the recorder against a fake host and fake browser devices, and checks which
 * requests they lead to, where the phase ends and what the user is told. Most cases are rows of
 * one table that a single runner plays step by step; three longer tests look at timing and order.
 * The fake host logs requests and can hold an answer back, so that a second event arrives in
 * between. Time stands still except where a step or the runner advances the fake clock. Camera,
 * microphone list and shared picture are module variables, set anew before each test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { AppApi } from '../../../bridge/operations'
import type { MicrophoneSidecarMeta, RecordingInterruption, RecordingSession } from '../../../bridge/records'
import type { RecordedStretch } from '../../../bridge/recorded-time'
import { ScreenRecorder, type ScreenRecorderState } from './screen-recorder'

/**
 * The keys are the names of real operations, so a literal with a misspelt one does not pass the
 * type check. The values are unknown on purpose: a test may give an answer as incomplete as its
 * case needs.
 */
type Answers = Partial<Record<keyof AppApi, unknown>>

const closedWindow: RecordingInterruption = { reason: 'window-unavailable', message: 'The selected window is no longer capturable.' }

/** A host that notes what it is asked, and keeps an answer back as long as a test wants. */
function createHost(answers: Answers) {
  // Holds the names of the requests in the order they were made, those still unanswered included.
  // Steps get this very array, so a row can push a name into it as a marker and thereby prove that
  // something else came later.
  const asked: string[] = []
  const given = new Map<string, unknown[]>()
  /** What the editor is given to say. */
  const notices: string[] = []
  // One gate for each name. An opened gate stays in the map with its settled promise, so later
  // requests of that name pass at once until `hold` puts a new gate in its place.
  const held = new Map<string, { promise: Promise<void>; resolve: () => void }>()
  const listeners: Record<string, (value?: unknown) => void> = {}
  // Answers for a take that goes well on Linux. The preparation answers without success, so unless
  // a row overrides it `prepareTake` leaves `program` null and the start has to do the work.
  // `startedAtMs` is read once, when the host is built, and not when the start is requested.
  const usual: Answers = {
    getPlatform: 'linux',
    nameTake: { success: true, takeName: 'recording-1' },
    prepareNativeScreenRecording: { success: false },
    getSelectedSource: { id: 'screen:1', name: 'Screen 1', sourceType: 'screen' },
    startCountdown: { success: true },
    startNativeScreenRecording: { success: true, startedAtMs: Date.now() },
    stopNativeScreenRecording: { success: true, path: '/take.mp4' },
    openPageRecording: { success: true, recordingId: 'page-1' },
    openMicrophoneRecording: { success: true, recordingId: 'microphone-1' },
    finishPageRecording: { success: true, path: '/page.webm' },
    recoverNativeScreenRecording: { success: false },
    switchToEditor: { ok: true },
    getSources: [],
  }
  // The target stays empty because the trap answers for whatever name is read. A new operation of
  // the host therefore needs no entry here; without one it answers with a bare success.
  const host = new Proxy({} as AppApi, {
    get: (_, name: string) => (...args: unknown[]) => {
      // A subscription is no request: its callback is kept under its own name for the steps to
      // call, and nothing is logged. The capital after `on` is what tells it apart. The function
      // handed back for ending the subscription does nothing.
      if (/^on[A-Z]/.test(name)) {
        listeners[name] = args[0] as () => void
        return () => {}
      }
      asked.push(name)
      given.set(name, args)
      // The notice may travel in the first or the second argument, depending on the request.
      // Spreading undefined or a string yields no `notice`, so other requests pass through
      // unharmed. The same text handed over twice is noted once, which lets `told` count what the
      // user reads and not how often it is sent.
      const { notice } = { ...(args[0] as RecordingSession), ...(args[1] as RecordingSession) }
      if (notice && !notices.includes(notice)) notices.push(notice)
      // Later spreads win: a bare success, then the usual answer, then that of the test, where
      // null counts as an answer too. The choice is made when the request arrives, not when its
      // gate opens, so changing `answers` while a request is held affects only the requests after
      // it.
      const answer = { [name]: { success: true }, ...usual, ...answers }[name]
      // Without a gate the answer comes by promises alone and needs no time on the clock. The fake
      // does not reject: a failure reaches the recorder as an answer such as `success: false`.
      return (held.get(name)?.promise ?? Promise.resolve()).then(() => answer)
    },
  })
  return {
    host, answers, asked, notices, listeners,
    /** With the last request of this name. */
    given: (name: string) => given.get(name)!,
    // Must run before the request it is to delay, since the gate is looked up as the request comes
    // in. The promise's executor runs at once and fills `resolve`, so the closure stored beside it
    // opens the right gate.
    hold(name: string) {
      let resolve = () => {}
      held.set(name, { promise: new Promise((settled) => (resolve = settled)), resolve: () => resolve() })
    },
    // Throws when nothing of this name was held, so a row that forgot its `hold` fails here.
    answer: (name: string) => held.get(name)!.resolve(),
  }
}

/**
 * Lets pending promises and the timers of the next 50 ms run. That is well below the 300 ms for
 * which camera and microphone go on after a pause, so a single `settle` does not reach the moment
 * when they stand still. As a step it ignores the bench it is given.
 */
const settle = () => vi.advanceTimersByTimeAsync(50)

/** The requests that decide what becomes of a take. */
const decisive = [
  'startCountdown', 'cancelCountdown', 'startNativeScreenRecording', 'pauseNativeScreenRecording', 'resumeNativeScreenRecording',
  'stopNativeScreenRecording', 'recoverNativeScreenRecording', 'deleteRecordingFile', 'openPageRecording', 'finishPageRecording',
  'discardPageRecording', 'setCurrentVideoPath', 'switchToEditor', 'setCurrentRecordingSession', 'hudOverlayClose', 'openSourceSelector',
  'openMicrophoneRecording', 'finishMicrophoneRecording', 'storeMicrophoneSidecar',
]
/**
 * Requests outside the list above, such as `nameTake` or the preparation, are dropped, so that
 * rows need not name them. The common ending is cut off: `startNativeScreenRecording` becomes
 * `start`, while `startCountdown` and `openPageRecording` stay whole.
 */
const short = (names: string[]) => names.filter((name) => decisive.includes(name)).map((name) => name.replace('NativeScreenRecording', ''))

type Bench = ReturnType<typeof createHost> & { recorder: ScreenRecorder }
/**
 * The runner awaits what a step returns. `settle` therefore finishes before the next step, whereas
 * two presses in a row follow each other with no time passing between them, which is how the rows
 * bring about a second press or two stops together.
 */
type Step = (bench: Bench) => unknown

/**
 * Record and Stop are one call to `toggle`; the two names only tell the reader what the press
 * means at that point of the row. What comes of it depends on the phase the take has reached.
 */
const record: Step = ({ recorder }) => recorder.toggle()
const stop: Step = ({ recorder }) => recorder.toggle()
/**
 * Calls the listener that the recorder left with the host, so it works only after that
 * subscription has been made.
 */
const trayStop: Step = ({ listeners }) => listeners.onStopRecordingFromTray()
const cancel: Step = ({ recorder }) => recorder.send('cancel')
const pause: Step = ({ recorder }) => recorder.send('pause')
const resume: Step = ({ recorder }) => recorder.send('resume')
const windowCloses: Step = ({ listeners }) => listeners.onRecordingInterrupted(closedWindow)
/**
 * Stands in a row before the step that causes the request; `answer` of the same name then decides
 * when the recorder hears of it.
 */
const hold = (name: keyof AppApi): Step => (bench) => bench.hold(name)
const answer = (name: keyof AppApi): Step => (bench) => bench.answer(name)

const begun = ['startCountdown', 'start']
/**
 * What follows a stored take. The bar closes last: rows with a microphone expect its file to be
 * finished just before that, and the row whose editor does not open ends without
 * `hudOverlayClose`.
 */
const handedOver = ['setCurrentVideoPath', 'switchToEditor', 'setCurrentRecordingSession', 'hudOverlayClose']

/**
 * `asked` is the complete list of decisive requests, so one too many fails the row as much as one
 * missing. `told` holds alerts and toasts in the order they came, followed by the notices for the
 * editor; a row without it leaves the messages unchecked.
 */
interface Order {
  name: string
  steps: Step[]
  asked: string[]
  ends: ScreenRecorderState['phase']
  answers?: Answers
  told?: string | string[]
  /** The user does not answer. */
  unread?: boolean
}

const windowClosed = 'The recorded window was closed, so the recording ended.'
const fallback = 'Native capture failed to start. Falling back to browser capture.'
/**
 * With this source the preparation stands for the desktop's own dialog. Rows that use it expect no
 * countdown until that request is answered, and none when the answer says `canceled`.
 */
const desktopAsks: Answers = { getSelectedSource: { id: 'screen:linux-portal', name: 'Linux Portal', sourceType: 'screen' } }
/**
 * The rows follow the table of phases and mostly differ in when an event arrives. An example is
 * Cancel and Record during storing: that phase names only `done`, so both presses change nothing,
 * and once the held stop is answered the take is handed over as usual. With a cancel the order is
 * reversed: `discarding` ignores the Record that follows, and the file is deleted. Devices
 * declared further down may be named inside step functions only; a direct use in this table would
 * run before their declaration and throw.
 */
const orders: Order[] = [
  { name: 'Record, Stop', steps: [record, settle, stop], asked: [...begun, 'stop', ...handedOver], ends: 'idle' },
  { name: 'a second press on Record', steps: [record, record, settle, settle], asked: begun, ends: 'recording' },
  { name: 'a cancelled countdown', steps: [record], answers: { startCountdown: { success: false, cancelled: true } }, asked: ['startCountdown'], ends: 'idle' },
  { name: 'a countdown that fails', steps: [record, settle], answers: { startCountdown: { success: false, error: 'No window' } }, asked: begun, ends: 'recording' },
  {
    name: 'a stop during the countdown, whose answer comes late',
    steps: [hold('startCountdown'), record, settle, trayStop, settle, answer('startCountdown')],
    asked: ['startCountdown', 'cancelCountdown'], ends: 'idle',
  },
  {
    name: 'a stop before the countdown has begun',
    steps: [hold('getSelectedSource'), record, settle, trayStop, settle, answer('getSelectedSource')],
    asked: ['cancelCountdown'], ends: 'idle',
  },
  {
    name: 'a countdown that is called off lets go of the camera',
    steps: [({ recorder }) => recorder.setWebcam({ webcamEnabled: true }), hold('startCountdown'), record, settle, trayStop],
    asked: ['startCountdown', 'openPageRecording', 'cancelCountdown', 'discardPageRecording'], ends: 'idle',
  },
  {
    name: 'another source chosen during the countdown',
    steps: [
      ({ recorder }) => recorder.setWebcam({ webcamEnabled: true }), hold('startCountdown'), record, settle,
      ({ answers }) => (answers.getSelectedSource = { id: 'screen:2', name: 'Screen 2' }), answer('startCountdown'),
    ],
    asked: ['startCountdown', 'openPageRecording', 'discardPageRecording', 'openPageRecording', 'start', 'discardPageRecording'], ends: 'recording',
    told: 'The camera could not be opened. Recording will continue without it.',
  },
  {
    name: 'leaving the bar during the countdown',
    steps: [hold('startCountdown'), record, settle, ({ recorder }) => recorder.callOff()],
    asked: ['startCountdown', 'cancelCountdown'], ends: 'idle',
  },
  {
    name: 'a stop before the start is answered',
    steps: [hold('startNativeScreenRecording'), record, settle, trayStop, settle, answer('startNativeScreenRecording')],
    asked: [...begun, 'stop', ...handedOver], ends: 'idle',
  },
  { name: 'tray and bar stopping together', steps: [record, settle, trayStop, stop], asked: [...begun, 'stop', ...handedOver], ends: 'idle' },
  { name: 'pause, resume, pause, Stop', steps: [record, settle, pause, settle, resume, settle, pause, settle, stop], asked: [...begun, 'pause', 'resume', 'pause', 'stop', ...handedOver], ends: 'idle' },
  { name: 'a refused pause', steps: [record, settle, pause], answers: { pauseNativeScreenRecording: { success: false } }, asked: [...begun, 'pause'], ends: 'recording' },
  {
    name: 'Stop while a pause is on its way',
    steps: [record, settle, hold('pauseNativeScreenRecording'), pause, stop, settle, answer('pauseNativeScreenRecording')],
    asked: [...begun, 'pause', 'stop', ...handedOver], ends: 'idle',
  },
  {
    name: 'Cancel', steps: [record, settle, cancel, settle, ({ given }) => expect(given('stopNativeScreenRecording')).toEqual([true])],
    asked: [...begun, 'stop', 'deleteRecordingFile'], ends: 'idle',
  },
  {
    name: 'Cancel and Record while the take is being stored',
    steps: [record, settle, hold('stopNativeScreenRecording'), stop, cancel, record, settle, answer('stopNativeScreenRecording')],
    asked: [...begun, 'stop', ...handedOver], ends: 'idle',
  },
  {
    name: 'Record before a cancelled take is gone',
    steps: [record, settle, hold('stopNativeScreenRecording'), cancel, record, settle, answer('stopNativeScreenRecording')],
    asked: [...begun, 'stop', 'deleteRecordingFile'], ends: 'idle',
  },
  {
    name: 'the recorded window closes',
    steps: [record, settle, windowCloses, stop], answers: { recoverNativeScreenRecording: { success: true, path: '/rest.mp4' } },
    asked: [...begun, 'recover', ...handedOver], ends: 'idle', told: windowClosed,
  },
  {
    name: 'the recorded window closes while the page records the microphone',
    steps: [({ recorder }) => recorder.setSound({ microphoneEnabled: true }), record, settle, windowCloses],
    answers: {
      startNativeScreenRecording: { success: true, microphoneFallbackRequired: true },
      recoverNativeScreenRecording: { success: true, path: '/rest.mp4' },
    },
    asked: [...begun, 'openMicrophoneRecording', 'recover', 'setCurrentVideoPath', 'switchToEditor', 'setCurrentRecordingSession', 'finishMicrophoneRecording', 'hudOverlayClose'],
    ends: 'idle', told: windowClosed,
  },
  {
    name: 'the recorded window closes long after the microphone was pulled out: the editor tells of both',
    steps: [({ recorder }) => recorder.setSound({ microphoneEnabled: true }), record, settle, () => microphone.dispatchEvent(new Event('ended')), settle, windowCloses],
    answers: {
      startNativeScreenRecording: { success: true, microphoneFallbackRequired: true },
      recoverNativeScreenRecording: { success: true, path: '/rest.mp4' },
    },
    asked: [...begun, 'openMicrophoneRecording', 'recover', 'setCurrentVideoPath', 'switchToEditor', 'setCurrentRecordingSession', 'finishMicrophoneRecording', 'hudOverlayClose'],
    ends: 'idle',
    told: ['The connection to the microphone was lost. The microphone is no longer recorded.', `${windowClosed} The connection to the microphone was lost. From then on the microphone was not recorded.`],
  },
  {
    name: 'a microphone whose file cannot be opened: its sound is handed over at the end',
    steps: [({ recorder }) => recorder.setSound({ microphoneEnabled: true }), record, settle, stop],
    answers: { startNativeScreenRecording: { success: true, microphoneFallbackRequired: true }, openMicrophoneRecording: { success: false } },
    asked: [...begun, 'openMicrophoneRecording', 'stop', 'setCurrentVideoPath', 'switchToEditor', 'setCurrentRecordingSession', 'storeMicrophoneSidecar', 'hudOverlayClose'],
    ends: 'idle',
  },
  {
    name: 'a microphone whose file takes no more: the user learns of it, and what was written is kept, without anything that comes after the hole',
    steps: [
      ({ recorder }) => recorder.setSound({ microphoneEnabled: true }), record, settle, () => vi.advanceTimersByTimeAsync(600),
      ({ answers }) => (answers.appendPageRecording = { success: true }), () => vi.advanceTimersByTimeAsync(600), stop, settle,
      ({ asked }) => expect(asked.filter((name) => name === 'appendPageRecording')).toHaveLength(1),
    ],
    answers: { startNativeScreenRecording: { success: true, microphoneFallbackRequired: true }, appendPageRecording: { success: false, message: 'The disk is full.' } },
    asked: [...begun, 'openMicrophoneRecording', 'stop', 'setCurrentVideoPath', 'switchToEditor', 'setCurrentRecordingSession', 'finishMicrophoneRecording', 'hudOverlayClose'],
    ends: 'idle', told: ['The disk is full. The microphone is no longer recorded.', 'The disk is full. From then on the microphone was not recorded.'],
  },
  {
    name: 'a microphone that is pulled out: the take goes on, and the user learns of it',
    steps: [
      ({ recorder }) => recorder.setSound({ microphoneEnabled: true }), record, settle, () => microphone.dispatchEvent(new Event('ended')), settle,
      ({ recorder }) => expect(recorder.state.getState().microphoneIsMissing).toBe(true),
    ],
    answers: { startNativeScreenRecording: { success: true, microphoneFallbackRequired: true } },
    asked: [...begun, 'openMicrophoneRecording'], ends: 'recording',
    told: 'The connection to the microphone was lost. The microphone is no longer recorded.',
  },
  {
    name: 'a take of which no picture is left keeps its narration',
    steps: [({ recorder }) => recorder.setSound({ microphoneEnabled: true }), record, settle, stop],
    answers: { startNativeScreenRecording: { success: true, microphoneFallbackRequired: true }, stopNativeScreenRecording: { success: false } },
    asked: [...begun, 'openMicrophoneRecording', 'stop', 'recover', 'finishMicrophoneRecording'], ends: 'idle',
  },
  {
    name: 'Cancel while the page records the microphone',
    steps: [({ recorder }) => recorder.setSound({ microphoneEnabled: true }), record, settle, cancel],
    answers: { startNativeScreenRecording: { success: true, microphoneFallbackRequired: true } },
    asked: [...begun, 'openMicrophoneRecording', 'stop', 'discardPageRecording', 'deleteRecordingFile'], ends: 'idle',
  },
  {
    name: 'the recorded window closes and nothing of the take is left',
    steps: [record, settle, windowCloses], asked: [...begun, 'recover', 'openSourceSelector'], ends: 'idle', told: closedWindow.message,
  },
  {
    name: 'a stop that yields no file',
    steps: [record, settle, stop], asked: [...begun, 'stop', 'recover'], ends: 'idle',
    answers: { stopNativeScreenRecording: { success: false }, getLastNativeCaptureDiagnostics: { success: true, diagnostics: { error: 'killed', outputPath: '/t.mp4' } } },
    told: 'Failed to finish the recording, so the editor was not opened. killed. Saved file: /t.mp4',
  },
  {
    name: 'an editor that does not open: the bar stays',
    steps: [record, settle, stop], answers: { switchToEditor: { ok: false } },
    asked: [...begun, 'stop', 'setCurrentVideoPath', 'switchToEditor', 'setCurrentRecordingSession'], ends: 'idle',
    told: 'The recording was saved, but the editor could not be opened. You will find it on Home.',
  },
  {
    name: 'a program that does not start: the page records the screen',
    steps: [record, settle, stop], answers: { startNativeScreenRecording: { success: false, error: 'no display' } },
    asked: [...begun, 'openPageRecording', 'finishPageRecording', 'setCurrentVideoPath', 'switchToEditor', 'hudOverlayClose'], ends: 'idle',
    told: fallback,
  },
  {
    name: '“Stop sharing” while the page records',
    steps: [record, settle, () => sharedPicture.dispatchEvent(new Event('ended'))], answers: { startNativeScreenRecording: { success: false } },
    asked: [...begun, 'openPageRecording', 'finishPageRecording', 'setCurrentVideoPath', 'switchToEditor', 'hudOverlayClose'], ends: 'idle',
  },
  {
    name: 'a disk that is full when the page records',
    steps: [record, settle, () => vi.advanceTimersByTimeAsync(600)],
    answers: { startNativeScreenRecording: { success: false }, appendPageRecording: { success: false, message: 'The disk is full.' } },
    asked: [...begun, 'openPageRecording', 'discardPageRecording'], ends: 'idle', told: [fallback, 'The disk is full.'],
  },
  {
    name: 'a disk that is full when the program records: what was recorded is kept, and the user learns why it ended',
    steps: [record, settle, ({ listeners }) => listeners.onRecordingInterrupted({ reason: 'disk-full', message: 'The disk is full.' })],
    answers: { recoverNativeScreenRecording: { success: true, path: '/rest.mp4' } },
    asked: [...begun, 'recover', ...handedOver], ends: 'idle',
    told: 'The disk is full, so the recording ended. What was recorded until then is kept.',
  },
  {
    name: 'a computer without sound of its own: the take goes on without it',
    steps: [record, settle], answers: { startNativeScreenRecording: { success: true, systemAudioMissing: true } }, asked: begun, ends: 'recording',
    told: 'System audio is not available for this source. Recording will continue without system audio.',
  },
  {
    name: 'an output that was gone for a while: the editor tells of the silence',
    steps: [record, settle, stop], answers: { stopNativeScreenRecording: { success: true, path: '/take.mp4', systemAudioInterrupted: true } },
    asked: [...begun, 'stop', ...handedOver], ends: 'idle', told: 'The system audio was interrupted; a part of the recording has none.',
  },
  {
    name: 'the application ends before anybody has read that the disk is full',
    steps: [record, settle, ({ listeners }) => listeners.onRecordingInterrupted({ reason: 'disk-full', message: 'The disk is full.' }), settle, trayStop],
    answers: { recoverNativeScreenRecording: { success: true, path: '/rest.mp4' } },
    asked: [...begun, 'recover', ...handedOver], ends: 'idle', unread: true,
  },
  {
    name: 'a folder that takes no recording: told once, without a camera or a page that try the same',
    steps: [({ recorder }) => recorder.setWebcam({ webcamEnabled: true }), record, settle],
    answers: { openPageRecording: { success: false }, startNativeScreenRecording: { success: false, message: 'The folder is closed.', isFinal: true } },
    asked: ['startCountdown', 'openPageRecording', 'start'], ends: 'idle', told: 'Failed to start recording: The folder is closed.',
  },
  {
    name: 'a program that does not start on a window: the page must not show more than that',
    steps: [record, settle],
    answers: { startNativeScreenRecording: { success: false, error: 'no such window' }, getSelectedSource: { id: 'window:7', name: 'Notes' } },
    asked: begun, ends: 'idle', told: 'Failed to start recording: no such window',
  },
  {
    name: 'a program that does not start on one of two screens: the page cannot choose between them',
    steps: [record, settle], answers: { startNativeScreenRecording: { success: false }, getSources: [{ id: 'screen:1' }, { id: 'screen:2' }] },
    asked: begun, ends: 'idle', told: [fallback, 'Failed to start recording: Selected display is not available for browser capture on this system.'],
  },
  {
    name: 'a camera that is pulled out while the program starts',
    steps: [({ recorder }) => recorder.setWebcam({ webcamEnabled: true }), record, settle, stop],
    asked: ['startCountdown', 'openPageRecording', 'start', 'discardPageRecording', 'stop', ...handedOver], ends: 'idle',
    told: 'The camera could not be opened. Recording will continue without it.',
  },
  {
    name: 'a screen that is gone: another one is not taken in its place',
    steps: [record, settle], answers: { startNativeScreenRecording: { success: false, message: 'The screen is gone.', isFinal: true, chooseAgain: true } },
    asked: [...begun, 'openSourceSelector'], ends: 'idle', told: 'Failed to start recording: The screen is gone.',
  },
  {
    name: 'a window that has closed since it was chosen: told without a countdown',
    steps: [record, settle],
    answers: {
      getSelectedSource: { id: 'window:closed', name: 'Notes' },
      startNativeScreenRecording: { success: false, message: 'The window is gone.', isFinal: true, chooseAgain: true },
    },
    asked: ['start', 'openSourceSelector'], ends: 'idle', told: 'Failed to start recording: The window is gone.',
  },
  {
    name: 'the desktop asks what to record: before the countdown, and the take is named after the answer',
    steps: [
      hold('prepareNativeScreenRecording'), record, settle, ({ asked }) => asked.push('switchToEditor'), answer('prepareNativeScreenRecording'), settle,
      ({ given }) => expect(given('startNativeScreenRecording')[1]).toMatchObject({ takeName: 'recording-2' }),
    ],
    answers: { ...desktopAsks, prepareNativeScreenRecording: { success: true, takeName: 'recording-2' } },
    asked: ['switchToEditor', ...begun], ends: 'recording',
  },
  {
    name: 'the desktop asks what to record, and the user dismisses it',
    steps: [record, settle], answers: { ...desktopAsks, prepareNativeScreenRecording: { success: false, canceled: true } }, asked: [], ends: 'idle',
  },
  {
    name: 'a stop while the desktop asks what to record closes its dialog',
    steps: [
      hold('prepareNativeScreenRecording'), record, settle, trayStop,
      ({ asked, host }) => asked.includes('callOffNativeScreenRecording') && host.openSourceSelector(), answer('prepareNativeScreenRecording'),
    ],
    answers: { ...desktopAsks, prepareNativeScreenRecording: { success: false, canceled: true } },
    asked: ['cancelCountdown', 'openSourceSelector'], ends: 'idle',
  },
  {
    name: 'a camera that is lost in the middle of a take: the take goes on, and the user learns of it',
    steps: [({ recorder }) => {
      // Set in the row's first step, before a camera can be requested, because `getUserMedia`
      // reads the variable at the time of the call. The next test starts with the unplugged camera
      // again.
      camera = workingCamera
      recorder.setWebcam({ webcamEnabled: true })
    }, record, settle, () => workingCamera.dispatchEvent(new Event('ended')), settle, stop],
    asked: ['startCountdown', 'openPageRecording', 'start', 'stop', 'finishPageRecording', 'setCurrentVideoPath', 'switchToEditor', 'hudOverlayClose'], ends: 'idle',
    told: ['The connection to the camera was lost. The camera is no longer recorded.', 'The connection to the camera was lost. From then on the camera was not recorded.'],
  },
  ...[
    { how: 'with its sound server', lose: () => microphone.dispatchEvent(new Event('ended')), heardMs: 2000 },
    { how: 'by its plug, whereupon the sound server gives another one', lose: () => { microphones = ['default', 'built-in'] }, heardMs: 0 },
  ].map(({ how, lose, heardMs }): Order => ({
    name: `a microphone that is lost in the middle of a take, ${how}: the take goes on, and the user learns of it`,
    steps: [
      ({ recorder }) => recorder.setSound({ microphoneEnabled: true }), record, settle, lose, () => vi.advanceTimersByTimeAsync(2000), stop, settle,
      ({ given }) => {
        // A stretch is a part of the sound that belongs to the film, so its length says how much
        // was kept. Only the first one is looked at. About 2000 ms are expected when the track
        // itself reports its end, and about nothing when the headset vanishes from the list of
        // devices.
        const [{ startMs, endMs }] = (given('finishMicrophoneRecording')[2] as Required<MicrophoneSidecarMeta>).stretches
        // The 200 ms leave room for the 50 ms of `settle` that pass between the start and the
        // loss.
        expect(Math.abs(endMs! - startMs - heardMs)).toBeLessThan(200)
      },
    ],
    answers: { startNativeScreenRecording: { success: true, microphoneFallbackRequired: true, startedAtMs: 0 } },
    asked: [...begun, 'openMicrophoneRecording', 'stop', ...handedOver.slice(0, -1), 'finishMicrophoneRecording', 'hudOverlayClose'], ends: 'idle',
    told: ['The connection to the microphone was lost. The microphone is no longer recorded.', 'The connection to the microphone was lost. From then on the microphone was not recorded.'],
  })),
  {
    name: 'nothing chosen: the main screen is recorded',
    steps: [record, settle, ({ given }) => expect(given('startNativeScreenRecording')[0]).toMatchObject({ id: 'screen:2' })],
    answers: { getSelectedSource: null, getSources: [{ id: 'screen:1' }, { id: 'screen:2', isPrimary: true }] }, asked: begun, ends: 'recording',
  },
  {
    name: 'a take of the page that got no picture',
    steps: [() => { TestMediaRecorder.gives = '' }, record, settle, stop],
    answers: { startNativeScreenRecording: { success: false } },
    asked: [...begun, 'openPageRecording', 'discardPageRecording'], ends: 'idle',
    told: [fallback, 'No picture came from the screen, so there is nothing to keep. Please record it again.'],
  },
  { name: 'no source', steps: [record, settle], answers: { getSelectedSource: null }, asked: ['startCountdown'], ends: 'idle', told: 'Please select a source to record' },
]

/**
 * Its `readyState` makes the fake recorder throw on `start`. That is how rows that merely switch
 * the camera on come to open a page recording, discard it again and tell that the camera could not
 * be opened.
 */
const unpluggedCamera = Object.assign(new EventTarget(), { readyState: 'ended', stop: () => {} }) as typeof sharedPicture
/**
 * Has no `readyState`, which the fake recorder takes for a live track. A row ends it by
 * dispatching `ended`.
 */
const workingCamera = Object.assign(new EventTarget(), { stop: () => {} }) as typeof sharedPicture
let camera: typeof sharedPicture

/**
 * The id it reports is also in the usual list of devices. Taking `headset` out of that list pulls
 * the plug without an `ended` event on the track.
 */
const microphone = Object.assign(new EventTarget(), { stop: () => {}, getSettings: () => ({ deviceId: 'headset' }) }) as typeof sharedPicture
let microphones: string[]

/** The picture of the screen that the page shares; a test ends it as the user would. */
let sharedPicture: EventTarget & Partial<MediaStreamTrack>

class TestStream {
  /**
   * The default is evaluated for each new stream, so it picks up the picture that `beforeEach` has
   * just created, not one from an earlier test.
   */
  constructor(readonly tracks = [sharedPicture]) {}
  getTracks = () => this.tracks
  getVideoTracks = () => this.tracks
  /**
   * The microphone is recognised by identity, since the fake tracks carry no kind. The recorder
   * below relies on this to know whether a stream has sound.
   */
  getAudioTracks = () => this.tracks.filter((track) => track === microphone)
}

/** Gives a piece every slice, as the engine's does, and the last one a moment after its end. Ends with its picture, but not with sound alone. */
class TestMediaRecorder extends EventTarget {
  static isTypeSupported = () => true
  /**
   * The recorder constructed last. The microphone test reads its state here, which is clear there
   * because the host's program records the picture and the page makes a recorder for the sound
   * alone.
   */
  static last: TestMediaRecorder
  /**
   * What each piece contains. One row changes it to get a take without a picture; being static it
   * would outlive that row, so `beforeEach` puts it back.
   */
  static gives = 'picture'
  state = 'inactive'
  mimeType = 'video/webm'
  /**
   * This and `onstop` are called as plain properties. Code that listened for the same events with
   * `addEventListener` would hear nothing from this fake.
   */
  ondataavailable: ((event: { data: Blob }) => void) | null = null
  onstop: (() => void) | null = null
  private timer?: ReturnType<typeof setInterval>
  /**
   * Runs on the interval whatever the state is: `pause` below changes only `state`, so pieces go
   * on arriving during a pause.
   */
  private give = () => this.ondataavailable?.({ data: new Blob([TestMediaRecorder.gives]) })

  constructor(private readonly stream: TestStream) {
    super()
    TestMediaRecorder.last = this
    // In the “Stop sharing” row the `ended` event arrives here and takes the same way as a stop
    // from the recorder: a last piece, then `onstop`.
    if (stream.getAudioTracks().length === 0) stream.getTracks()[0].addEventListener('ended', () => this.stop())
  }
  start(sliceMs: number) {
    // Thrown before the state changes or a timer is set, so a recorder that fails this way stays
    // inactive and gives no pieces.
    if (this.stream.getTracks()[0].readyState === 'ended') throw new Error('The tracks are not live')
    this.state = 'recording'
    this.timer = setInterval(this.give, sliceMs)
  }
  pause = () => void (this.state = 'paused')
  resume = () => void (this.state = 'recording')
  requestData = () => {}
  stop() {
    this.state = 'inactive'
    clearInterval(this.timer)
    // The timeout has no delay but still needs the fake clock to move, so a test must advance time
    // after a stop. The last piece comes before `onstop`; the other way round, whoever closes the
    // file on `onstop` would miss it. The interval is cleared first, so no further slice follows.
    setTimeout(() => {
      this.give()
      this.onstop?.()
    })
  }
}

describe('the recorder', () => {
  beforeEach(() => {
    // Comes first because it also replaces `Date`: the times in the host's answers and the timers
    // of the recorder then run on one clock, and differences between them can be compared to the
    // millisecond.
    vi.useFakeTimers()
    camera = unpluggedCamera
    microphones = ['default', 'headset', 'built-in']
    TestMediaRecorder.gives = 'picture'
    // A new target each time, since a recorder without sound adds a listener to it that is not
    // removed.
    sharedPicture = Object.assign(new EventTarget(), { stop: () => {}, applyConstraints: async () => {}, getSettings: () => ({}) })
    vi.stubGlobal('navigator', {
      mediaDevices: {
        getDisplayMedia: async () => new TestStream(),
        // Reads the list anew on each call, so a step can change the devices while a take is
        // running.
        enumerateDevices: async () => microphones.map((deviceId) => ({ kind: 'audioinput', deviceId })),
        // Gives a single track: the camera when video is requested, otherwise the microphone.
        getUserMedia: async ({ video }: MediaStreamConstraints) => new TestStream([video ? camera : microphone]),
      },
    })
    vi.stubGlobal('MediaRecorder', TestMediaRecorder)
    vi.stubGlobal('MediaStream', TestStream)
    vi.stubGlobal('document', { createElement: () => ({ canPlayType: () => 'probably' }) })
  })
  afterEach(() => {
    // A row may end while its take is still recording. The interval of that recorder belongs to
    // the fake clock and does not fire once the real timers are back.
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })

  // The host keeps the row's own `answers` object, so a step that writes to it changes what later
  // requests get.
  it.each(orders)('$name', async ({ steps, asked, ends, answers = {}, told, unread }) => {
    const bench = createHost(answers)
    const messages: string[] = []
    const recorder = new ScreenRecorder(bench.host, {
      alert: (text) => {
        messages.push(text)
        // An alert that never settles stands for a user who does not answer. Such a row passes
        // only if the take is handed over without waiting for that.
        return unread ? new Promise(() => {}) : Promise.resolve()
      },
      toast: (_, text) => void messages.push(text),
    })
    // Some rows call the listeners for the tray and for an interruption, so the recorder is
    // connected before the first step. The three tests below call no listener and do without.
    recorder.connect()
    await settle()
    // Each step gets a new object, but log, answers and gates in it are the shared ones. An
    // `expect` inside a step fails the row at that point.
    for (const step of steps) await step({ ...bench, recorder })
    // The microphone goes on for a moment.
    await vi.advanceTimersByTimeAsync(500)

    expect(short(bench.asked)).toEqual(asked)
    expect(recorder.state.getState().phase).toBe(ends)
    // Messages come before notices here whatever their order in time. `flat` lets a row give one
    // text or a list.
    if (told) expect([...messages, ...bench.notices]).toEqual([told].flat())
  })

  // The first take fails and its alert stays open. A second take then starts, and only after that
  // is the old alert read: by now the request to choose another source is out of date and must not
  // disturb the running take.
  it('asks for another source only until the next take begins', async () => {
    const bench = createHost({ startNativeScreenRecording: { success: false, message: 'The window is gone.', isFinal: true, chooseAgain: true } })
    let read = () => {}
    const recorder = new ScreenRecorder(bench.host, { alert: () => new Promise((resolve) => { read = resolve }), toast: () => {} })
    recorder.toggle()
    await settle()
    // Replaced before the second press, so that this start succeeds; the first one has already
    // been answered with a failure.
    bench.answers.startNativeScreenRecording = { success: true, startedAtMs: Date.now() }
    recorder.toggle()
    await settle()
    read()
    await settle()
    expect(recorder.state.getState().phase).toBe('recording')
    expect(bench.asked).not.toContain('openSourceSelector')
  })

  it('records the microphone from the request to go on until a moment after a pause, and says what of it belongs to the film', async () => {
    const bench = createHost({ startNativeScreenRecording: { success: true, microphoneFallbackRequired: true, startedAtMs: Date.now() } })
    const recorder = new ScreenRecorder(bench.host, { alert: () => Promise.resolve(), toast: () => {} })
    recorder.setSound({ microphoneEnabled: true })
    recorder.toggle()
    await settle()
    const states: string[] = []
    // Makes one request and notes the state of the microphone's recorder twice: right after the
    // request, while the answer is still held, and a second after the answer.
    const ask = async (event: 'pause' | 'resume', success: boolean, answerAfterMs: number) => {
      const request = `${event}NativeScreenRecording` as const
      // `atMs` is the moment at which the held answer will be released, as if the picture had
      // changed just then. It must be set before `send`, because the fake host picks its answer
      // when the request comes in.
      bench.answers[request] = { success, atMs: Date.now() + answerAfterMs }
      bench.hold(request)
      recorder.send(event)
      states.push(TestMediaRecorder.last.state)
      await vi.advanceTimersByTimeAsync(answerAfterMs)
      bench.answer(request)
      // A second is more than the 300 ms for which the devices go on, so a pause that succeeded
      // has reached the microphone by now.
      await vi.advanceTimersByTimeAsync(1000)
      states.push(TestMediaRecorder.last.state)
    }
    await ask('pause', false, 10)
    await ask('pause', true, 10)
    await ask('resume', false, 200)
    await ask('resume', true, 200)
    // Two states for each request. The refused pause leaves the sound running; the accepted one
    // stops it later. A resume starts it at once, before its answer, and the failed one therefore
    // has to pause it again.
    expect(states).toEqual(['recording', 'recording', 'recording', 'paused', 'recording', 'paused', 'recording', 'recording'])
    // Read before Stop, as `given` keeps only the arguments of the latest request. The second
    // stretch has no end yet.
    const noted = (bench.given('noteMicrophoneRecording')[1] as Required<MicrophoneSidecarMeta>).stretches
    recorder.toggle()
    await settle()
    // The last word is still on its way.
    expect(TestMediaRecorder.last.state).toBe('recording')
    await vi.advanceTimersByTimeAsync(500)
    expect(TestMediaRecorder.last.state).toBe('inactive')
    // 300 ms after the pause, 200 ms for the request that failed and 200 ms before the film went on.
    const { stretches } = bench.given('finishMicrophoneRecording')[2] as Required<MicrophoneSidecarMeta>
    // The refused requests open no stretch of their own. Positions count recorded sound, not time
    // on the clock: between the two stretches 2400 ms go by (1000 after the pause, 1200 around the
    // failed resume, 200 until the good one), but the sound stood still for 1700 of them.
    expect(stretches).toHaveLength(2)
    expect(stretches[1].startMs - stretches[0].endMs!).toBe(700)
    // The film went on for a second until Stop.
    expect(stretches[1].endMs! - stretches[1].startMs).toBe(1000)
    // The host knew as much before, should the application have been killed.
    expect(noted).toEqual([stretches[0], { startMs: stretches[1].startMs }])
  })

  it('says with each piece of the camera what of it belongs to the film, should nobody come to store it', async () => {
    camera = Object.assign(new EventTarget(), { stop: () => {} }) as typeof sharedPicture
    const bench = createHost({ startNativeScreenRecording: { success: true, startedAtMs: Date.now() } })
    const recorder = new ScreenRecorder(bench.host, { alert: () => Promise.resolve(), toast: () => {} })
    recorder.state.setState({ webcamEnabled: true })
    const told = async (event: 'record' | 'pause' | 'resume') => {
      // For `record` this makes a key that no request uses, which does no harm. For the other two
      // it is an answer that takes effect at the moment of the request.
      Object.assign(bench.answers, { [`${event}NativeScreenRecording`]: { success: true, atMs: Date.now() } })
      recorder.send(event)
      await vi.advanceTimersByTimeAsync(1000)
      // The third argument of the latest piece; a second is long enough for pieces to arrive after
      // the event.
      return bench.given('appendPageRecording')[2]
    }
    // Before the first pause there is nothing to cut out, so the piece comes without stretches.
    expect(await told('record')).toBeUndefined()
    await told('pause')
    // The pause has closed the first stretch and the resume has opened the second. This resume is
    // answered at once, so no waiting time is added between them.
    const [before, after] = (await told('resume')) as RecordedStretch[]
    // It goes on for 300 ms after the pause.
    expect(after.startMs - before.endMs!).toBe(300)
  })
})
