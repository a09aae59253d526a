// What the editor's window shows. Stands in until the editor does.

import { useEffect, useState } from 'react'

export function EditorWindow() {
  const [videoPath, setVideoPath] = useState('')

  useEffect(() => {
    void window.appApi?.getCurrentVideoPath().then((answer) => setVideoPath(answer.path ?? ''))
  }, [])

  return (
    <main className="grid h-full place-items-center">
      <p className="text-muted-foreground select-text">{videoPath.split(/[\\/]/).at(-1) || 'No recording is open'}</p>
    </main>
  )
}
