/** The studio's second step. */
export function VoiceStep() {
  return null
}
