/** Freezes a value with all it holds. Shared defaults and tables are frozen: a write to one throws instead of spreading. */
export function frozen<const T>(value: T): T {
  if (typeof value === 'object' && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value)
    Object.values(value).forEach(frozen)
  }
  return value
}
