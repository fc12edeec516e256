/*
 * Measures the time from opening a pairing link to the first visible thread: a new page loads, pairs, reads
 * the host's lists and renders them. Uses a real browser and a real host.
 */
import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Browser } from 'playwright-core'
import { build } from 'vite'
import { ensureBrowser } from '../bin/browser.mjs'
import { startHost } from '../host/startHost.ts'
import { fillCatalog } from '../host/testing/fillCatalog.ts'

const ROUNDS = 5

const folder = await mkdtemp(join(tmpdir(), 'quorvane-bench-'))
const clientDir = join(folder, 'client')
await build({ logLevel: 'error', build: { outDir: clientDir } })
const browser = await chromium.launch({ executablePath: await ensureBrowser() })
try {
  for (const threads of [10, 2000]) {
    const times = await measure(browser, threads)
    const [shortest = 0, longest = 0] = [times[0], times.at(-1)]
    const median = times[Math.floor(ROUNDS / 2)] ?? 0
    console.log(
      `pairing link to the first of ${threads} threads: ${median.toFixed(0)} ms (${shortest.toFixed(0)} to ${longest.toFixed(0)})`,
    )
  }
} finally {
  await browser.close()
  await rm(folder, { recursive: true })
}

/**
 * Returns the times, shortest first. Each round has a new host and browser profile, so that earlier rounds
 * don't affect it.
 */
async function measure(browser: Browser, threads: number): Promise<number[]> {
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    const dataDir = join(folder, `data-${threads}-${round}`)
    await mkdir(dataDir)
    fillCatalog(dataDir, { projects: 1, threads })
    const host = await startHost({
      dataDir,
      port: 0,
      clientDir,
      appVersion: '',
      agentPath: '',
      log: () => {},
    })
    const context = await browser.newContext()
    const page = await context.newPage()
    const start = performance.now()
    await page.goto(host.pairingLink(), { waitUntil: 'commit' })
    await page.locator('[data-sidebar-thread]').first().waitFor()
    times.push(performance.now() - start)
    await context.close()
    await host.close()
  }
  return times.sort((a, b) => a - b)
}
