/*
 * Times single echoes in an idle shell, then the longest frame while the shell prints 50 MB, then
 * one more echo. Echoes and frames are timed inside the page, and `report` compares each result
 * with its limit. The prompt has to stay `> `, because the rows that `timeEcho` waits for begin
 * with it.
 */
import type { Page } from 'playwright-core'
import { openTerminal } from '../e2e/harness/openTerminal.ts'
import { withApp } from '../e2e/harness/withApp.ts'

/*
 * Measures how long users wait for a terminal, in the real product. Uses the slower of its two renderers,
 * because only that one's text can be read back.
 */

const KEYS = 100
const MEGABYTES = 50

await withApp('browser', { env: { SHELL: '/bin/bash' } }, async (app) => {
  const { page } = app
  const { run } = await openTerminal(app)
  // The shell computes the 42. The echoed command contains only the formula, so it can't end the
  // wait too early.
  await run('PS1="> "; clear; echo ready-$((6 * 7))')
  await untilShown(page, 'ready-42')
  await app.settle()

  const echoes = []
  for (let count = 1; count <= KEYS; count++) echoes.push(await timeEcho(page, 'x', `> ${'x'.repeat(count)}`))
  // Empties the input line, so that the 100 typed characters don't become part of the next
  // command.
  await page.keyboard.press('Control+u')
  report('key to echo, p95', echoes.sort((a, b) => a - b)[Math.floor(KEYS * 0.95)]!, 30)

  const frames = await page.evaluateHandle(() => {
    const seen = { longest: 0 }
    const tick = (before: number) =>
      requestAnimationFrame((now) => {
        seen.longest = Math.max(seen.longest, now - before)
        tick(now)
      })
    requestAnimationFrame(tick)
    return seen
  })
  const began = performance.now()
  await run(`base64 /dev/urandom | head -c ${MEGABYTES}000000; echo; echo flood-$((6 * 7))`)
  await untilShown(page, 'flood-42')
  const echo = await timeEcho(page, '#', '> #')
  console.log(
    `${MEGABYTES} MB printed and drawn to the end: ${((performance.now() - began) / 1000).toFixed(1)} s`,
  )
  report('longest frame meanwhile', await frames.evaluate(({ longest }) => longest), 50)
  report('an echo right after the end', echo, 100)
})

function untilShown(page: Page, text: string) {
  return page.waitForFunction(
    (wanted) => document.querySelector('.xterm-rows')?.textContent.includes(wanted),
    text,
    { timeout: 180_000 },
  )
}

/** Measures in the page how long it takes from a `keydown` event until the terminal shows this row. */
async function timeEcho(page: Page, key: string, row: string): Promise<number> {
  const watch = await page.evaluateHandle((wanted) => {
    const rows = document.querySelector('.xterm-rows')!
    const ms = new Promise<number>((resolve) => {
      let start = 0
      addEventListener('keydown', ({ timeStamp }) => (start = timeStamp), { capture: true, once: true })
      new MutationObserver((_changes, observer) => {
        if (!rows.textContent.replaceAll('\u00a0', ' ').includes(wanted)) return
        observer.disconnect()
        resolve(performance.now() - start)
      }).observe(rows, { childList: true, subtree: true })
    })
    // `evaluateHandle` would wait for a bare promise. Wrapped in an object, it can stay pending
    // while the key is pressed, which must happen after the listener and the observer are in
    // place.
    return { ms }
  }, row)
  await page.keyboard.press(key)
  return watch.evaluate(({ ms }) => ms)
}

/**
 * Compares the unrounded time: 30.4 ms is printed as 30 but fails a limit of 30. A failure sets
 * the exit code and lets the remaining measurements run.
 */
function report(name: string, ms: number, limitMs: number): void {
  console.log(`${name}: ${ms.toFixed(0)} ms (limit ${limitMs} ms)`)
  if (ms > limitMs) process.exitCode = 1
}
