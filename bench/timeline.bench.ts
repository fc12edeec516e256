/*
 * Times how a conversation appears and moves in a browser: the first rows after a click, the delay
 * until a streamed word arrives, long frames during a long answer, and blank areas during a fast
 * scroll. The measurements run one after another in one app, and each creates and opens its own
 * thread. The measuring code runs inside the page, so that it sees the browser's own frames and
 * clock. Results are only printed, so a slow one doesn't make the run fail.
 */
import type { Page } from 'playwright-core'
import { conversationShown, SCROLLER } from '../e2e/harness/conversationView.ts'
import { withApp, type App } from '../e2e/harness/withApp.ts'
import { scripted } from '../e2e/world/world.ts'

/* Measures the conversation in the built client, with a real host. */

await withApp('browser', {}, async (app) => {
  await firstRows(app)
  await wordToFrame(app)
  await longAnswer(app)
  await fastScroll(app)
})

async function firstRows({ page, world, openThread }: App): Promise<void> {
  const thread = await world.addThread({ title: 'History', prompt: 'many 2000', trusted: true })
  // Don't await this yet. The script must be listening before openThread makes the click that it
  // waits for.
  const took = page.evaluate(async (selector) => {
    const pressed = await new Promise<Event>((resolve) =>
      addEventListener('click', resolve, { capture: true }),
    )
    while (!document.querySelector(`[aria-busy=false] ${selector} [data-chat-virtual-row]`)) {
      await new Promise(requestAnimationFrame)
    }
    // An event's timeStamp is on the same clock as performance.now(), so the result includes the
    // time the click waited to be handled.
    return performance.now() - pressed.timeStamp
  }, SCROLLER)
  await openThread(thread)
  report('first rows of 2,000 items (300)', await took, 'ms')
}

async function wordToFrame({ page, world, openThread }: App): Promise<void> {
  const WORDS = 1000
  const thread = await world.addThread({ title: 'Words', prompt: 'files', trusted: true })
  await openThread(thread)
  await conversationShown(page)
  // Starts watching before the prompt is sent, and is awaited after it, so that the first words
  // aren't seen late.
  const delays = page.evaluate(
    async ([selector, words]) => {
      type Fiber = {
        child?: Fiber
        alternate?: Fiber
        memoizedProps?: { item?: { streams: Record<string, string> } }
      }
      // Both maps go from a word to its delay when first seen: `held` for text that React has,
      // `shown` for text that is in the DOM.
      const [held, shown] = [new Map<string, number>(), new Map<string, number>()]
      while (held.size < words || shown.size < words) {
        await new Promise(requestAnimationFrame)
        // Wait until the browser has painted the frame.
        await new Promise((resolve) => setTimeout(resolve))
        // Adding timeOrigin gives wall-clock time, which can be compared with the times written in
        // the words. A word stamped 20 ms ago gives 20.
        const now = performance.timeOrigin + performance.now()
        for (const row of document.querySelectorAll(`${selector} [data-chat-virtual-row]`)) {
          // A row reveals its text gradually. Read the complete text from React's internal tree.
          let fiber = Object.entries(row).find(([key]) => key.startsWith('__reactFiber'))?.[1] as
            | Fiber
            | undefined
          while (fiber && !fiber.memoizedProps?.item) fiber = fiber.child
          // React keeps up to two versions of a node, and the one found through the element may be
          // the older. Reading both finds the newest text.
          const texts = [fiber, fiber?.alternate].map(
            (one) => one?.memoizedProps?.item?.streams.assistant_text,
          )
          for (const [seen, text] of [
            [held, texts.join(' ')],
            [shown, row.textContent],
          ] as const) {
            // A word is `t` and a time with one decimal. Requiring that last digit keeps a
            // half-revealed word from matching with a wrong time.
            for (const [word, time] of text.matchAll(/t(\d{13}\.\d)/g))
              if (!seen.has(word)) seen.set(word, now - Number(time))
          }
        }
      }
      return { held: [...held.values()], shown: [...shown.values()] }
    },
    [SCROLLER, WORDS] as const,
  )
  await world.prompt(thread, scripted('Tell the time', { clock: WORDS, everyMs: 9 }))
  const { held, shown } = await delays
  report('word to the frame whose row has it, p50 (20)', percentile(held, 0.5), 'ms')
  report('word to the frame whose row has it, p95 (33)', percentile(held, 0.95), 'ms')
  report('word to the frame that reveals it, p50', percentile(shown, 0.5), 'ms')
  report('word to the frame that reveals it, p95', percentile(shown, 0.95), 'ms')
}

async function longAnswer({ page, world, openThread }: App): Promise<void> {
  const thread = await world.addThread({ title: 'Long answer', prompt: 'files', trusted: true })
  await openThread(thread)
  await conversationShown(page)
  const prose =
    'A paragraph with **strong words**, some `code` and a good deal of ordinary text to fill its lines.\n\n'.repeat(
      100,
    )
  const code = Array.from(
    { length: 500 },
    (_, line) => `export const value${line} = compute(${line}, 'x')\n`,
  ).join('')
  // `[^]` also matches line breaks, so the pieces add up to the whole text with its paragraphs and
  // code lines. About 40,800 characters make 510 pieces, and with 15 ms after each, the answer
  // takes at least 7.6 seconds.
  const pieces = `${prose}\`\`\`ts\n${code}\`\`\`\n\n${prose}`.match(/[^]{1,80}/g)!
  const stop = await watchLongFrames(page)
  await world.prompt(thread, scripted('Go on', ...pieces.flatMap((say) => [{ say }, { wait: 15 }])))
  const frames = await stop()
  report('40,000 characters with 500 lines of code, frames over 50 ms (0)', frames.length, '')
  // The 0 is for a run without long frames, where Math.max would otherwise return -Infinity.
  report('the longest of them', Math.max(0, ...frames), 'ms')
}

async function watchLongFrames(page: Page): Promise<() => Promise<number[]>> {
  // The handle refers to the array inside the page, which keeps growing. Its content is only
  // copied when the returned function is called, whereas a plain evaluate would return the array
  // while it is still empty.
  const watch = await page.evaluateHandle(() => {
    const durations: number[] = []
    new PerformanceObserver((list) =>
      durations.push(...list.getEntries().map(({ duration }) => duration)),
    ).observe({
      type: 'long-animation-frame',
    })
    return durations
  })
  return () => watch.jsonValue()
}

async function fastScroll({ page, world, openThread }: App): Promise<void> {
  await openThread(await world.addThread({ title: 'Ten thousand', prompt: 'many 10000', trusted: true }))
  await conversationShown(page)
  const { frames, blank, blankAhead, isAtStart } = await page.locator(SCROLLER).evaluate(async (view) => {
    const PIXELS_A_FRAME = 400
    const result = { frames: 0, blank: 0, blankAhead: 0, isAtStart: false }
    for (
      const deadline = performance.now() + 180_000;
      !result.isAtStart && performance.now() < deadline;
      result.frames++
    ) {
      // Count blank areas twice: right after scrolling, which the compositor may show before the page has
      // rendered the new rows, and after the page's next frame.
      for (const count of ['blankAhead', 'blank'] as const) {
        if (count === 'blankAhead') {
          // A wheel event made by a script doesn't scroll anything. It only tells the page's
          // listeners that the user scrolls up, and the next line does the moving.
          view.dispatchEvent(new WheelEvent('wheel', { deltaY: -PIXELS_A_FRAME, bubbles: true }))
          view.scrollTop -= PIXELS_A_FRAME
        } else {
          await new Promise(requestAnimationFrame)
          await new Promise((resolve) => setTimeout(resolve))
        }
        const { top, bottom } = view.getBoundingClientRect()
        const rows = Array.from(view.querySelectorAll('[data-chat-virtual-row]'), (row) =>
          row.getBoundingClientRect(),
        )
        // Adds up the visible height of the rows. In a view from 100 to 700, a row from 50 to 250
        // counts 150, and one from 800 to 900 counts 0 instead of -100.
        const covered = rows.reduce(
          (sum, row) => sum + Math.max(0, Math.min(bottom, row.bottom) - Math.max(top, row.top)),
          0,
        )
        // Up to 8 uncovered pixels don't count as blank.
        if (covered < bottom - top - 8) result[count]++
      }
      // The thread's prompt is its first item, so its text is in the view once the top rows are
      // rendered.
      result.isAtStart = view.textContent.includes('many 10000')
    }
    return result
  })
  if (!isAtStart) console.log('The scroll did not get to the first item.')
  report(`fast scroll through 10,000 items, blank of ${frames} frames (0)`, blank, '')
  report('the same, a frame ahead of the page', blankAhead, '')
}

/**
 * Sorts a copy and picks one value without interpolating: of 1,000 values, a share of 0.95 picks
 * index 950. The list must not be empty, and the share must be below 1.
 */
function percentile(values: number[], share: number): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length * share)]!
}

function report(what: string, value: number, unit: string): void {
  console.log(`${what.padEnd(68)} ${value.toFixed(0).padStart(6)} ${unit}`)
}
