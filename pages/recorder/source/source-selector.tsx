export function SourceSelector() {
  return null
}
