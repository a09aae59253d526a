/*
 * Follows the host's full-screen state by asking once and listening for changes.
 */
import { useEffect, useState } from 'react'
import { pageObjects } from '../../shell/page-objects'

/** Whether the editor's window fills the screen. */
export function useFullScreen(): boolean {
  const [isFullScreen, setIsFullScreen] = useState(false)
  useEffect(() => {
    const host = pageObjects.appApi
    // An event is newer than the first answer, so a late answer is dropped, also after unmounting.
    let heard = false
    const stop = host?.onEditorFullScreenChanged((full) => {
      heard = true
      setIsFullScreen(full)
    })
    host?.isEditorFullScreen().then((full) => heard || setIsFullScreen(full), () => {})
    return () => {
      heard = true
      stop?.()
    }
  }, [])
  return isFullScreen
}
