import type { Page } from 'playwright-core'

/**
 * Waits until the page has painted its current state. Code that follows the
 * pointer or keys runs once per frame.
 */
export const nextFrames = (page: Page) =>
  page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))))
