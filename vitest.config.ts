import tailwindcss from '@tailwindcss/vite'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { pictureKernels } from './workers/kernels/build-kernels'

const everywhere = ['**/node_modules/**', '**/dist/**', '**/dist-host/**']
/** Wide enough for the slowest machine: a limit is there for what hangs, not for what is slow. */
const testTimeout = 300_000

export default defineConfig({
  test: {
    projects: [
      {
        // Rules and single parts, beside their source: no window, no built application.
        test: {
          name: 'unit',
          include: ['{desktop,bridge,host,pages,workers,locales,native,scripts}/**/*.test.{ts,tsx}'],
          exclude: [...everywhere, '**/*.browser.test.{ts,tsx}'],
          testTimeout,
          hookTimeout: testTimeout,
        },
      },
      {
        // Parts of the pages that need a real page: codecs, canvases, media elements.
        publicDir: 'public',
        plugins: [tailwindcss(), pictureKernels()],
        worker: { format: 'es', plugins: () => [pictureKernels()] },
        optimizeDeps: { include: ['mediabunny', 'fast-check', '@mediabunny/aac-encoder', 'pixi.js', 'pixi-filters/motion-blur', 'pixi-filters/zoom-blur', '@phosphor-icons/react/ssr', 'motion/react', 'zod/mini'] },
        test: {
          name: 'browser',
          globalSetup: './testing/browser-media.setup.ts',
          setupFiles: './testing/resting-pointer.setup.ts',
          include: ['pages/**/*.browser.test.{ts,tsx}'],
          exclude: everywhere,
          testTimeout,
          hookTimeout: testTimeout,
          // What a page is to show may take longer than a second.
          expect: { poll: { timeout: 60_000 } },
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: {
                executablePath: process.env.TAVRIX_CHROMIUM ?? '/usr/bin/chromium',
                // English, whatever the desktop speaks.
                args: ['--ignore-gpu-blocklist', '--autoplay-policy=no-user-gesture-required', '--accept-lang=en-US'],
              },
            }),
            instances: [{ browser: 'chromium' }],
            commands: { restPointer: ({ page }) => page.mouse.move(-1, -1) },
          },
        },
      },
      {
        // The built application and its parts in real windows on virtual screens.
        test: {
          name: 'e2e',
          include: ['e2e/**/*.test.ts'],
          exclude: everywhere,
          testTimeout,
          hookTimeout: testTimeout,
          // Each is a whole desktop, whose pages are drawn by the processor: with more of them, hands and eyes come too early or too late.
          maxWorkers: 3,
        },
      },
    ],
  },
})
