import { resolve } from 'node:path'
import { build, type Plugin, type Rolldown } from 'vite'

const scripts = {
  /** The page's side of the bridge. */
  'page-script.js': resolve(import.meta.dirname, 'page-script.ts'),
  /** Leaves `agentHands` behind, for the code that is put after it. */
  'agent-hands.js': resolve(import.meta.dirname, '..', 'pages', 'agent', 'hands.ts'),
}

/** One script without imports, the form in which the desktop layer can put it into a page. */
export async function buildPageScript(name: keyof typeof scripts = 'page-script.js'): Promise<string> {
  const output = await build({
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    build: {
      write: false,
      target: 'chrome130',
      rollupOptions: { input: scripts[name], preserveEntrySignatures: 'exports-only', output: { format: 'iife', name: 'agentHands' } },
    },
  }) as Rolldown.RolldownOutput
  return output.output[0].code
}

/** Puts the scripts beside the host's own. */
export function pageScript(): Plugin {
  return {
    name: 'page-script',
    async generateBundle() {
      for (const fileName of Object.keys(scripts) as (keyof typeof scripts)[]) {
        this.emitFile({ type: 'asset', fileName, source: await buildPageScript(fileName) })
      }
    },
  }
}
