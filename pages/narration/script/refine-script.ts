/** The chat about the script. */
export interface Refining {
  readonly input: string
  readonly isWaiting: boolean
  readonly error: string | null
}

export const notRefining: Refining = { input: '', isWaiting: false, error: null }
