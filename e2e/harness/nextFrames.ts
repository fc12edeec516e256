import type { Page } from 'playwright-core'

/**
 * Waits until the page has handled the last input and painted the result. Much of the client handles pointer
 * and key events only once per frame.
 */
export const nextFrames = (page: Page) =>
  page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))))
