// Ending the application. Nothing is cleaned up before every window has agreed to go.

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

/** False while the application still starts. */
export const canQuit = () => farewell !== null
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
