/** What a failure says, whatever was thrown: errors do not cross from one process to another, their texts do. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
