import { mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, join, resolve } from 'node:path'

/** Packages that reach the screen still see the system that is there. */
const platformScript = `
const real = process.platform
const isPackage = () => new Error().stack.split('\\n')[3].includes('node_modules')
Object.defineProperty(process, 'platform', { get: () => (isPackage() ? real : 'win32') })
`

const compositor = resolve(import.meta.dirname, 'stand-in-compositor.mjs')

/** An environment in which the host takes this machine for one with Windows and a GPU compositor. `folder` gets its tools and, in "temp", all temporary files. */
export function asOnWindows(folder: string): NodeJS.ProcessEnv {
  const [tools, temporary] = [join(folder, 'tools'), join(folder, 'temp')]
  for (const path of [tools, temporary]) mkdirSync(path, { recursive: true })
  // Windows' way to look a program up.
  writeFileSync(join(tools, 'where'), '#!/bin/sh\nexec which "$@"\n', { mode: 0o755 })
  const platform = join(tools, 'platform.mjs')
  writeFileSync(platform, platformScript)
  return {
    NODE_OPTIONS: `--import ${platform}`, PATH: `${tools}${delimiter}${process.env.PATH}`, TEMP: temporary, TMPDIR: temporary,
    TAVRIX_WINDOWS_GPU_EXPORT_EXE: compositor,
  }
}
