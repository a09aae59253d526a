import type { DesktopWindow, Release } from '../../desktop/desktop'

/** Ends what a page began and can no longer end itself: its window has closed or its process has died. */
export function whenPageIsGone(page: DesktopWindow, end: () => void): Release {
  const releases = [page.on('closed', () => once()), page.on('crashed', () => once())]
  const release = () => releases.forEach((each) => each())
  const once = () => {
    release()
    end()
  }
  return release
}
