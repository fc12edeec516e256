import type { BrowserContext, Page } from 'playwright-core'
import { connectToDesktop, nextWindow } from '../../desktop/testing/connectToDesktop.ts'
import { type Host, type HostSetup, runHost } from './runHost.ts'

/** The desktop app with its own host. `page` is the main window; further windows appear in `context`. */
export type Desktop = Host & {
  page: Page
  context: BrowserContext
  nextWindow(open: () => Promise<unknown>): Promise<Page>
}

/**
 * Starts the desktop app on a data folder that already has its test data. The window opens before a test can
 * add its scripts to the context, so reload it before use.
 */
export async function openDesktop(setup: HostSetup & { chromiumPath: string }): Promise<Desktop> {
  const host = await runHost(setup)
  try {
    const { page, context } = await connectToDesktop(setup.dataDir)
    // Give the page the same size as in browser tests, regardless of the window's frame.
    await page.setViewportSize({ width: 1280, height: 800 })
    return { ...host, page, context, nextWindow: (open) => nextWindow(context, open) }
  } catch (error) {
    await host.close()
    throw error
  }
}
