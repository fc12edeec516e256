/*
 * Runs the same steps in the browser and in the desktop window: opens the changes panel, adds
 * files while it is open, then opens the full review. Times for the two views are taken in the
 * page by `timeUntil`, while the time for a new file is taken in this process, around the write
 * and the wait for its row. The numbers in brackets are targets that are only printed.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { withApp } from '../e2e/harness/withApp.ts'
import type { World } from '../e2e/world/world.ts'

/* Measures a review of 300 changed files in the built client, with a real host. */

const files = (price: number) =>
  Object.fromEntries(
    Array.from({ length: 300 }, (_, file) => [
      `src/shelf${file}.ts`,
      Array.from(
        { length: 80 },
        (_, line) => `export const loaf${line} = ${line % 20 ? line : price}\n`,
      ).join(''),
    ]),
  )

function seed({ projects: { bakery } }: World): void {
  bakery.commit('Fill the shelves', files(100))
  bakery.write(files(200))
}

for (const setting of ['browser', 'desktop'] as const) {
  await withApp(setting, { seed }, async (app) => {
    const { page, press, world } = app
    const report = (what: string, ms: number) =>
      console.log(`${setting}: ${what}`.padEnd(68), ms.toFixed(0).padStart(6), 'ms')
    await app.openThread(world.threads.finished)
    // Wait until the window has preloaded its heavy screens.
    await wait(5000)

    await press(page.getByRole('button', { name: 'Thread tools' }))
    // Started before the click and awaited after it, because it listens for the click's
    // `pointerup`.
    const panel = timeUntil(page, ['.quorvane-git-review-panel [data-index]'])
    await press(page.getByRole('menuitem', { name: 'Changes', exact: true }))
    report('first rows of the panel (200)', (await panel).times[0]!)

    const delays: number[] = []
    for (const name of ['a1', 'a2', 'a3', 'a4', 'a5']) {
      await wait(2500)
      const written = performance.now()
      world.projects.bakery.write({ [name]: 'New\n' })
      // The name stands unquoted in the selector, so it must be a plain identifier such as `a1`; a
      // dot or slash would break it.
      await page.waitForFunction((path) => document.querySelector(`[role=group][aria-label=${path}]`), name)
      delays.push(performance.now() - written)
    }
    report('from a write to its row, the slowest of five (1000)', Math.max(...delays))

    const full = timeUntil(page, ['[data-overlay-surface] [data-index]', '[data-overlay-surface] .diff-line'])
    await press(page.getByRole('button', { name: 'Open in full window' }))
    const { times, longestBlock } = await full
    report('first rows of the full review (200)', times[0]!)
    report('its first diff (500)', times[1]!)
    report('its longest block, if over 50 (0)', longestBlock)
  })
}

/** Measures the time from the next click to the first frame with each of these elements. */
function timeUntil(page: Page, selectors: string[]) {
  return page.evaluate(async (awaited) => {
    const blocks: number[] = []
    const pressed = await new Promise<Event>((resolve) =>
      addEventListener('pointerup', resolve, { capture: true }),
    )
    new PerformanceObserver((list) =>
      blocks.push(...list.getEntries().map(({ duration }) => duration)),
    ).observe({ type: 'longtask' })
    const times: number[] = []
    // Waits for the selectors in order, but counts each time from the same click, so a later
    // figure includes the earlier one.
    for (const selector of awaited) {
      while (!document.querySelector(selector)) await new Promise(requestAnimationFrame)
      times.push(performance.now() - pressed.timeStamp)
    }
    // Keeps observing for a while, so that long tasks after the last element count too. Without
    // any, the 0 below is the result.
    await new Promise((resolve) => setTimeout(resolve, 1500))
    return { times, longestBlock: Math.max(0, ...blocks) }
  }, selectors)
}
