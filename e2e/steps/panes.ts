import type { Locator, Page } from 'playwright-core'
import { nextFrames } from '../harness/nextFrames.ts'

/** A position within a target, from 0 at its left or top edge to 1 at its right or bottom edge. */
type Spot = { x: number; y: number }

/** Matches the indicators that are visible while a drop would have an effect. */
const PANE_SIGN = '[data-drop-indicator], [role=separator][data-active]'

export const paneOf = (page: Page, { id }: { id: string }) => page.locator(`[data-pane-id$="${id}"]`)

export const sidebarRow = (page: Page, { title }: { title: string }) =>
  page.locator('.quorvane-shell-sidebar').getByText(title, { exact: true })

/**
 * Starts to drag an element with its keyboard shortcut. Waits until that shortcut exists: the drag-and-drop
 * library only loads shortly after the window has opened.
 */
export async function pickUpByKeys(page: Page, source: Locator) {
  // Press another key first, as keyboard users do to reach the element. Otherwise, the page may still treat
  // the user as a mouse user.
  await page.keyboard.press('Tab')
  const grip = source.and(page.locator('[aria-keyshortcuts]'))
  await grip.press((await grip.getAttribute('aria-keyshortcuts'))!)
  await page.locator('html[data-quorvane-drag-active]').waitFor({ state: 'attached' })
}

/** Drags something with the pointer and holds it over a target. `page.mouse.up()` drops it. */
export async function holdOver(page: Page, source: Locator, target: Locator, spot: Spot, sign = PANE_SIGN) {
  await source.hover()
  const from = (await source.boundingBox())!
  const to = (await target.boundingBox())!
  await page.mouse.down()
  await page.mouse.move(from.x + from.width / 2 + 12, from.y + from.height / 2, { steps: 3 })
  await page.locator('html[data-quorvane-drag-active]').waitFor({ state: 'attached' })
  await page.mouse.move(to.x + to.width * spot.x, to.y + to.height * spot.y, { steps: 8 })
  await nextFrames(page)
  await page.locator(sign).first().waitFor()
}

export async function dropOn(page: Page, source: Locator, target: Locator, spot: Spot, sign?: string) {
  await holdOver(page, source, target, spot, sign)
  await page.mouse.up()
}
