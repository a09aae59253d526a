/*
 * Checks the rules that turn a picked source, a resized window, a failure text or a monitor's
 * output into what the capture code acts on. A made-up desktop with two displays serves all tests,
 * while platform and environment are changed inside a test and put back after it. Apart from the
 * FFmpeg arguments, which come as a promise, the tested functions answer at once.
 */
import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import type { CaptureSource } from '../../bridge/records'
import type { Desktop } from '../../desktop/desktop'
import { placeWindow } from '../../native/x11-capture/window-fit'
import { useDesktop } from '../running-desktop'
import { placeInPicture } from './captured-place'
import { captureTarget } from './captured-source'
import { cursorMonitorReader } from './cursor-shape-monitor'
import { ffmpegRecorderArguments } from './ffmpeg-recorder'
import { explainFailure } from './recording-interruption'

const realPlatform = process.platform
const source = (fields: Partial<CaptureSource>) => ({ id: 'screen:1:0', name: '', display_id: '2', sourceType: 'screen', ...fields }) as CaptureSource

beforeAll(() => {
  const displays = [
    { id: '1', physicalBounds: { x: 0, y: 0, width: 1200, height: 900 }, primary: true },
    { id: '2', physicalBounds: { x: 1200, y: 0, width: 501, height: 3 }, primary: false },
  ]
  useDesktop({ displays: { all: () => displays, primary: () => displays[0] } } as unknown as Desktop)
})
afterEach(() => {
  Object.defineProperty(process, 'platform', { value: realPlatform })
  vi.unstubAllEnvs()
})

// The second display is 501 by 3 pixels, so the Linux row expects the even sides 500x2, taken from
// that display's corner at 1200,0. A string in place of a list is the error to expect.
test.each<[NodeJS.Platform, Partial<CaptureSource>, string[] | string]>([
  // Sides that the encoder takes.
  ['linux', {}, ['-video_size', '500x2', '-i', ':0.0+1200,0']],
  ['win32', {}, ['-i', 'desktop']],
  ['win32', { id: 'window:42:0' }, ['-i', 'hwnd=42']],
  ['win32', { id: 'window:0', windowTitle: ' Notes ' }, ['-i', 'title=Notes']],
  ['win32', { id: 'window:0' }, 'Missing window identifier for FFmpeg window capture'],
  ['darwin', { id: 'window:42:0' }, ['-i', '1:none']],
  ['freebsd', {}, 'FFmpeg capture is not supported on freebsd'],
])('FFmpeg on %s grabs %o by %o', async (platform, fields, expected) => {
  vi.stubEnv('DISPLAY', '')
  Object.defineProperty(process, 'platform', { value: platform })
  const built = ffmpegRecorderArguments(source(fields), 'out.mp4')
  if (typeof expected === 'string') await expect(built).rejects.toThrow(expected)
  else expect((await built).join(' ')).toContain(`${expected.join(' ')} -an`)
})

test('a window without a number and a screen that is gone cannot be a target; where none is named, it is the primary screen', () => {
  // The digits of window:0:0 give 0, which captureTarget takes for no window. In the next line the
  // id alone makes a window of a source whose sourceType says screen.
  expect(captureTarget(source({ id: 'window:0:0', sourceType: 'window' }))).toEqual({ kind: 'missing', what: 'window' })
  expect(captureTarget(source({ id: 'window:17:0' }))).toEqual({ kind: 'window', windowHandle: 17 })
  expect(captureTarget(source({ display_id: '' }))).toMatchObject({ kind: 'display', displayId: 1 })
  expect(captureTarget(source({ display_id: '3' }))).toEqual({ kind: 'missing', what: 'screen' })
})

test('cursor and window lie in the picture of a resized window at the same place', () => {
  const picture = { width: 600, height: 400 }
  expect(placeWindow({ width: 601, height: 401 }, picture)).toEqual({ x: 0, y: 0, width: 601, height: 401 })
  for (const [width, height] of [[400, 200], [1200, 600], [300, 900]]) {
    const placed = placeWindow({ width, height }, picture)
    // The point is the window's lower right corner. Its origin of 50, 70 has to drop out again,
    // since placeWindow is given sizes only.
    const corner = placeInPicture({ x: 50 + width, y: 70 + height }, { x: 50, y: 70, width, height }, picture)
    expect([corner.cx * 600, corner.cy * 400]).toEqual([placed.x + placed.width, placed.y + placed.height])
    expect(placed.width <= 600 && placed.height <= 400).toBe(true)
  }
})

test('what programs and the system say of a failure is told in the words of the user', () => {
  // ENOENT alone does not decide: with open it gives folder-closed, with spawn capture-stopped.
  for (const [said, reason] of [
    ['Picture size: 640x400\nWINDOW_UNAVAILABLE\nBad window', 'window-unavailable'],
    ['Error: ENOSPC: no space left on device, write', 'disk-full'],
    ['EFBIG: file too large, write', 'file-too-large'],
    ['EIO: i/o error, write', 'disk-gone'],
    ["Error: EROFS: read-only file system, open '/media/stick/recording-1.mp4'", 'folder-closed'],
    ["ENOTDIR: not a directory, mkdir '/home/me/notes.txt/takes'", 'folder-closed'],
    ["ENOENT: no such file or directory, open '/media/stick/recording-1.mp4'", 'folder-closed'],
    ['spawn ffmpeg ENOENT', 'capture-stopped'],
  ]) {
    const explained = explainFailure(said)
    expect(explained.reason).toBe(reason)
    // One or two sentences of letters and spaces: an error code, a path or a number that slipped
    // through fails here.
    expect(explained.message).toMatch(/^[A-Z][a-z ]+\.( [A-Z][a-z ]+\.)?$/)
  }
})

test('the shape monitor is read line by line, however its output is cut', () => {
  const shapes: string[] = []
  const read = cursorMonitorReader((shape) => shapes.push(shape))
  // The word pointer is cut between the pieces, banana is no known shape, and the last line is not
  // told because no line break has ended it.
  for (const piece of ['STATE:text\r\nSTATE:poi', 'nter\nnoise\nSTATE:banana\nSTATE: resize-ew \nSTATE:arr']) read(piece)
  expect(shapes).toEqual(['text', 'pointer', 'resize-ew'])
})
