import type { Page } from 'playwright-core'
import { withApp } from '../e2e/harness/withApp.ts'
import type { World } from '../e2e/world/world.ts'

/*
 * Measures how long users wait for a thread's pane, in the real product: when they type while an answer
 * streams, and when they switch threads.
 */

const ITEMS = 10_000
const KEYS = 200
const SWITCHES = 20
const LONG = { id: crypto.randomUUID(), title: 'Long' }

/** A node of React's internal tree, with only the fields that are needed to count renders. */
type Fiber = {
  flags: number
  tag: number
  child?: Fiber
  sibling?: Fiber
  alternate?: Fiber
  memoizedProps?: object
}
declare const redraws: Record<string, number>

const seed = (world: World) =>
  world.addThread({ threadId: LONG.id, title: LONG.title, prompt: 'Hello', trusted: true })

await withApp('browser', { seed }, async ({ page, world, openThread, enterComposer, reload }) => {
  await page.addInitScript(`var __name = (value) => value; (${countRedraws.toString()})()`)
  await reload()
  await openThread(LONG)
  // Create the items while the thread is open, so that the window has to process them, too.
  await world.prompt(LONG, `many ${ITEMS}`)
  // Use the `steady` model, because the quick one would finish its answer before all keys are typed.
  const config = { ...(await world.readThread(LONG)).config, model: 'steady' }
  await world.client.post(`/api/threads/${LONG.id}/send`, { prompt: 'long 2000', config })
  // Wait until the answer has begun. Match any of its sections, because a busy window may show the answer
  // only after the first ones have scrolled away.
  await page
    .getByText(/Section \d+/)
    .first()
    .waitFor({ timeout: 120_000 })

  const count = async (during: () => Promise<unknown>) => {
    await page.evaluate(() => void Object.assign(redraws, { commits: 0, pane: 0, editor: 0 }))
    await during()
    return page.evaluate(() => redraws)
  }
  console.log(
    'redraws in 5 s of streaming (none for pane and editor):',
    await count(() => page.waitForTimeout(5000)),
  )

  const editor = await enterComposer()
  report(`key to paint while an answer streams into ${ITEMS} items`, 16, await timeKeys(page))
  console.log(
    'redraws when the composer is emptied (some for the editor):',
    await count(() => editor.fill('')),
  )

  // Check that the answer is still streaming, because only then is there a "Stop" button.
  await page.getByRole('button', { name: 'Stop', exact: true }).click()
  const timings = []
  for (let run = 0; run < SWITCHES + 2; run += 1) {
    const thread = run % 2 === 0 ? world.threads.finished : LONG
    const watch = await watchSwitch(page, thread.title)
    await openThread(thread)
    timings.push(await watch.evaluate(({ ms }) => ms))
    await page.waitForTimeout(400)
  }
  report('switch between two open threads, press to the frame with its rows', 50, timings.slice(2))
})

/**
 * Measures from each key press to the end of the next frame. This includes the time for which the key waits
 * while the page handles the streamed answer.
 */
async function timeKeys(page: Page): Promise<number[]> {
  const timings = await page.evaluateHandle(() => {
    const all: number[] = []
    addEventListener(
      'keydown',
      ({ timeStamp }) =>
        requestAnimationFrame(() => setTimeout(() => all.push(performance.now() - timeStamp))),
      true,
    )
    return all
  })
  await page.keyboard.type('Say it again, and shorter this time. '.repeat(9).slice(0, KEYS), { delay: 60 })
  return timings.jsonValue()
}

function watchSwitch(page: Page, title: string) {
  return page.evaluateHandle((wanted) => {
    const ms = new Promise<number>((resolve) => {
      let start = 0
      addEventListener('pointerup', ({ timeStamp }) => (start = timeStamp), { capture: true, once: true })
      new MutationObserver((_changes, observer) => {
        // Panes of earlier threads stay in the page, but hidden, so look for the visible one.
        const panes = [...document.querySelectorAll('[data-quorvane-thread-pane]')]
        const pane = panes.find((one) => !one.closest('[inert], [data-resting]'))
        if (
          pane?.querySelector('h2')?.textContent !== wanted ||
          !pane.querySelector('[data-chat-virtual-row]')
        )
          return
        observer.disconnect()
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - start)))
      }).observe(document.body, { childList: true, subtree: true, attributeFilter: ['inert'] })
    })
    return { ms }
  }, title)
}

/**
 * Counts renders, by taking the place of React's developer tools. A build has no component names, so this
 * recognizes the pane and the editor by their props.
 */
function countRedraws(): void {
  const counts = { commits: 0, pane: 0, editor: 0 }
  function visit(first: Fiber | undefined): void {
    for (let fiber = first; fiber; fiber = fiber.sibling) {
      const hasRendered = (fiber.flags & 1) === 1
      const props = Object(fiber.memoizedProps) as object
      if (hasRendered && 'pendingLaunch' in props) counts.pane += 1
      if (hasRendered && 'onInterceptKey' in props) counts.editor += 1
      if (fiber.child !== fiber.alternate?.child) visit(fiber.child)
    }
  }
  function onCommitFiberRoot(_renderer: number, root: { current: Fiber }): void {
    counts.commits += 1
    visit(root.current)
  }
  Object.assign(window, {
    redraws: counts,
    __REACT_DEVTOOLS_GLOBAL_HOOK__: { supportsFiber: true, inject: () => 1, onCommitFiberRoot },
  })
}

function report(what: string, targetMs: number, timings: number[]): void {
  const sorted = timings.toSorted((a, b) => a - b)
  const at = (share: number) => sorted[Math.floor((sorted.length - 1) * share)]?.toFixed(1)
  console.log(`${what}: median ${at(0.5)} ms, p95 ${at(0.95)} ms (target ${targetMs} ms)`)
}
