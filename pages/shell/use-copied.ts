import { useEffect, useState } from 'react'

const TOLD_MS = 1500

/** Whether something has just been copied, for a button that says so for a moment; and how to tell. */
export function useCopied(): [isCopied: boolean, tell: () => void] {
  const [copies, setCopies] = useState(0)
  useEffect(() => {
    if (copies === 0) return
    const timer = setTimeout(() => setCopies(0), TOLD_MS)
    return () => clearTimeout(timer)
  }, [copies])
  return [copies > 0, () => setCopies((before) => before + 1)]
}
