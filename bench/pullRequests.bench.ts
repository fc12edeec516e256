/*
 * Commits generated files to a forge, opens them as a pull request, and takes two figures from the
 * page. The first is the delay between the click on the Changes tab and the first diff line. The
 * second is the script heap after scrolling through the whole diff, next to its size before the
 * tab was opened.
 */
import type { CDPSession } from 'playwright-core'
import { withApp } from '../e2e/harness/withApp.ts'
import { openPullRequest } from '../e2e/steps/pullRequests.ts'
import { installForge } from '../e2e/world/forge.ts'

/* Measures a pull request of 300 files, with the real gh, host and client. */

const FILES = 300
const LINES = 80

const line = (file: number, number: number) => `export const loaf${number} = ${file * number}\n`
const files = Object.fromEntries(
  Array.from({ length: FILES }, (_, file) => [
    `src/shelf${file}.ts`,
    Array.from({ length: LINES }, (_unused, number) => line(file, number)).join(''),
  ]),
)

await withApp(
  'browser',
  {
    async prepare(place) {
      const { bakery } = await installForge(place)
      bakery.commit('shelves', 'Fill the shelves', files)
      bakery.open({ title: 'Fill the shelves', head: 'shelves' })
    },
  },
  async (app) => {
    const { page } = app
    const browser = await page.context().newCDPSession(page)
    await openPullRequest(app, 'Fill the shelves')
    await page.getByRole('tab', { name: /^Changes.*300/ }).waitFor()
    await page.waitForTimeout(2000)
    const before = await usedMemory(browser)

    // Not awaited here, because the listener has to wait for the click below. Awaiting it now
    // would hang.
    const first = page.evaluate(async () => {
      const pressed = await new Promise<Event>((resolve) =>
        addEventListener('pointerup', resolve, { capture: true }),
      )
      while (!document.querySelector('[data-overlay-surface] .diff-line'))
        await new Promise(requestAnimationFrame)
      // An event's `timeStamp` and `performance.now()` count from the same origin, so the time
      // that Playwright needs around the click is left out.
      return performance.now() - pressed.timeStamp
    })
    await page.getByRole('tab', { name: /^Changes/ }).click()
    console.log(`first diff of ${FILES} files: ${(await first).toFixed(0)} ms (target 1000)`)

    // Names compare character by character, so `shelf99.ts` sorts after `shelf299.ts` and is the
    // last of the files.
    const last = page.getByText(`shelf99.ts`).last()
    for (let screens = 0; screens < 2000; screens += 1) {
      const isAtEnd = await page.evaluate(() => {
        const lines = document.querySelector('[data-overlay-surface] .diff-line')
        let scroller = lines?.parentElement
        // Climbs from a diff line to the nearest ancestor that overflows by more than a rounding
        // pixel.
        while (scroller && scroller.scrollHeight <= scroller.clientHeight + 1)
          scroller = scroller.parentElement
        if (!scroller) return false
        // Moves by less than a full screen, so that successive views overlap and no lines are
        // skipped.
        scroller.scrollTop += scroller.clientHeight * 0.9
        return scroller.scrollTop + scroller.clientHeight >= scroller.scrollHeight - 2
      })
      await page.waitForTimeout(30)
      if (isAtEnd) break
    }
    await last.waitFor()
    const used = await usedMemory(browser)
    console.log(
      `memory once scrolled to the end: ${used.toFixed(0)} MB, before ${before.toFixed(0)} MB (target 300)`,
    )
  },
)

async function usedMemory(browser: CDPSession): Promise<number> {
  await browser.send('HeapProfiler.collectGarbage')
  return (await browser.send('Runtime.getHeapUsage')).usedSize / 1e6
}
