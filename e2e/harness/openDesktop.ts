import type { BrowserContext, Page } from 'playwright-core'
import { connectToDesktop, nextWindow } from '../../desktop/testing/connectToDesktop.ts'
import { type Host, type HostSetup, runHost } from './runHost.ts'

/** The shell with its own host. `page` is the main window; further windows appear in `context`. */
export type Desktop = Host & {
  page: Page
  context: BrowserContext
  nextWindow(open: () => Promise<unknown>): Promise<Page>
}

/** Starts the desktop on a filled data folder. The harness reloads the window before it is used. */
export async function openDesktop(setup: HostSetup & { chromiumPath: string }): Promise<Desktop> {
  const host = await runHost(setup)
  try {
    const { page, context } = await connectToDesktop(setup.dataDir)
    // The same size as the browser's page, regardless of the window's frame.
    await page.setViewportSize({ width: 1280, height: 800 })
    return { ...host, page, context, nextWindow: (open) => nextWindow(context, open) }
  } catch (error) {
    await host.close()
    throw error
  }
}
