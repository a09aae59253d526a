// The programs that tell the system cursor's shape on macOS and Windows. X11 tells it with the pointer.

import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process'
import { existsSync } from 'node:fs'
import type { CursorShape } from '../../pages/model/cursor'
import { ensureCursorMonitorHelper, getCursorMonitorExePath } from '../media/native-programs'

const shapes: readonly string[] = [
  'arrow', 'text', 'pointer', 'crosshair', 'open-hand', 'closed-hand', 'resize-ew', 'resize-ns', 'not-allowed',
] satisfies CursorShape[]

/** Gives the shapes of the complete lines, and keeps the unfinished one for the next piece of output. */
export function cursorMonitorReader(onShape: (shape: CursorShape) => void): (output: string) => void {
  let unfinished = ''
  return (output) => {
    const lines = (unfinished + output).split(/\r?\n/)
    unfinished = lines.pop()!
    for (const line of lines) {
      const shape = /^STATE:(.+)$/.exec(line)?.[1].trim()
      if (shape && shapes.includes(shape)) onShape(shape as CursorShape)
    }
  }
}

async function locateMonitor(): Promise<string | null> {
  if (process.platform === 'darwin') return ensureCursorMonitorHelper()
  const path = getCursorMonitorExePath()
  if (existsSync(path)) return path
  console.warn('Windows cursor monitor helper missing:', path)
  return null
}

/** Answers how to end the watching. Without a monitor no shape is ever told. */
export function watchCursorShape(onShape: (shape: CursorShape) => void): () => void {
  if (process.platform !== 'darwin' && process.platform !== 'win32') return () => {}
  let monitor: ChildProcessWithoutNullStreams | null = null
  let stopped = false
  void locateMonitor().then((path) => {
    if (!path || stopped) return
    const child = spawn(path, [], { windowsHide: true })
    monitor = child
    const read = cursorMonitorReader(onShape)
    child.stdout.on('data', (output: Buffer) => { if (!stopped) read(output.toString()) })
    child.stderr.resume()
    child.stdin.on('error', () => {})
    child.on('error', (error) => console.warn('Native cursor monitor process error:', error))
    child.on('close', () => {
      monitor = null
      if (!stopped) onShape('arrow')
    })
  }).catch((error) => console.warn('Failed to start native cursor monitor:', error))
  return () => {
    stopped = true
    monitor?.stdin.write('stop\n')
    monitor?.kill()
  }
}
