/** How the recorder speaks to the user. */
export interface RecorderMessages {
  /** Settles when the user has seen it. */
  alert(text: string): Promise<void>
  toast(kind: 'info' | 'warning' | 'error', text: string, options?: { id?: string; duration?: number }): void
}

export const longToast = { duration: 10_000 }
