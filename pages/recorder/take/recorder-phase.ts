// What the recorder does, and what each event makes of it. An event that a phase does not name changes nothing: a second
// press on Record, a stop from the tray beside one from the bar, a cancel while the take is being stored.

export type TakePhase =
  | 'idle'
  | 'counting'
  | 'calling-off'
  | 'starting'
  /** Stopped before it ran: it is stored as soon as it does. */
  | 'starting-to-stop'
  /** The capture ended by itself before its start was answered. */
  | 'starting-to-recover'
  | 'recording'
  | 'pausing'
  | 'paused'
  | 'resuming'
  | 'storing'
  | 'recovering'
  | 'discarding'

export type TakeEvent =
  // From the user, the tray or a remote request.
  | 'record' | 'stop' | 'cancel' | 'pause' | 'resume'
  // From the capture itself.
  | 'interrupted'
  // What came of a phase's own work.
  | 'done' | 'failed'

const running = { stop: 'storing', cancel: 'discarding', interrupted: 'recovering' } as const

const moves: Record<TakePhase, Partial<Record<TakeEvent, TakePhase>>> = {
  idle: { record: 'counting' },
  counting: { done: 'starting', failed: 'idle', stop: 'calling-off' },
  'calling-off': { done: 'idle' },
  starting: { done: 'recording', failed: 'idle', stop: 'starting-to-stop', interrupted: 'starting-to-recover' },
  'starting-to-stop': { done: 'storing', failed: 'idle', interrupted: 'starting-to-recover' },
  'starting-to-recover': { done: 'recovering', failed: 'idle' },
  recording: { ...running, pause: 'pausing' },
  pausing: { ...running, done: 'paused', failed: 'recording' },
  paused: { ...running, resume: 'resuming' },
  resuming: { ...running, done: 'recording', failed: 'paused' },
  storing: { done: 'idle' },
  recovering: { done: 'idle' },
  discarding: { done: 'idle' },
}

export const nextPhase = (phase: TakePhase, event: TakeEvent): TakePhase | undefined => moves[phase][event]

export const isRunning = (phase: TakePhase): boolean => 'cancel' in moves[phase]
export const isPaused = (phase: TakePhase): boolean => phase === 'paused' || phase === 'resuming'
export const isFinishing = (phase: TakePhase): boolean => phase === 'storing' || phase === 'recovering'
