/*
 * Serves a small local page that flips between black and white on a press, opens it in the app and
 * clicks the canvas that shows it. The clock runs inside the window, so the click's way from this
 * script to the window is not counted. The sorted times of all runs give the printed median and
 * p95.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { withApp } from '../e2e/harness/withApp.ts'
import { openBrowser, shownPage, visit } from '../e2e/steps/browser.ts'

/* Measures the time from a mouse press to the changed picture of a web page, in a desktop window. */

const RUNS = 40

const site = createServer((_request, response) => {
  response.setHeader('content-type', 'text/html')
  response.end(`<title>Lamp</title><body style="margin: 0; height: 100vh; background: black"
    onpointerdown="document.body.style.background = document.body.style.background === 'black' ? 'white' : 'black'">`)
})
await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))

await withApp('desktop', { expectedErrors: [/duckduckgo/] }, async (app) => {
  const { page } = app
  await openBrowser(app)
  await visit(app, `http://127.0.0.1:${(site.address() as AddressInfo).port}/`, 'Lamp')
  const canvas = shownPage(page)
  const times: number[] = []
  for (let run = 0; run < RUNS; run += 1) {
    // Not awaited yet, because this promise settles only after the press. The pause below gives
    // the listener time to attach before the click.
    const changed = canvas.evaluate(measurePress)
    await page.waitForTimeout(50)
    await canvas.click({ position: { x: 60, y: 60 } })
    times.push(await changed)
  }
  times.sort((a, b) => a - b)
  const at = (share: number) => times[Math.floor(times.length * share)]!.toFixed(0)
  console.log(`press to changed picture: median ${at(0.5)} ms, p95 ${at(0.95)} ms (target 150 ms)`)
})
site.close()

/** Runs in the window. Measures from the press to the first frame in which the canvas has another colour. */
function measurePress(element: Element): Promise<number> {
  const canvas = element as HTMLCanvasElement
  // Reads the red byte of one pixel. Black gives about 0 and white about 255, so a flip in either
  // direction clears the threshold of 100 below.
  const colour = () => canvas.getContext('2d')!.getImageData(20, 20, 1, 1).data[0]!
  const before = colour()
  return new Promise((resolve) => {
    canvas.addEventListener(
      'pointerdown',
      () => {
        const pressedAt = performance.now()
        const look = () => {
          if (Math.abs(colour() - before) > 100) resolve(performance.now() - pressedAt)
          else requestAnimationFrame(look)
        }
        requestAnimationFrame(look)
      },
      { once: true, capture: true },
    )
  })
}
