import type { DesktopWindow, Release } from '../../desktop/desktop'

/**
 * Ends what a page began and can no longer end itself: its window has closed or its process has died. Also when that was before: the
 * end then follows as soon as the caller has begun what it is about to.
 */
export function whenPageIsGone(page: DesktopWindow, end: () => void): Release {
  let isReleased = false
  const releases = [page.on('closed', () => once()), page.on('crashed', () => once())]
  const release = () => {
    isReleased = true
    releases.forEach((each) => each())
  }
  const once = () => {
    if (isReleased) return
    release()
    end()
  }
  if (page.isGone()) queueMicrotask(once)
  return release
}
