/*
 * Fills a data directory with threads, then starts the installed program twice on it, so the
 * second start finds what the first one left. Each start is timed until a thread is attached in
 * the sidebar. The second one stays open for the timing of shell calls and of another start beside
 * it.
 */
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { connectToDesktop } from '../desktop/testing/connectToDesktop.ts'
import { installQuorvane } from '../e2e/harness/installQuorvane.ts'
import { emptyPlace } from '../e2e/world/place.ts'
import type { ShellHost } from '../renderer/contracts/shell/shellHost.ts'
import { fillCatalog } from '../host/testing/fillCatalog.ts'

/*
 * Measures a desktop window: a start when everything is built already, and the window's calls to the desktop
 * shell.
 */

declare const quorvaneHost: ShellHost

const THREADS = 2000
const CALLS = 5000

const place = emptyPlace()
mkdirSync(place.dataDir)
fillCatalog(place.dataDir, { projects: 50, threads: THREADS })
const start = await installQuorvane(place)

for (const which of ['first', 'second']) {
  const portFile = join(place.dataDir, 'window', 'DevToolsActivePort')
  // A port file left by the first start would end the wait below at once.
  rmSync(portFile, { force: true })
  const begin = performance.now()
  const program = start()
  // The file can exist before it is fully written. A line break shows that the line with the port
  // is complete.
  while (!existsSync(portFile) || !readFileSync(portFile, 'utf8').includes('\n')) await wait(10)
  const { page } = await connectToDesktop(place.dataDir)
  await page
    .getByText(/^Thread \d+$/)
    .first()
    .waitFor({ state: 'attached' })
  report(`${which} start to the sidebar, ${THREADS} threads`, performance.now() - begin)
  if (which === 'second') {
    await wait(3000)
    const took = await page.evaluate(async (calls) => {
      const first = performance.now()
      // Awaits each call before the next, so the total divided by `CALLS` is one round trip.
      for (let call = 0; call < calls; call += 1) await quorvaneHost.getThreadWindowIds()
      return performance.now() - first
    }, CALLS)
    report('a call over the link', took / CALLS)
    const again = performance.now()
    await start().exited
    report('a start that finds it running', performance.now() - again)
  }
  await program.stop()
}

function report(what: string, ms: number): void {
  console.log(`${what.padEnd(55)} ${ms.toFixed(ms < 100 ? 2 : 0).padStart(8)} ms`)
}
