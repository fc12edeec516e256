import { basename } from 'node:path'
import type { BrowserPickerOutcome } from '../../renderer/contracts/records/hosts/browser.ts'
import { captureElement, measureElement } from './captureElement.ts'
import type { LivePage } from './livePage.ts'

/**
 * Returns a selector as a person would write it: the element's id, or else the path from the nearest ancestor
 * that has one. Inside a web component or a frame, the path starts anew after ">>>".
 */
export const SELECTOR = `function () {
  const wayIn = (root, from) => {
    const steps = []
    for (let element = from; element?.nodeType === 1 && steps.length < 6; element = element.parentElement) {
      const name = element.localName
      if (element.id && root.querySelectorAll('#' + CSS.escape(element.id)).length === 1) {
        steps.unshift('#' + CSS.escape(element.id))
        break
      }
      const alike = [...(element.parentNode?.children ?? [])].filter((other) => other.localName === name)
      steps.unshift(alike.length > 1 ? name + ':nth-of-type(' + (alike.indexOf(element) + 1) + ')' : name)
      if (name === 'body') break
    }
    return steps.join(' > ')
  }
  const ways = []
  for (let element = this; element;) {
    const root = element.getRootNode()
    ways.unshift(wayIn(root, element))
    const page = root.defaultView
    let frame
    try { frame = page?.frameElement } catch {}
    // A page that is embedded in another site's page can't access the frame element around it. So select that
    // element by the address of the embedded page.
    if (!frame && page && page !== page.top) ways.unshift('iframe[src="' + page.location.href + '"]')
    element = root.host ?? frame
  }
  return ways.join(' >>> ')
}`

const HIGHLIGHT = {
  showInfo: true,
  contentColor: { r: 111, g: 168, b: 220, a: 0.5 },
  borderColor: { r: 66, g: 133, b: 244, a: 0.9 },
}

export type Picking = { outcome: Promise<BrowserPickerOutcome>; cancel(): void }

/**
 * Highlights the element under the pointer until the user clicks, and saves a picture of the clicked element.
 */
export function pickElement(
  page: LivePage,
  url: () => string,
  keep: (picture: Uint8Array) => Promise<string>,
): Picking {
  const { target } = page
  let settle: (outcome: BrowserPickerOutcome) => void = () => {}
  // Whether the pick has ended. The listeners can't be removed from the page, so they check this.
  let isOver = false
  const outcome = new Promise<BrowserPickerOutcome>((resolve) => (settle = resolve)).finally(() => {
    isOver = true
    return target
      .send('Overlay.setInspectMode', { mode: 'none', highlightConfig: HIGHLIGHT })
      .catch(() => undefined)
  })

  async function capture(backendNodeId: number) {
    await target.send('Overlay.setInspectMode', { mode: 'none', highlightConfig: HIGHLIGHT })
    const selector = await page.callOn<string>(backendNodeId, SELECTOR)
    const rect = await measureElement(page, backendNodeId)
    const picture = await captureElement(page, backendNodeId)
    const attachmentPath = await keep(picture)
    settle({
      ok: true,
      attachmentPath,
      attachmentName: basename(attachmentPath),
      mimeType: 'image/png',
      selector,
      sourceUrl: url(),
      rect,
    })
  }

  target.on('Overlay.inspectNodeRequested', ({ backendNodeId }: { backendNodeId: number }) => {
    if (isOver) return
    capture(backendNodeId).catch((error: Error) => settle({ ok: false, error: error.message }))
  })
  target.on('Overlay.inspectModeCanceled', () => settle({ ok: true, cancelled: true }))
  target
    .send('Overlay.enable')
    .then(() => target.send('Overlay.setInspectMode', { mode: 'searchForNode', highlightConfig: HIGHLIGHT }))
    .catch((error: Error) => settle({ ok: false, error: error.message }))
  return { outcome, cancel: () => settle({ ok: true, cancelled: true }) }
}
