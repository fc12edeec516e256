/*
 * Times how long the client takes to show its first thread rows, and counts the rows that React
 * renders again after a small change. Each timed start gets a browser context of its own. The
 * counts then use the app's own page, where watchRedraws collects elements in a global set, and
 * countRedrawn empties that set, runs an action and counts the affected rows.
 */
import type { Page } from 'playwright-core'
import { withApp } from '../e2e/harness/withApp.ts'
import { fillCatalog } from '../host/testing/fillCatalog.ts'

/* Measures the main window with 2,000 threads, in the real product: its start, and needless renders. */

const THREADS = 2000
const RUNS = 5
const SIDEBAR = '.quorvane-shell-sidebar'
const ROW = `${SIDEBAR} [data-sidebar-thread]`
const PANE = '[data-quorvane-thread-pane]'

/** A node of React's internal tree, with only the fields that are needed to count renders. */
type Fiber = {
  child?: Fiber
  sibling?: Fiber
  alternate?: Fiber
  memoizedProps?: object
  stateNode?: unknown
}
/**
 * These two exist only in the page, where watchRedraws and watchFirstRow set them. Functions sent
 * to the page can't reach this module's variables, so they share values through such globals.
 */
declare const redrawn: Set<Element>
declare const firstRowAt: Promise<number>

await withApp(
  'browser',
  { prepare: ({ dataDir }) => fillCatalog(dataDir, { projects: 30, threads: THREADS }) },
  async (app) => {
    const { page, world } = app
    const starts = []
    for (let run = 0; run < RUNS; run += 1) {
      // A new context has an empty cache and no cookies, so no run profits from the one before.
      const context = await page.context().browser()!.newContext()
      // Functions sent to the page may call a `__name` helper that the page doesn't have. This one
      // returns its value unchanged.
      await context.addInitScript('globalThis.__name = (value) => value')
      await context.addInitScript(watchFirstRow, ROW)
      const visitor = await context.newPage()
      await visitor.goto(await app.pairingLink())
      starts.push(await visitor.evaluate(measureStart))
      await context.close()
    }
    // Sorts whole runs and takes the third of five, so the script sizes printed below belong to
    // the same run as the time.
    const start = starts.toSorted((a, b) => a.ms - b.ms)[Math.floor(RUNS / 2)]!
    console.log(`link to first rows, nothing cached: median ${start.ms.toFixed(0)} ms (target 1000 ms)`)
    const megabytes = (bytes: number) => `${(bytes / 1e6).toFixed(2)} MB`
    console.log(
      `script loaded before the first paint: ${megabytes(start.beforePaint)} (target 2 MB); before the first rows: ${megabytes(start.beforeRows)}`,
    )

    // Init scripts only run when a page loads, hence the reload. React looks for the hook while it
    // starts, so it can't be added later.
    await page.addInitScript(watchRedraws)
    await app.reload()
    const { starred, finished } = world.threads
    await page.keyboard.press('Control+K')
    await page.getByRole('combobox', { name: 'Search' }).fill(finished.title)
    await page.keyboard.press('Enter')
    await page.locator(`${PANE} [data-chat-virtual-row]`).first().waitFor()

    const rows = await countRedrawn(page, ROW, async () => {
      await world.command(starred, { kind: 'rename', title: 'Renamed' })
      await page.locator(ROW).getByText('Renamed').waitFor()
    })
    console.log(`rows redrawn by one thread's event: ${rows} (target 1)`)
    const panes = await countRedrawn(page, `${PANE} [data-chat-virtual-row]`, async () => {
      const edge = (await page.locator(SIDEBAR).boundingBox())!
      await page.mouse.move(edge.x + edge.width, 400)
      await page.mouse.down()
      // Drags the sidebar's edge 60 pixels in 30 steps, so the page handles many small changes of
      // width.
      await page.mouse.move(edge.x + edge.width + 60, 400, { steps: 30 })
      await page.mouse.up()
      // If the drag missed the edge, the count would be 0 and look like a perfect result.
      if ((await page.locator(SIDEBAR).boundingBox())!.width === edge.width)
        throw new Error('Nothing was resized.')
    })
    console.log(`conversation rows redrawn by resizing: ${panes} (target 0)`)
  },
)

async function countRedrawn(page: Page, selector: string, during: () => Promise<void>): Promise<number> {
  // Lets earlier rendering settle before the set is emptied. The shorter wait after the action
  // includes renders that come late.
  await page.waitForTimeout(2000)
  await page.evaluate(() => redrawn.clear())
  await during()
  await page.waitForTimeout(500)
  // Maps each element to the row around it and drops those outside any row. Three redrawn elements
  // in one row count as 1.
  return page.evaluate(
    (wanted) => new Set([...redrawn].flatMap((element) => element.closest(wanted) ?? [])).size,
    selector,
  )
}

function watchFirstRow(selector: string): void {
  const firstRowAt = new Promise<number>((resolve) => {
    new MutationObserver((_changes, observer) => {
      if (!document.querySelector(selector)) return
      observer.disconnect()
      // Resolves in the next frame's callback, after the change that added the row.
      requestAnimationFrame(() => resolve(performance.now()))
    }).observe(document, { childList: true, subtree: true })
  })
  Object.assign(window, { firstRowAt })
}

async function measureStart() {
  const ms = await firstRowAt
  // Adds up the unpacked size of the scripts that had finished loading by then. One that ends at
  // 300 ms counts for rows at 800 ms, but not for a paint at 200 ms.
  const scriptBefore = (time: number) =>
    (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
      .filter(({ name, responseEnd }) => name.endsWith('.js') && responseEnd <= time)
      .reduce((sum, { decodedBodySize }) => sum + decodedBodySize, 0)
  const paintAt = performance.getEntriesByName('first-contentful-paint')[0]?.startTime ?? ms
  return { ms, beforePaint: scriptBefore(paintAt), beforeRows: scriptBefore(ms) }
}

/**
 * Collects the elements that were rendered again with new props, by taking the place of React's developer
 * tools.
 */
function watchRedraws(): void {
  const redrawn = new Set<Element>()
  function visit(first: Fiber | undefined): void {
    for (let fiber = first; fiber; fiber = fiber.sibling) {
      const { stateNode, memoizedProps, alternate, child } = fiber
      // Only DOM nodes have an Element here, not components. A new element has no alternate, so it
      // counts as redrawn, too.
      if (stateNode instanceof Element && memoizedProps !== alternate?.memoizedProps) redrawn.add(stateNode)
      // If both versions share the same child, React skipped this subtree. Visiting it would count
      // differences left from an earlier commit again.
      if (child !== alternate?.child) visit(child)
    }
  }
  const onCommitFiberRoot = (_renderer: number, root: { current: Fiber }) => visit(root.current)
  // React ignores a hook without supportsFiber. It calls inject for an id, and onCommitFiberRoot
  // after each commit.
  Object.assign(window, {
    redrawn,
    __REACT_DEVTOOLS_GLOBAL_HOOK__: { supportsFiber: true, inject: () => 1, onCommitFiberRoot },
  })
}
