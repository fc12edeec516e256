import { randomUUID } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { BrowserPickerOutcome } from '../../renderer/contracts/records/hosts/browser.ts'
import type { LivePage } from './livePage.ts'

/** As a person would write it: the id where there is one, else the way from the nearest. */
const SELECTOR = `function () {
  const steps = []
  for (let element = this; element instanceof Element && steps.length < 6; element = element.parentElement) {
    const name = element.localName
    if (element.id && document.querySelectorAll('#' + CSS.escape(element.id)).length === 1) {
      steps.unshift('#' + CSS.escape(element.id))
      break
    }
    const alike = element.parentElement ? [...element.parentElement.children].filter((other) => other.localName === name) : []
    steps.unshift(alike.length > 1 ? name + ':nth-of-type(' + (alike.indexOf(element) + 1) + ')' : name)
    if (name === 'body') break
  }
  return steps.join(' > ')
}`

const HIGHLIGHT = {
  showInfo: true,
  contentColor: { r: 111, g: 168, b: 220, a: 0.5 },
  borderColor: { r: 66, g: 133, b: 244, a: 0.9 },
}

type Layout = { cssVisualViewport: { pageX: number; pageY: number } }

export type Picking = { outcome: Promise<BrowserPickerOutcome>; cancel(): void }

/** Marks what the pointer is over until the user presses, and keeps a picture of that element in `folder`. */
export function pickElement(page: LivePage, url: () => string, folder: string): Picking {
  const { target } = page
  let settle: (outcome: BrowserPickerOutcome) => void = () => {}
  // The page keeps the listeners of every pick.
  let isOver = false
  const outcome = new Promise<BrowserPickerOutcome>((resolve) => (settle = resolve)).finally(() => {
    isOver = true
    return target
      .send('Overlay.setInspectMode', { mode: 'none', highlightConfig: HIGHLIGHT })
      .catch(() => undefined)
  })

  /** The browser's own figures: frames have their own origin, and the page's scripts may tell anything. */
  async function measure(backendNodeId: number) {
    const { model } = await target.send<{ model: { border: number[] } }>('DOM.getBoxModel', { backendNodeId })
    const across = model.border.filter((_, index) => index % 2 === 0)
    const down = model.border.filter((_, index) => index % 2 === 1)
    const [x, y] = [Math.min(...across), Math.min(...down)]
    return { x, y, width: Math.max(...across) - x, height: Math.max(...down) - y }
  }

  async function capture(backendNodeId: number) {
    const { object } = await target.send<{ object: { objectId: string } }>('DOM.resolveNode', {
      backendNodeId,
    })
    await target.send('Overlay.setInspectMode', { mode: 'none', highlightConfig: HIGHLIGHT })
    const { result } = await target.send<{ result: { value: unknown } }>('Runtime.callFunctionOn', {
      functionDeclaration: SELECTOR,
      objectId: object.objectId,
      returnByValue: true,
    })
    const rect = await measure(backendNodeId)
    const { cssVisualViewport: shown } = await target.send<Layout>('Page.getLayoutMetrics')
    const { data } = await target.send<{ data: string }>('Page.captureScreenshot', {
      // Counted from the top of the document, however far that is scrolled.
      clip: {
        x: rect.x + shown.pageX,
        y: rect.y + shown.pageY,
        width: Math.max(1, rect.width),
        height: Math.max(1, rect.height),
        scale: 1,
      },
    })
    await mkdir(folder, { recursive: true })
    const attachmentName = `element-${randomUUID().slice(0, 8)}.png`
    const attachmentPath = join(folder, attachmentName)
    await writeFile(attachmentPath, Buffer.from(data, 'base64'))
    settle({
      ok: true,
      attachmentPath,
      attachmentName,
      mimeType: 'image/png',
      selector: String(result.value),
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
