/*
 * Requests a screenshot with the caller's options and decodes the base64 reply into bytes.
 */
import type { PageTarget } from './pageBrowser.ts'

export async function capturePicture(page: PageTarget, options: object = {}): Promise<Buffer> {
  const { data } = await page.send<{ data: string }>('Page.captureScreenshot', options)
  return Buffer.from(data, 'base64')
}
