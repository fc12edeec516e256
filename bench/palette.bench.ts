import type { Page } from 'playwright-core'
import { withApp } from '../e2e/harness/withApp.ts'
import { fillCatalog } from '../host/testing/fillCatalog.ts'

/* Measures the palette with 2,000 threads, in the real product: opening it, and typing each letter. */

const THREADS = 2000
const RUNS = 10

await withApp(
  'browser',
  { prepare: ({ dataDir }) => fillCatalog(dataDir, { projects: 30, threads: THREADS }) },
  async ({ page }) => {
    // The group lists about 1,000 of the 2,000 threads, because the others are archived.
    const everyThread = page.getByRole('group', { name: /^Threads 10\d\d/ })
    const takeTimings = await watchKeys(page)
    const timings = { opening: [] as number[], letter: [] as number[] }
    for (let run = 0; run <= RUNS; run += 1) {
      await page.keyboard.press('Control+K')
      await everyThread.waitFor()
      const opening = await takeTimings()
      await page.keyboard.type('thread 19', { delay: 100 })
      const letters = await takeTimings()
      await page.keyboard.press('Escape')
      await takeTimings()
      // Don't count the first run, which also waits for the palette's code and for the last threads.
      if (run === 0) continue
      timings.opening.push(...opening)
      timings.letter.push(...letters)
    }
    for (const [what, all] of Object.entries(timings)) {
      const sorted = all.toSorted((a, b) => a - b)
      const at = (share: number) => sorted[Math.floor((sorted.length - 1) * share)]?.toFixed(1)
      console.log(`palette, ${what}, key to paint: median ${at(0.5)} ms, p95 ${at(0.95)} ms (target 50 ms)`)
    }
  },
)

/**
 * Measures from each key press to the end of the next frame's work. The returned function returns the times
 * since its last call.
 */
async function watchKeys(page: Page): Promise<() => Promise<number[]>> {
  const timings = await page.evaluateHandle(() => {
    const all: number[] = []
    addEventListener(
      'keydown',
      ({ key, timeStamp }) => {
        if (key !== 'Control')
          requestAnimationFrame(() => setTimeout(() => all.push(performance.now() - timeStamp)))
      },
      true,
    )
    return all
  })
  return async () => {
    await page.waitForTimeout(400)
    return timings.evaluate((all) => all.splice(0))
  }
}
