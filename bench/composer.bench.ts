/*
 * Opens a finished thread in a project with thousands of committed files and times single key
 * presses in its message field: in a long prompt, after a huge paste, in a file mention, and on
 * sending. Each timing goes through `timeKey`, which arms a watcher in the page before it presses
 * the key. `report` prints the median and makes the process fail when the median is over its
 * limit.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { withApp } from '../e2e/harness/withApp.ts'
import type { World } from '../e2e/world/world.ts'

/* Measures how long users wait for the composer, in the real product. */

const FILES = 20_000
const PROMPT_LENGTH = 20_000
const PASTED_LENGTH = 1_400_000

const options = { seed: addManyFiles, expectedErrors: [/409.*\/send/] }

await withApp('browser', options, async ({ page, world, openThread }) => {
  await openThread(world.threads.finished)
  const editor = page.getByRole('textbox', { name: 'Message' })
  const repeat = async (times: number, measure: (run: number) => Promise<number>) => {
    const timings = []
    for (let run = 0; run < times; run++) timings.push(await measure(run))
    return timings
  }

  // The sentence has 41 characters with its last space, so 500 copies make 20,500, which `slice`
  // cuts to exactly 20,000.
  await editor.fill('A sentence of a long prompt, forty long. '.repeat(500).slice(0, PROMPT_LENGTH))
  report(
    `a key in ${PROMPT_LENGTH} characters, until laid out`,
    16,
    await repeat(60, () => timeKey(page, 'x', 'layout')),
  )

  const line = 'at Object.<anonymous> (/home/me/bakery/src/cart.ts:12:7) took 12 ms\n'
  // Sends a synthetic paste event, so the system clipboard is not involved. Selecting the field's
  // content first makes the paste apply to the whole prompt. The line has 68 characters and
  // `repeat` drops the fraction of the count: 20,588 copies, or 1,399,984 characters.
  await page.evaluate(
    (text) => {
      const clipboardData = new DataTransfer()
      clipboardData.setData('text/plain', text)
      const field = document.querySelector('[role=textbox]')
      getSelection()?.selectAllChildren(field!)
      field?.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    },
    line.repeat(PASTED_LENGTH / line.length),
  )
  report(
    `a key after a paste of ${PASTED_LENGTH} characters, until laid out`,
    16,
    await repeat(60, () => timeKey(page, 'x', 'layout')),
  )

  const mention = async (run: number) => {
    await editor.fill('')
    await page.keyboard.type(`@part${1230 + run}`)
    return timeKey(page, '7', { text: `part${1230 + run}7.ts` })
  }
  report(`mention results among ${FILES} files, from the last key`, 300, await repeat(7, mention))

  const send = (until: 'call' | 'send') => async () => {
    // This wait also succeeds while the button has not appeared yet. The pause after the key gives
    // the turn time to start, so that the next run does not slip past it.
    await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' })
    await editor.fill('Hello')
    const ms = await timeKey(page, 'Enter', until)
    await page.waitForTimeout(1500)
    return ms
  }
  // Pressing Enter first makes the host record the state of all files. The message is sent after that.
  report('Enter until the host is called', 50, (await repeat(6, send('call'))).slice(1))
  // A limit of `Infinity` makes this figure informative only: `report` prints no limit and cannot
  // fail on it.
  report(
    `Enter until the message leaves, after a checkpoint of ${FILES} files`,
    Infinity,
    await repeat(3, send('send')),
  )
})

/** Presses a key, and measures in the page how long it takes from the `keydown` event to the given result. */
async function timeKey(
  page: Page,
  key: string,
  until: 'layout' | 'call' | 'send' | { text: string },
): Promise<number> {
  // The promise is wrapped in an object because `evaluateHandle` would wait for a bare promise,
  // and the key that settles it is pressed only afterwards.
  const watch = await page.evaluateHandle((goal) => {
    const ms = new Promise<number>((resolve) => {
      let start = 0
      addEventListener('keydown', () => (start = performance.now()), { capture: true, once: true })
      if (goal === 'layout') {
        // Post a message to this page during the event. It arrives once React has handled the event, and ends
        // the measurement.
        const channel = new MessageChannel()
        // Reading `offsetHeight` forces the layout, and only then is the clock read, so the layout
        // is part of the time.
        channel.port1.onmessage = () => resolve(document.body.offsetHeight && performance.now() - start)
        addEventListener('input', () => channel.port2.postMessage(0), { once: true })
      } else if (typeof goal === 'string') {
        const awaited = goal === 'call' ? /createFileCheckpoint/ : /userMessageItemId/
        const original = fetch
        // Watches outgoing requests without holding them back. The first match restores the real
        // `fetch`, so the wrappers of later runs do not pile up.
        globalThis.fetch = (address, request) => {
          if (typeof request?.body === 'string' && awaited.test(request.body)) {
            globalThis.fetch = original
            resolve(performance.now() - start)
          }
          return original(address, request)
        }
      } else {
        new MutationObserver((_changes, observer) => {
          if (!document.querySelector('[role="option"]')?.textContent.startsWith(goal.text)) return
          observer.disconnect()
          resolve(performance.now() - start)
        }).observe(document.body, { childList: true, subtree: true })
      }
    })
    return { ms }
  }, until)
  await page.keyboard.press(key)
  return watch.evaluate(({ ms }) => ms)
}

function addManyFiles({ projects }: World): void {
  // Spreads the files over 200 folders of 100 each: index 1234 goes to `parts/34`. A folder comes
  // up many times, which `recursive` allows.
  for (let index = 0; index < FILES; index++) {
    const folder = join(projects.bakery.path, 'parts', String(index % 200))
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, `part${index}.ts`), '')
  }
  projects.bakery.git('add', 'parts')
  projects.bakery.git('commit', '--quiet', '--message', 'Add parts')
}

function report(name: string, limitMs: number, timings: readonly number[]): void {
  const sorted = timings.toSorted((a, b) => a - b)
  // With an even count this takes the upper of the two middle values, such as index 30 of 60.
  const median = sorted[sorted.length >> 1] ?? 0
  console.log(
    `${name}: ${median.toFixed(1)} ms, at worst ${sorted.at(-1)?.toFixed(1)} ms${limitMs < Infinity ? ` (limit ${limitMs} ms)` : ''}`,
  )
  if (median > limitMs) process.exitCode = 1
}
