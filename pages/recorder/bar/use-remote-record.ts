import { useEffect, useRef } from 'react'

/** Answers programs that start and stop recordings through the host, which repeats a request until it is answered. */
export function useRemoteRecord(recording: boolean, toggle: () => void): void {
  const current = useRef({ recording, toggle })
  useEffect(() => {
    current.current = { recording, toggle }
  })

  useEffect(() => {
    const answered = new Set<string>()
    return window.wrenlow?.onRemoteRecord(({ id, action }) => {
      if (answered.has(id)) return
      answered.add(id)
      const now = current.current
      if ((action === 'start') !== now.recording) now.toggle()
      window.wrenlow?.remoteRecordAck(id, { recording: now.recording })
    })
  }, [])
}
