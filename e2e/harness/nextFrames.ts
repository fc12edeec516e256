import type { Page } from 'playwright-core'

/** Once the page has drawn what it knows now. What follows the pointer or a key looks at it once for each frame. */
export const nextFrames = (page: Page) =>
  page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))))
