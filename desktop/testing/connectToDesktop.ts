import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { chromium, type BrowserContext, type Page } from 'playwright-core'

/**
 * Connects a test to the windows of the headless desktop that uses this data folder. The connection uses the
 * browser's debugging port, because the desktop shell occupies the browser's pipe.
 */
export async function connectToDesktop(dataDir: string): Promise<{ page: Page; context: BrowserContext }> {
  const [port] = (await readFile(join(dataDir, 'window', 'DevToolsActivePort'), 'utf8')).split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const context = browser.contexts()[0]!
  // When a page with unsaved changes asks whether to close, leave the dialog open, because the desktop shell
  // must answer it. Without this listener, Playwright would let the page close.
  context.on('dialog', (dialog) => {
    if (dialog.type() !== 'beforeunload') dialog.dismiss().catch(() => undefined)
  })
  return { context, page: await clientLoaded(context.pages()[0] ?? (await context.waitForEvent('page'))) }
}

/** Returns the window that `open` opens, once it has loaded the client. */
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
