/*
 * Starts several hosts with filled catalogs, opens the app with an equally filled one, and pairs
 * its window with the others through the settings page. The same page then gives both results: the
 * time to the first thread row over five reloads, and the processor time used while nothing
 * happens. Pairing must come first, since the reloads are meant to show the rows of paired hosts.
 * A result over its limit sets the exit code to 1.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { withApp } from '../e2e/harness/withApp.ts'
import { openSettingsPage } from '../e2e/steps/remoteAccess.ts'
import { startTestHost, type TestHost } from '../host/testing/startTestHost.ts'
import { fillCatalog } from '../host/testing/fillCatalog.ts'

/* Measures a window that is paired with ten hosts, in the real product: its start, and its idle load. */

const HOSTS = 10
const CATALOG = { projects: 20, threads: 1000 }
const START_LIMIT_MS = 2000
const IDLE_LIMIT_PERCENT = 2
const IDLE_MS = 20_000

/**
 * Exists only in the page, where `watchFirstRow` sets it. The declaration is for the callback of
 * `page.evaluate`, which runs there.
 */
declare const firstRowAt: Promise<number>

const folders: string[] = []
const others: TestHost[] = []
// Counts from 1 because the app's own host is the tenth.
for (let index = 1; index < HOSTS; index += 1) {
  const dataDir = await mkdtemp(join(tmpdir(), 'quorvane-bench-'))
  folders.push(dataDir)
  fillCatalog(dataDir, CATALOG)
  others.push(await startTestHost({ dataDir }))
}

await withApp('browser', { prepare: ({ dataDir }) => fillCatalog(dataDir, CATALOG) }, async (app) => {
  const { page, press, reload } = app
  await openSettingsPage(app, 'Hosts')
  for (const { pairingLink } of others) {
    await press(page.getByRole('button', { name: 'Pair with link' }))
    await page.getByRole('textbox', { name: 'Pairing link' }).fill(pairingLink())
    await page.keyboard.press('Enter')
    await page.getByRole('button', { name: 'Pair with link' }).waitFor()
  }
  await press(page.getByRole('button', { name: 'Back to app' }))
  await page.waitForTimeout(10_000)

  // An init script runs at each later navigation, before the page's own scripts. It must therefore
  // be added before the first reload.
  await page.addInitScript(watchFirstRow)
  const starts: number[] = []
  for (let run = 0; run < 5; run += 1) {
    await reload()
    starts.push(await page.evaluate(() => firstRowAt))
  }
  // The third of five sorted times is the median, so a single slow reload doesn't decide the
  // result.
  const start = starts.toSorted((a, b) => a - b)[2]!
  report(`first rows of ${HOSTS} hosts with ${CATALOG.threads} threads each`, start, START_LIMIT_MS, 'ms')

  await page.waitForTimeout(15_000)
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable')
  // Returns the processor time that this page has used. Other programs don't affect it.
  const busySeconds = async () =>
    (await session.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'ThreadTime')!.value
  const before = await busySeconds()
  await page.waitForTimeout(IDLE_MS)
  // `ThreadTime` is in seconds. If it grows by 0.3 during the 20,000 ms, the result is 0.3 * 1000
  // * 100 / 20,000 = 1.5 percent.
  const idle = (((await busySeconds()) - before) * 1000 * 100) / IDLE_MS
  report('an idle window, of one core', idle, IDLE_LIMIT_PERCENT, '%')
})

// The hosts stop before their data folders are removed.
await Promise.all(others.map((host) => host.stop()))
await Promise.all(folders.map((folder) => rm(folder, { recursive: true, force: true })))

/** Runs in the page. Measures when the first thread is shown. */
function watchFirstRow() {
  const shown = new Promise<number>((resolve) => {
    new MutationObserver((_changes, observer) => {
      if (!document.querySelector('[data-sidebar-thread]')) return
      observer.disconnect()
      // In the page, `performance.now()` counts from the start of the navigation, so the value is
      // the time since the reload began.
      requestAnimationFrame(() => resolve(performance.now()))
    }).observe(document, { childList: true, subtree: true })
  })
  // Stores the promise itself, so `page.evaluate` waits for the first row if it isn't there yet.
  Object.assign(window, { firstRowAt: shown })
}

function report(what: string, value: number, limit: number, unit: string) {
  console.log(`${what}: ${value.toFixed(1)} ${unit} (target ${limit} ${unit})`)
  if (value > limit) process.exitCode = 1
}
