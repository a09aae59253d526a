// The programs that tell the system cursor's shape on macOS and Windows. X11 tells it with the pointer.

import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process'
import { existsSync } from 'node:fs'
import { cursorShapes, type CursorShape } from '../../pages/model/cursor'
import { createLineReader } from '../line-reader'
import { ensureCursorMonitorHelper, getCursorMonitorExePath } from '../media/native-programs'

/** Gives the shapes that the monitor's output names. */
export const cursorMonitorReader = (onShape: (shape: CursorShape) => void) => createLineReader((line) => {
  const named = /^STATE:(.+)$/.exec(line)?.[1].trim()
  const shape = cursorShapes.find((each) => each === named)
  if (shape) onShape(shape)
})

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
