import { resolve } from 'node:path'
import { build, type Plugin, type Rolldown } from 'vite'

/** The page's side of the bridge as one script without imports, the form in which the desktop layer can put it into a page. */
export async function buildPageScript(): Promise<string> {
  const output = await build({
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    build: {
      write: false,
      target: 'chrome130',
      rollupOptions: { input: resolve(import.meta.dirname, 'page-script.ts'), output: { format: 'iife' } },
    },
  }) as Rolldown.RolldownOutput
  return output.output[0].code
}

/** Puts the script beside the host's own, as "page-script.js". */
export function pageScript(): Plugin {
  return {
    name: 'page-script',
    async generateBundle() {
      this.emitFile({ type: 'asset', fileName: 'page-script.js', source: await buildPageScript() })
    },
  }
}
