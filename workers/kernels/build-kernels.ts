/*
 * Compiles the picture kernels when a module imports them, and serves the bytes as JavaScript.
 * `resolveId` turns the import into an id of its own, and `load` compiles for that id alone.
 */
import { join } from 'node:path'
import type { Plugin } from 'vite'

const source = join('workers', 'kernels', 'picture', 'index.ts')
const options = ['--outFile', 'kernels.wasm', '-O3', '--converge', '--enable', 'simd', '--runtime', 'minimal']

async function compileKernels(): Promise<Uint8Array> {
  // Loaded only here: the compiler is large, and most builds need it once.
  const { default: compiler } = await import('assemblyscript/asc')
  let compiled: Uint8Array | null = null
  const messages: string[] = []
  // `writeFile` keeps the result in memory, so `compiled` stays null if the compiler writes
  // nothing.
  const { error } = await compiler.main([source, ...options, '--baseDir', join(import.meta.dirname, '..', '..')], {
    writeFile: (_name: string, contents: Uint8Array | string) => void (compiled = contents as Uint8Array),
    stderr: { write: (text: string | Uint8Array) => void messages.push(String(text)) },
  })
  if (error || !compiled) throw new Error(`The picture kernels do not compile: ${messages.join('') || error?.message}`)
  return compiled
}

/** Answers imports of "kernels/compiled" with the picture kernels as WebAssembly. */
export function pictureKernels(): Plugin {
  // By Rollup's convention, the leading null character keeps other plugins from treating the id as
  // a file.
  const id = '\0picture-kernels'
  return {
    name: 'picture-kernels',
    enforce: 'pre',
    resolveId: (wanted) => (wanted.endsWith('/kernels/compiled') ? id : null),
    async load(wanted) {
      if (wanted !== id) return null
      const text = Buffer.from(await compileKernels()).toString('base64')
      // `atob` gives one character per byte, with codes from 0 to 255, so `charCodeAt` restores
      // the bytes.
      return `export const kernelBytes = Uint8Array.from(atob(${JSON.stringify(text)}), (letter) => letter.charCodeAt(0))`
    },
  }
}
