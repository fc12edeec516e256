import { setTimeout as wait } from 'node:timers/promises'
import type { PageTarget } from './pageBrowser.ts'

const MOST_TRIES = 30
const PAUSE_MS = 100

/** A page on its way to another site has no picture for a moment. */
export async function capturePicture(page: PageTarget, options: object = {}): Promise<Buffer> {
  for (let tries = 1; ; tries += 1) {
    try {
      const { data } = await page.send<{ data: string }>('Page.captureScreenshot', options)
      return Buffer.from(data, 'base64')
    } catch (error) {
      if (tries === MOST_TRIES) throw error
      await wait(PAUSE_MS)
    }
  }
}
