import { type Browser, chromium } from 'playwright-core'
import { ensureBrowser } from '../../bin/browser.mjs'

let launched: Promise<Browser> | undefined
let users = 0

/** One browser for all windows of this process. It ends when the last user lets go. */
export async function holdBrowser(): Promise<{ browser: Browser; release(): Promise<void> }> {
  users += 1
  launched ??= ensureBrowser().then((executablePath) => chromium.launch({ executablePath }))
  const browser = await launched
  return {
    browser,
    async release() {
      users -= 1
      if (users > 0) return
      launched = undefined
      await browser.close()
    },
  }
}
