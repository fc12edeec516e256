import { availableParallelism } from 'node:os'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'
import { uiCommands } from './bin/uiCommands.ts'

/** Time limits are there for hangs only: a slow or busy machine must never reach them. Tests set none of their own. */
const limits = { testTimeout: 300_000, hookTimeout: 300_000, expect: { poll: { timeout: 30_000 } } }

/** A browser starved by a busy machine misses a hover or a frame. The report names what was tried again. */
const inBrowser = { ...limits, retry: 1 }

const inNode = {
  ...limits,
  environment: 'node',
  pool: 'threads',
  setupFiles: ['./bin/testSetup.ts', './bin/testWaits.ts'],
}

/**
 * Tests that start hosts, agents, shells or git, each of which wants a core of its own. Each of their workers is a
 * process, as a start costs more the larger the process is from which it comes.
 */
const startingPrograms = {
  pool: 'forks',
  maxWorkers: Math.max(2, Math.floor(availableParallelism() / 2)),
  sequence: { groupOrder: 1 },
  globalSetup: './host/testing/buildPrograms.ts',
} as const
const ofHost = ['{host,desktop}/**/*.test.ts']
/** These can't share their modules: they replace some, or keep a client's state there. */
const withOwnModules = ['host/**/*.mocked.test.ts', 'renderer/**/*.host.test.ts']

/** Tests that set the time zone, which only a process of their own can do. */
const settingZones = ['renderer/**/*.zone.test.ts']

/** The tour is one small file that takes longest by far. Begun last, it would keep the others' cores idle. */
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
    // Read from here only, and not from the project that has the browser.
    browser: { connectTimeout: limits.hookTimeout },
    projects: [
      {
        extends: './vite.config.ts',
        root: '.',
        test: {
          ...inNode,
          name: 'logic',
          // A worker for each file would spend most of its time on loading what the last one had loaded.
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
          // To load the host's modules anew takes longer than most of these files.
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
        // Met later than the rest, it would reload the page in the middle of the first run.
        optimizeDeps: { include: ['vitest-browser-react'] },
        test: {
          ...inBrowser,
          name: 'ui',
          // The longest takes 5 s, and 25 s where a machine has four times the work it can do.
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
              // A press on what never comes would else wait as long as its test may last.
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
          // Each step has a limit of its own. The longest journeys take five minutes where a machine has six times its work.
          testTimeout: 600_000,
          // As long as a journey waits for an element.
          expect: { poll: { timeout: 60_000 } },
          // Each keeps two cores busy. More at once only take longer.
          maxWorkers: Math.max(2, Math.floor(availableParallelism() / 2)),
          maxConcurrency: Math.max(2, Math.floor(availableParallelism() / 4)),
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
})
