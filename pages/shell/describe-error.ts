/** The text of anything that was thrown. */
export function describeError(thrown: unknown): string {
  if (thrown instanceof Error && thrown.message) return thrown.message
  if (typeof thrown === 'string' && thrown.trim()) return thrown
  if (thrown && typeof thrown === 'object') {
    // An error without a message has no JSON of use, so it reads as "Error".
    const text = asJson(thrown) ?? String(thrown)
    if (text !== '[object Object]') return text
  }
  return 'An unexpected error occurred'
}

function asJson(value: object): string | undefined {
  try {
    // `{}` tells nothing, so the caller turns to `String`.
    const text = JSON.stringify(value)
    return text === '{}' ? undefined : text
  } catch {
    // A circular object, for example, lands here.
    return undefined
  }
}
