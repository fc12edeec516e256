import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    projects: [
      {
        extends: './vite.config.ts',
        root: '.',
        test: {
          name: 'logic',
          include: ['{renderer,host,main,bin}/**/*.test.ts'],
          environment: 'node',
          pool: 'threads',
          setupFiles: ['./bin/testSetup.ts'],
        },
      },
      {
        extends: './vite.config.ts',
        root: '.',
        // Met later than the rest, it would reload the page in the middle of the first run.
        optimizeDeps: { include: ['vitest-browser-react'] },
        test: {
          name: 'ui',
          include: ['renderer/**/*.test.tsx'],
          fileParallelism: false,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: process.env.CHROMIUM_PATH } }),
            instances: [{ browser: 'chromium', viewport: { width: 1280, height: 800 } }],
          },
        },
      },
      {
        root: '.',
        test: {
          name: 'e2e',
          include: ['e2e/**/*.test.ts'],
          environment: 'node',
          fileParallelism: false,
          testTimeout: 120_000,
          hookTimeout: 120_000,
        },
      },
    ],
  },
})
