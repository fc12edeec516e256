/*
 * Opens and closes the settings repeatedly and takes each time inside the page, from the key event
 * to the first row. The first opening is reported apart from the later ones. The requests for code
 * are watched only afterwards, so pages that those rounds have already loaded don't appear in the
 * list.
 */
import { withApp } from '../e2e/harness/withApp.ts'

/*
 * Measures how long the settings take from the shortcut to their first row. Then opens the Appearance page,
 * and lists the settings pages whose code that loads, which should be this one alone.
 */

const RUNS = 10

await withApp('browser', {}, async ({ page, press }) => {
  const settings = page.getByRole('navigation', { name: 'Settings' })
  const timings: number[] = []
  // Runs eleven times: one cold opening and ten warm ones.
  for (let run = 0; run <= RUNS; run += 1) {
    // Wraps the promise in an object, because `evaluateHandle` would wait for a bare promise, and
    // the key is only pressed afterwards.
    const measure = await page.evaluateHandle(() => ({
      elapsed: new Promise<number>((resolve) => {
        function watch({ key, timeStamp }: KeyboardEvent) {
          if (key !== ',') return
          removeEventListener('keydown', watch, true)
          requestAnimationFrame(function look() {
            if (document.querySelector('.settings-row'))
              setTimeout(() => resolve(performance.now() - timeStamp))
            else requestAnimationFrame(look)
          })
        }
        addEventListener('keydown', watch, true)
      }),
    }))
    await page.keyboard.press('Control+,')
    timings.push(await measure.evaluate(({ elapsed }) => elapsed))
    await page.keyboard.press('Escape')
    // Rows that are still in the page would end the next round's measurement at once.
    await settings.waitFor({ state: 'detached' })
  }
  const [cold = 0, ...warm] = timings
  const sorted = warm.toSorted((a, b) => a - b)
  console.log(
    `settings, chord to first row: cold ${cold.toFixed(0)} ms, warm median ${sorted[RUNS / 2]?.toFixed(0)} ms, worst ${sorted.at(-1)?.toFixed(0)} ms (target 100 ms)`,
  )

  const pages = new Set<string>()
  // Keeps the part of a script's name before the hyphen, so `/AppearanceSettings-x1.js` is listed
  // as `AppearanceSettings`.
  page.on('request', (request) =>
    /\/(\w*Settings\w*)-[^/]*\.js$/
      .exec(request.url())
      ?.slice(1)
      .forEach((name) => pages.add(name)),
  )
  await page.keyboard.press('Control+,')
  await settings.getByRole('searchbox').fill('theme')
  await press(settings.getByRole('button', { name: 'Appearance Theme' }))
  await page.getByRole('heading', { name: 'Appearance' }).waitFor()
  console.log(
    `settings, loaded on opening the appearance: ${[...pages].join(', ') || 'nothing'} (target: that page alone)`,
  )
})
