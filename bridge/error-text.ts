/** What a failure says, whatever was thrown: errors do not cross from one process to another, their texts do. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

/** An answer names what has failed, then why and what can be done about it. */
export const failureText = ({ message, error }: { message?: string; error?: string }, otherwise: string): string =>
  [message, error].filter(Boolean).join('. ') || otherwise
