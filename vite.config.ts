import { resolve } from 'node:path'
import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'
import { pictureKernels } from './workers/kernels/build-kernels'

/** Holds the first paint back until the page's script has run, or a dark window would open light. */
const paintOnlyTheFinishedPage: Plugin = {
  name: 'paint-only-the-finished-page',
  transformIndexHtml: { order: 'post', handler: (html) => html.replace('<script type="module"', '<script type="module" blocking="render"') },
}

/** The bundler's advice for authors of plugins, which a slow machine brings up, says nothing to who starts the application. */
const quiet = { checks: { bundlerTimings: false } }

// The page bundle: one page for every window, served by the host from "dist".
export default defineConfig(({ mode }) => ({
  root: 'pages',
  base: './',
  publicDir: resolve(import.meta.dirname, 'public'),
  plugins: [react(), tailwindcss(), paintOnlyTheFinishedPage, pictureKernels()],
  worker: { format: 'es', plugins: () => [pictureKernels()], rolldownOptions: quiet },
  build: {
    outDir: resolve(import.meta.dirname, 'dist'),
    emptyOutDir: true,
    target: 'chrome130',
    sourcemap: mode !== 'release',
    chunkSizeWarningLimit: 5000,
    rolldownOptions: quiet,
  },
}))
