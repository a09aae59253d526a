import { clampUnit } from '../model/values'
import { fileUrlToPath } from '../shell/file-url'
import { resolveMediaUrl } from '../shell/media-url'

/** Plays a local file; what comes back ends it. */
export function playSound(fileUrl: string, volume = 1): () => void {
  const player = new Audio()
  // The media server answers no page that doesn't ask by the rules.
  player.crossOrigin = 'anonymous'
  player.volume = clampUnit(volume)
  let isStopped = false
  void resolveMediaUrl(fileUrlToPath(fileUrl)).then((address) => {
    if (isStopped) return
    player.src = address
    return player.play()
  }).catch(() => {})
  return () => {
    isStopped = true
    player.pause()
    player.removeAttribute('src')
  }
}
