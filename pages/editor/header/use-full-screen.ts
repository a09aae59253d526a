import { useEffect, useState } from 'react'

/** Whether the editor's window fills the screen. */
export function useFullScreen(): boolean {
  const [isFullScreen, setIsFullScreen] = useState(false)
  useEffect(() => {
    const host = window.appApi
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
