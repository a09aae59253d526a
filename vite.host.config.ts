import { resolve } from 'node:path'
import { defineConfig } from 'vite'
import { pageScript } from './bridge/build-page-script'
import { optionalDependencies } from './package.json'

const packagesWithNativeCode = Object.keys(optionalDependencies)

// The host process and the programs it starts, with their packages: these come in hundreds of files, which would hold up the
// start. Only those with native code stay outside.
export default defineConfig(({ mode }) => ({
  publicDir: false,
  plugins: [pageScript()],
  ssr: { noExternal: true, external: packagesWithNativeCode },
  build: {
    ssr: true,
    outDir: resolve(import.meta.dirname, 'dist-host'),
    emptyOutDir: true,
    target: 'node20',
    sourcemap: mode !== 'release',
    minify: mode === 'release',
    rolldownOptions: {
      // Its advice for authors of plugins, which a slow machine brings up, says nothing to who starts the application.
      checks: { bundlerTimings: false },
      // They may be absent.
      external: packagesWithNativeCode,
      input: {
        main: resolve(import.meta.dirname, 'host/main.ts'),
        'x11-capture': resolve(import.meta.dirname, 'native/x11-capture/main.ts'),
        'speech': resolve(import.meta.dirname, 'native/speech/main.ts'),
      },
      // All in one folder: the application's own place is told from where its scripts lie.
      output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
    },
  },
}))
