export function CountdownOverlay() {
  return null
}
