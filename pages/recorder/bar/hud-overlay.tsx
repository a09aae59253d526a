export function HudOverlay() {
  return null
}
