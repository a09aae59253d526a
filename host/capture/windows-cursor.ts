// Hides the cursor of Windows, which has no setting for it: the system keeps a counter that scripts of ours lower and
// raise until the cursor is as wanted.

import { spawnSync } from 'node:child_process'

/**
 * Caps the calls of one script run, so a counter that never reaches the wanted state cannot keep
 * the loop going.
 */
const ROUNDS = 32
/**
 * Changes only after a script succeeded. As it starts false, showing before any hide does nothing.
 */
let isHidden = false

/**
 * The state is read before each call, so a cursor that is already as wanted keeps its counter. Bit
 * 1 of the flags means showing, and the size must be filled in or Windows refuses to answer.
 */
const pythonScript = (shown: boolean) => `
import ctypes
from ctypes import wintypes
class CursorInfo(ctypes.Structure):
    _fields_ = [("size", wintypes.DWORD), ("flags", wintypes.DWORD), ("cursor", ctypes.c_void_p), ("x", wintypes.LONG), ("y", wintypes.LONG)]
user32 = ctypes.WinDLL("user32.dll")
for _ in range(${ROUNDS}):
    info = CursorInfo()
    info.size = ctypes.sizeof(info)
    if user32.GetCursorInfo(ctypes.byref(info)) and (info.flags & 1) == ${Number(shown)}:
        break
    user32.ShowCursor(${shown ? 'True' : 'False'})
`

/**
 * The same loop for PowerShell. The C# source sits between single quotes there, so it must not
 * contain one itself.
 */
function buildCursorVisibilityScript(shown: boolean): string {
  const type = [
    'using System; using System.Runtime.InteropServices;',
    'public struct CursorPoint { public int X; public int Y; }',
    'public struct CursorInfo { public uint Size; public uint Flags; public IntPtr Cursor; public CursorPoint Position; }',
    'public static class CursorNative {',
    '[DllImport("user32.dll")] public static extern int ShowCursor(bool show);',
    '[DllImport("user32.dll")] public static extern bool GetCursorInfo(ref CursorInfo info); }',
  ].join(' ')
  return [
    `Add-Type -TypeDefinition '${type}' -ErrorAction SilentlyContinue;`,
    `for ($i = 0; $i -lt ${ROUNDS}; $i++) {`,
    '$info = New-Object CursorInfo; $info.Size = [Runtime.InteropServices.Marshal]::SizeOf($info);',
    `if ([CursorNative]::GetCursorInfo([ref]$info) -and ($info.Flags -band 1) -eq ${Number(shown)}) { exit 0 };`,
    `[void][CursorNative]::ShowCursor($${shown}) }; exit 0`,
  ].join(' ')
}

/**
 * Blocks the host until the program ends. A missing program or one stopped by the timeout has a
 * null status and so counts as failed.
 */
const succeeds = (program: string, args: string[], timeout: number) =>
  spawnSync(program, args, { timeout, windowsHide: true, stdio: 'ignore' }).status === 0

const runPythonScript = (script: string) => ['python', 'python3', 'py'].some((python) => succeeds(python, ['-c', script], 5_000))

const runPowerShellScript = (script: string) =>
  succeeds('powershell.exe', ['-NoProfile', '-NonInteractive', '-WindowStyle', 'Hidden', '-Command', script], 8_000)

function setVisible(shown: boolean): boolean {
  // Goes on only when there is something to change: hiding needs isHidden false, showing needs it
  // true.
  if (process.platform !== 'win32' || isHidden !== shown) return false
  // PowerShell runs only after all three Python names failed; at worst this takes about 3 × 5 + 8
  // = 23 seconds.
  const done = runPythonScript(pythonScript(shown)) || runPowerShellScript(buildCursorVisibilityScript(shown))
  if (done) isHidden = !shown
  return done
}

/** Answers whether this call hid it. */
export const hideWindowsCursor = () => setVisible(false)
export const showWindowsCursor = () => setVisible(true)
