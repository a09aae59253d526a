import { resolve } from 'node:path'
import { defineConfig } from 'vite'
import { pageScript } from './bridge/build-page-script'

// The host process and the programs it starts. Packages stay outside the bundle and load from node_modules, apart from one
// that comes in hundreds of files and would hold up the start.
export default defineConfig({
  publicDir: false,
  plugins: [pageScript()],
  ssr: { noExternal: ['zod'] },
  build: {
    ssr: true,
    outDir: resolve(import.meta.dirname, 'dist-host'),
    emptyOutDir: true,
    target: 'node20',
    sourcemap: true,
    rollupOptions: {
      input: {
        main: resolve(import.meta.dirname, 'host/main.ts'),
        'x11-capture': resolve(import.meta.dirname, 'native/x11-capture/main.ts'),
        'speech': resolve(import.meta.dirname, 'native/speech/main.ts'),
      },
      // All in one folder: the application's own place is told from where its scripts lie.
      output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
    },
  },
})
