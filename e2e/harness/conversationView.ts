import type { Page } from 'playwright-core'

/**
 * Matches the visible conversation. Conversations that were open before stay in the page, inside
 * `[data-resting]`.
 */
export const SCROLLER = '[data-quorvane-chat-scroller]:not([data-resting] *)'

/**
 * What one painted frame showed of a conversation. `top` is the distance of the watched row from the top of
 * the view.
 */
export type Frame = { fromEnd: number; height: number; top: number | null }

declare const window: Window & { conversationFrames: Frame[]; stopWatching?: () => void }

export function conversationShown(page: Page): Promise<void> {
  return page
    .locator(`[aria-busy=false] ${SCROLLER} [data-chat-virtual-row]`)
    .first()
    .waitFor({ state: 'attached' })
}

/**
 * Records each painted frame until the returned function is called. `row` selects the row to watch, by its
 * item's id or a part of its text.
 */
export async function watchFrames(page: Page, row = ''): Promise<() => Promise<Frame[]>> {
  await page.evaluate(
    ([selector, wanted]) => {
      const scroller = document.querySelector(selector!)!
      const frames: Frame[] = (window.conversationFrames = [])
      // Measure in the newest resize observer, which runs after all others, right before the paint.
      const marker = document.body.appendChild(document.createElement('div'))
      const observer = new ResizeObserver(() => {
        const rows = [...scroller.querySelectorAll<HTMLElement>('[data-chat-virtual-row]')]
        const found = rows.find(
          ({ dataset, textContent }) => dataset.itemId === wanted || (wanted && textContent.includes(wanted)),
        )
        frames.push({
          fromEnd: scroller.scrollHeight - scroller.clientHeight - scroller.scrollTop,
          height: scroller.scrollHeight,
          top: found ? found.getBoundingClientRect().top - scroller.getBoundingClientRect().top : null,
        })
        requestAnimationFrame(() => (marker.style.width = `${1 + (frames.length % 2)}px`))
      })
      marker.style.position = 'fixed'
      marker.style.width = '3px'
      observer.observe(marker)
      window.stopWatching = observer.disconnect.bind(observer)
    },
    [SCROLLER, row],
  )
  return () =>
    page.evaluate(() => {
      window.stopWatching?.()
      return window.conversationFrames
    })
}

export function distanceFromEnd(page: Page): Promise<number> {
  return page
    .locator(SCROLLER)
    .evaluate((view) => Math.round(view.scrollHeight - view.clientHeight - view.scrollTop))
}

/** Returns the id of the row in the middle of the view, once scrolling has stopped. */
export function rowAtRest(page: Page): Promise<string> {
  return page.locator(SCROLLER).evaluate(async (view) => {
    for (let still = 0; still < 15;) {
      const last = view.scrollTop
      await new Promise(requestAnimationFrame)
      still = view.scrollTop === last ? still + 1 : 0
    }
    const { left, top, width, height } = view.getBoundingClientRect()
    return document
      .elementFromPoint(left + width / 2, top + height / 2)!
      .closest<HTMLElement>('[data-chat-virtual-row]')!.dataset.itemId!
  })
}
