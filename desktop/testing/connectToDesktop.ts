import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { chromium, type BrowserContext, type Page } from 'playwright-core'

/** Lets a test into the desktop that runs headless on this data folder, while the shell holds the pipe. */
export async function connectToDesktop(dataDir: string): Promise<{ page: Page; context: BrowserContext }> {
  const [port] = (await readFile(join(dataDir, 'window', 'DevToolsActivePort'), 'utf8')).split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const context = browser.contexts()[0]!
  // Playwright would let a page go that objects to closing; that answer is the shell's.
  context.on('dialog', (dialog) => {
    if (dialog.type() !== 'beforeunload') dialog.dismiss().catch(() => undefined)
  })
  return { context, page: await clientLoaded(context.pages()[0] ?? (await context.waitForEvent('page'))) }
}

/** The window that `open` brings up, once it has left the blank page. */
export async function nextWindow(context: BrowserContext, open: () => Promise<unknown>): Promise<Page> {
  const [page] = await Promise.all([context.waitForEvent('page'), open()])
  return clientLoaded(page)
}

async function clientLoaded(page: Page): Promise<Page> {
  await page.waitForFunction(() => 'quorvaneHost' in window && document.readyState === 'complete', null, {
    polling: 50,
  })
  return page
}
