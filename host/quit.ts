// Ending the application. Nothing is cleaned up before every window has agreed to go.

const IMPATIENCE_MS = 2000

type Step = () => unknown

export interface QuitOptions {
  /** Nobody is asked about an export: the user has answered already, or there is no time. */
  endsExport?: boolean
}

interface Farewell {
  /** False: the user keeps the editor, and the application goes on. */
  closeEditor(options: QuitOptions): Promise<boolean>
  finishRecordings(): Promise<void>
  /** What still goes to the companion service. False when the user starts the application again meanwhile, which then goes on. */
  finishUploads(): Promise<boolean>
  /** Ends the process. */
  exit(): Promise<void>
}

let farewell: Farewell | null = null
let quitting: Promise<boolean> | null = null
const cleanUpSteps: { name: string; step: Step }[] = []

export const isQuitting = () => quitting !== null

/** Something that must be ended or put back before the process goes; run in the order of registration. */
export function onQuit(name: string, step: Step): void {
  cleanUpSteps.push({ name, step })
}

export function useFarewell(steps: Farewell): void {
  farewell = steps
}

/** False when the user kept the application open. Quits that begin meanwhile share the answer. */
export function quit(options: QuitOptions = {}): Promise<boolean> {
  quitting ??= end(options).catch((error) => {
    console.error('[main] Quitting failed:', error)
    return false
  }).then((ended) => {
    if (!ended) quitting = null
    return ended
  })
  return quitting
}

/** The session or the terminal ends. Who asks again after a while does not want to wait for a take any longer. */
export function quitOnSignals(): void {
  let asked: { ending: Promise<boolean>; atMs: number } | null = null
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      // Nothing has begun that would have to be finished.
      if (!farewell) process.exit(0)
      // It may be ending already, with a film on its way to a slow disk: this is still the first time that anybody asks.
      const ending = quit({ endsExport: true })
      if (asked?.ending !== ending) asked = { ending, atMs: Date.now() }
      else if (Date.now() - asked.atMs > IMPATIENCE_MS) process.exit(1)
    })
  }
}

async function end(options: QuitOptions): Promise<boolean> {
  if (!farewell) throw new Error('The application has not started yet')
  if (!(await farewell.closeEditor(options))) return false
  await farewell.finishRecordings()
  if (!(await farewell.finishUploads())) return false
  for (const { name, step } of cleanUpSteps) {
    try {
      await step()
    } catch (error) {
      console.error(`[main] Ending ${name} failed:`, error)
    }
  }
  await farewell.exit()
  return true
}
