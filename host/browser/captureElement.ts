import { capturePicture } from './capturePicture.ts'
import type { LivePage } from './livePage.ts'

type Rect = { x: number; y: number; width: number; height: number }
type Layout = { cssVisualViewport: { pageX: number; pageY: number } }

/** The longest side of a picture. Models can't read larger ones. */
const MOST_PIXELS = 8000

/**
 * Makes room for an element that is partly scrolled out of view: enlarges the areas and frames that cut it off,
 * up to `most` pixels, and scrolls to their start, so that fixed headers don't cover the element's middle.
 * Returns whether that was necessary. `RESTORE` undoes it.
 */
const MAKE_ROOM = `function (most) {
  const undo = (globalThis.quorvaneRestore = [])
  const scrollToStart = (area, left, top) => {
    undo.push(() => area.scrollTo({ left, top, behavior: 'instant' }))
    area.scrollTo({ left: 0, top: 0, behavior: 'instant' })
  }
  const enlarge = (box, { scrollWidth, scrollHeight }) => {
    const { style, offsetWidth, offsetHeight, clientWidth, clientHeight } = box
    const before = box.hasAttribute('style') ? style.cssText : undefined
    const still = ';transition: none !important'
    undo.push(() => {
      style.cssText = (before ?? '') + still
      // Apply the former size before the page's own transitions work again.
      void box.offsetHeight
      if (before === undefined) box.removeAttribute('style')
      else style.cssText = before
    })
    const width = Math.min(most, offsetWidth - clientWidth + scrollWidth)
    const height = Math.min(most, offsetHeight - clientHeight + scrollHeight)
    style.cssText += still + ';box-sizing: border-box !important; flex: none !important' +
      ';max-width: none !important; max-height: none !important' +
      ';width: ' + width + 'px !important; height: ' + height + 'px !important'
  }
  let element = this
  const isCutOffBy = ({ left, top, right, bottom }) => {
    const own = element.getBoundingClientRect()
    return own.left < left - 1 || own.top < top - 1 || own.right > right + 1 || own.bottom > bottom + 1
  }
  for (let box = this; box;) {
    const root = box.getRootNode()
    const outer = box.assignedSlot ?? box.parentElement ?? root.host
    if (outer) {
      box = outer
      const { overflow } = getComputedStyle(box)
      // A box that can't be scrolled crops its contents on purpose, unless it surrounds one that can.
      const mayCutOff = /auto|scroll/.test(overflow) || (undo.length > 0 && overflow !== 'visible')
      if (!mayCutOff || !isCutOffBy(box.getBoundingClientRect())) continue
      scrollToStart(box, box.scrollLeft, box.scrollTop)
      enlarge(box, box)
      continue
    }
    const view = root.defaultView
    if (!view) break
    const isCutOff = isCutOffBy({ left: 0, top: 0, right: view.innerWidth, bottom: view.innerHeight })
    if (isCutOff) scrollToStart(view, view.scrollX, view.scrollY)
    // Another site's page has no access to the frame around it.
    try { element = box = view.frameElement } catch { break }
    if (box && isCutOff) enlarge(box, root.documentElement)
  }
  return undo.length > 0
}`

const RESTORE = `function () {
  for (const undo of globalThis.quorvaneRestore.reverse()) undo()
}`

/**
 * Returns the element's position in the window. Gets it from the browser: scripts in a frame only know
 * positions within that frame, and the page could make them report anything.
 */
export async function measureElement({ target }: LivePage, backendNodeId: number): Promise<Rect> {
  const { model } = await target.send<{ model: { border: number[] } }>('DOM.getBoxModel', { backendNodeId })
  const across = model.border.filter((_, index) => index % 2 === 0)
  const down = model.border.filter((_, index) => index % 2 === 1)
  const [x, y] = [Math.min(...across), Math.min(...down)]
  return { x, y, width: Math.max(...across) - x, height: Math.max(...down) - y }
}

/** Takes a picture of the whole element, including what is scrolled out of view. */
export function captureElement(page: LivePage, backendNodeId: number, format: object = {}): Promise<Buffer> {
  const { target, stream } = page
  return stream.pauseFor(async () => {
    // Frames of other sites can't be changed. The picture then shows what can be seen of the element.
    const hadNoRoom = await page.callOn<boolean>(backendNodeId, MAKE_ROOM, MOST_PIXELS).catch(() => false)
    try {
      const { x, y, width, height } = await measureElement(page, backendNodeId)
      const { cssVisualViewport: shown } = await target.send<Layout>('Page.getLayoutMetrics')
      const density = await page.call<number>('() => devicePixelRatio')
      const size = {
        width: Math.min(Math.max(1, width), MOST_PIXELS),
        height: Math.min(Math.max(1, height), MOST_PIXELS),
      }
      const scale = Math.min(1, MOST_PIXELS / (Math.max(size.width, size.height) * density))
      // The area of the picture is relative to the top of the document, not to its visible part.
      const clip = { x: x + shown.pageX, y: y + shown.pageY, ...size, scale }
      return await capturePicture(target, { ...format, captureBeyondViewport: hadNoRoom, clip })
    } finally {
      if (hadNoRoom) await page.callOn(backendNodeId, RESTORE).catch(() => undefined)
    }
  })
}
