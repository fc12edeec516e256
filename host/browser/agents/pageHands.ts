import { ignoreFailure } from '../../../renderer/contracts/helpers/ignoreFailure.ts'
import type { PageInput } from '../../../renderer/contracts/shell/pageView.ts'
import { sendPageInput } from '../pageInput.ts'
import type { UsedPage } from './agentBrowser.ts'
import { BEGIN_FILL, FIND_ELEMENTS, FOCUS, MAKE_READY } from './elementScripts.ts'
import { keyStrokes } from './pressKeys.ts'

const LETTERS = new Intl.Segmenter()
const REFERENCE = /^\[?e(\d+)\]?$/

export function findElements({ page }: UsedPage, selector: string, most: number): Promise<number[]> {
  return page.elements(FIND_ELEMENTS, selector, most)
}

/**
 * Returns the element for a reference from the page's outline, such as e12, or the first that matches a
 * selector.
 */
export async function findElement(used: UsedPage, name: string): Promise<number> {
  const reference = REFERENCE.exec(name.trim())?.[1]
  if (reference) return Number(reference)
  const [first] = await findElements(used, name, 1)
  if (first === undefined)
    throw new Error('Nothing on the page fits this selector. See snapshot, or wait_for it.')
  return first
}

/**
 * Sends input that doesn't count as the user's own. After input by the user, the page could start downloads
 * and write to the user's clipboard.
 */
async function sendInputs({ page }: UsedPage, inputs: readonly PageInput[]): Promise<void> {
  const { target, stream, drag, call } = page
  const hands = {
    target: { ...target, send: target.sendUnasked },
    stream,
    drag,
    call,
    noteUse: () => undefined,
  }
  // Send all inputs without waiting in between: the first one may open a dialog, and the page then stops
  // answering.
  await Promise.all(inputs.map((input) => sendPageInput(hands, input)))
}

/** A position in an element, as fractions of its width and height. */
export type PlaceWithin = { x?: number | undefined; y?: number | undefined }

/**
 * Scrolls an element into view, and returns the given position in it as `sendPageInput` expects it: zooming
 * in on the page makes the coordinates larger.
 */
async function placeOf(
  { page, tab }: UsedPage,
  element: number,
  { x = 0.5, y = 0.5 }: PlaceWithin,
): Promise<{ x: number; y: number }> {
  const trouble = await page.callOn<string>(element, MAKE_READY, x, y)
  if (trouble) throw new Error(`This element can't be pressed. ${trouble}`)
  const { quads } = await page.target.send<{ quads: number[][] }>('DOM.getContentQuads', {
    backendNodeId: element,
  })
  const [quad] = quads
  if (!quad) throw new Error("This element can't be pressed. It takes no room on the page.")
  const { deviceEmulation, zoomFactor } = tab()
  // An emulated device isn't zoomed. Its `scale` is only the size at which windows show the picture.
  const scale = deviceEmulation ? 1 : (zoomFactor ?? 1)
  // The browser lists an element's corners clockwise, from the top left.
  const along = (axis: 0 | 1) => {
    const [topLeft, topRight, , bottomLeft] = [0, 2, 4, 6].map((corner) => quad[corner + axis]!)
    return (topLeft! + (topRight! - topLeft!) * x + (bottomLeft! - topLeft!) * y) * scale
  }
  return { x: along(0), y: along(1) }
}

export async function pressElement(
  used: UsedPage,
  element: number,
  clicks: 0 | 1 | 2,
  within: PlaceWithin = {},
): Promise<void> {
  const mouse = { kind: 'mouse', ...(await placeOf(used, element, within)), modifiers: 0 } as const
  const press = (count: number) =>
    (['pressed', 'released'] as const).map((action) => ({
      ...mouse,
      action,
      button: 'left' as const,
      buttons: action === 'pressed' ? 1 : 0,
      clicks: count,
    }))
  await sendInputs(used, [
    { ...mouse, action: 'moved', button: 'none', buttons: 0, clicks: 0 },
    ...(clicks > 0 ? press(1) : []),
    ...(clicks > 1 ? press(2) : []),
  ])
}

export async function fillField(used: UsedPage, element: number, text: string): Promise<void> {
  const how = await used.page.callOn<'type' | 'none' | 'done' | 'refused'>(element, BEGIN_FILL, text)
  if (how === 'none') throw new Error('Nothing can be typed into this element.')
  if (how === 'refused') throw new Error('This field does not take such a value.')
  if (how === 'type') await sendInputs(used, text ? [{ kind: 'text', text }] : keyStrokes('Delete'))
}

/** Types key by key, for pages that listen to key events. */
export async function typeText(used: UsedPage, element: number | undefined, text: string): Promise<void> {
  if (element !== undefined) await used.page.callOn(element, FOCUS)
  await sendInputs(
    used,
    Array.from(LETTERS.segment(text), ({ segment: letter }) =>
      /^\r?\n$/.test(letter)
        ? keyStrokes('Enter')
        : // No key has it.
          letter.length > 1
          ? [{ kind: 'text' as const, text: letter }]
          : keyStrokes(letter),
    ).flat(),
  )
}

export async function pressKey(used: UsedPage, element: number | undefined, chord: string): Promise<void> {
  if (element !== undefined) await used.page.callOn(element, FOCUS)
  await sendInputs(used, keyStrokes(chord))
}

export async function turnWheel(used: UsedPage, deltaX: number, deltaY: number): Promise<void> {
  // Don't wait: the browser answers only once the page has scrolled, which never happens at the end of a
  // page.
  ignoreFailure(sendInputs(used, [{ kind: 'wheel', x: 100, y: 100, deltaX, deltaY, modifiers: 0 }]))
}
