import { defineConfig } from 'vitest/config'

const everywhere = ['**/node_modules/**', '**/dist/**', '**/dist-host/**']

export default defineConfig({
  test: {
    projects: [
      {
        // Rules and single parts, beside their source: no window, no built application.
        test: {
          name: 'unit',
          include: ['{desktop,bridge,host,pages,workers,locales,native,scripts}/**/*.test.{ts,tsx}'],
          exclude: everywhere,
          testTimeout: 20_000,
        },
      },
      {
        // The built application and its parts in real windows on virtual screens.
        test: {
          name: 'e2e',
          include: ['e2e/**/*.test.ts'],
          exclude: everywhere,
          testTimeout: 120_000,
          hookTimeout: 120_000,
          maxWorkers: 4,
        },
      },
    ],
  },
})
