import { availableParallelism } from 'node:os'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'
import { uiCommands } from './bin/uiCommands.ts'

/**
 * Timeouts are only there to end hangs. Even a slow or busy machine must never reach them, so tests rarely
 * set their own. Random walks have none if you set how many there are.
 */
const limits = {
  testTimeout: process.env.QUORVANE_WALKS ? 0 : 300_000,
  hookTimeout: 300_000,
  expect: { poll: { timeout: 30_000 } },
}

/**
 * Retry a failed test once, because the browser may miss a hover or a frame on a busy machine. The report
 * names the retried tests.
 */
const inBrowser = { ...limits, retry: 1 }

const inNode = {
  ...limits,
  environment: 'node',
  pool: 'threads',
  setupFiles: ['./bin/testSetup.ts', './bin/testWaits.ts'],
}

/**
 * The settings for tests that start programs. Each worker is a process of its own, because a small process
 * starts programs faster than a large one with many threads.
 */
const startingPrograms = {
  pool: 'forks',
  maxWorkers: Math.max(2, Math.floor(availableParallelism() / 2)),
  sequence: { groupOrder: 1 },
  globalSetup: './host/testing/buildPrograms.ts',
} as const
const ofHost = ['{host,desktop}/**/*.test.ts']
/** These tests can't share their modules, because they mock some of them or keep a client's state there. */
const withOwnModules = ['host/**/*.mocked.test.ts', 'renderer/**/*.host.test.ts']

/** Tests that set the time zone, which is only possible in a process of their own. */
const settingZones = ['renderer/**/*.zone.test.ts']

/**
 * Runs the tour of all screens first. This single file takes the longest by far, so if it ran last, the other
 * cores would be idle meanwhile.
 */
class TourFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const isTour = ({ moduleId }: TestSpecification) => moduleId.endsWith('/e2e/tour.test.ts')
    const sorted = await super.sort(files)
    return [...sorted.filter(isTour), ...sorted.filter((file) => !isTour(file))]
  }
}

export default defineConfig({
  test: {
    sequence: { sequencer: TourFirst },
    // After a failed test, it may still be waiting for an event in its window. Without this, the run would
    // fail even if the test passes when it is retried.
    onUnhandledError: ({ message }) => !message.startsWith('page.waitFor'),
    // Vitest only reads this setting here at the top, and not in the project whose tests run in a browser.
    browser: { connectTimeout: limits.hookTimeout },
    projects: [
      {
        extends: './vite.config.ts',
        root: '.',
        test: {
          ...inNode,
          name: 'logic',
          // A new worker for each test file would spend most of the time on loading the same modules again.
          pool: 'vmThreads',
          include: ['{renderer,main,bin}/**/*.test.ts'],
          exclude: [...ofHost, ...withOwnModules, ...settingZones],
        },
      },
      {
        extends: './vite.config.ts',
        root: '.',
        test: { ...inNode, name: 'zones', pool: 'forks', include: settingZones },
      },
      {
        extends: './vite.config.ts',
        root: '.',
        test: {
          ...inNode,
          ...startingPrograms,
          name: 'programs',
          include: ofHost,
          exclude: withOwnModules,
          // Loading the host's modules anew for each test file would take longer than most of the tests.
          isolate: false,
        },
      },
      {
        extends: './vite.config.ts',
        root: '.',
        test: { ...inNode, ...startingPrograms, name: 'ownModules', include: withOwnModules },
      },
      {
        extends: './vite.config.ts',
        root: '.',
        // If Vite found this package later, it would reload the page in the middle of the first run.
        optimizeDeps: { include: ['vitest-browser-react'] },
        test: {
          ...inBrowser,
          name: 'ui',
          // The longest test takes 5 s, or 25 s on a machine with four times the load that it can handle.
          testTimeout: 120_000,
          setupFiles: ['./bin/testWaits.ts', './bin/uiSetup.ts'],
          include: ['renderer/**/*.test.tsx'],
          fileParallelism: false,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            commands: uiCommands,
            provider: playwright({
              launchOptions: { executablePath: process.env.CHROMIUM_PATH },
              // Pressing an element that never appears would otherwise last until the test's timeout.
              actionTimeout: 60_000,
            }),
            instances: [{ browser: 'chromium', viewport: { width: 1280, height: 800 } }],
          },
        },
      },
      {
        root: '.',
        test: {
          ...inBrowser,
          name: 'e2e',
          include: ['e2e/**/*.test.ts'],
          environment: 'node',
          isolate: false,
          globalSetup: ['./e2e/harness/testBuild.ts'],
          // Each step has its own timeout. At six times the load that a machine can handle, the longest
          // end-to-end tests take five minutes.
          testTimeout: 600_000,
          // `expect.poll` waits as long as the end-to-end tests wait for an element on a page.
          expect: { poll: { timeout: 60_000 } },
          // Use fewer workers than there are cores, because each test uses up to two of them. Not only half
          // as many, because the tests spend a third of their time waiting.
          maxWorkers: Math.max(2, Math.floor(availableParallelism() * 0.75)),
          maxConcurrency: Math.max(2, Math.floor(availableParallelism() / 4)),
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
})
