import type { BrowserPickerOutcome } from '../../renderer/contracts/records/hosts/browser.ts'
import type { LivePage } from './livePage.ts'
import { type Picking, pickElement } from './pickElement.ts'
import type { createSharedTabs } from './sharedTabs.ts'

type Host = {
  tabs: Pick<ReturnType<typeof createSharedTabs>, 'find'>
  page: (tabId: string) => Promise<LivePage>
  keep: (picture: Uint8Array) => Promise<string>
  onCancelled: () => void
}

/** Lets the user pick an element of a page. There is only one pick at a time, across all tabs. */
export function createPagePicker({ tabs, page, keep, onCancelled }: Host) {
  let picking: (Picking & { tabId: string }) | undefined

  return {
    async pick(tabId: string): Promise<BrowserPickerOutcome> {
      picking?.cancel()
      const url = () => tabs.find(tabId)?.url ?? ''
      const own = { tabId, ...pickElement(await page(tabId), url, keep) }
      picking = own
      const outcome = await own.outcome
      if (picking === own) {
        picking = undefined
        if (outcome.cancelled) onCancelled()
      }
      const { rect } = outcome
      if (!rect) return outcome
      // The window opens a menu at the picked element. It may show the page scaled, so convert the element's
      // position.
      const tab = tabs.find(tabId)
      const scale = tab?.deviceEmulation?.scale ?? tab?.zoomFactor ?? 1
      const { x, y, width, height } = rect
      return {
        ...outcome,
        rect: { x: x * scale, y: y * scale, width: width * scale, height: height * scale },
      }
    },
    /** Stops the user's picking of an element in this tab, or in any tab if none is given. */
    cancel(tabId = picking?.tabId): void {
      if (picking?.tabId === tabId) picking?.cancel()
    },
  }
}
