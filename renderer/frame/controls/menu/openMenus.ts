import { withhold } from '../guardDoubleClicks.ts'

/** Marks the element that covers the window behind a menu. A press on it closes the menu. */
export const MENU_BACKDROP_ATTRIBUTE = 'data-quorvane-menu-backdrop'

const INSIDE_OVERLAYS = [
  '[role="menu"]',
  '[role="menuitem"]',
  '[data-slot$="-popover"]',
  '.popover',
  '.tooltip',
  '.modal__backdrop',
  '.alert-dialog__backdrop',
  '.m-sheet-backdrop',
  '.toast-region',
].join()

/** The close functions of the open menus, the topmost last. */
const openMenus: (() => void)[] = []

/** Registers an open menu, so that a press outside closes it. Returns a function that removes it. */
export function registerOpenMenu(close: () => void, page: Document = document): () => void {
  // If another menu is already open on this page, this does nothing, because the browser ignores a listener
  // that was already added.
  page.addEventListener('pointerdown', closeTopMenuOnPressOutside, true)
  openMenus.push(close)
  return () => {
    const index = openMenus.lastIndexOf(close)
    if (index >= 0) openMenus.splice(index, 1)
    if (openMenus.length === 0) page.removeEventListener('pointerdown', closeTopMenuOnPressOutside, true)
  }
}

export function closeAllContextMenus(): void {
  const menus = [...openMenus] // Copied, because closing a menu removes it from the list.
  for (const close of menus) close()
}

function closeTopMenuOnPressOutside(event: PointerEvent) {
  if (event.button !== 0) return
  // Don't use `instanceof`, because it fails for elements of other browser windows.
  if ((event.target as Partial<Element> | null)?.closest?.(INSIDE_OVERLAYS)) return
  const close = openMenus.at(-1)
  if (!close) return
  // Close the menu only after a mouse press has reached its target. A tap must not reach its target, only
  // close the menu, as with bottom sheets.
  setTimeout(close)
  if (event.pointerType !== 'mouse' && event.view) withholdTap(event.view)
}

/**
 * Blocks the mouse events that browsers create when a finger is lifted after a tap, so that the tap only
 * closes the menu. There are none if the finger scrolls.
 */
function withholdTap(page: Window): void {
  const tap = new AbortController()
  const options = { capture: true, signal: tap.signal }
  for (const type of ['mousedown', 'click']) page.addEventListener(type, withhold, options)
  // Stop blocking clicks after the browser's own click, which is the last one. On a slow device, the
  // component library creates another click before it, and both must be blocked.
  page.addEventListener('click', ({ isTrusted }) => isTrusted && tap.abort(), options)
  // After these events, the next click doesn't come from this tap any more, so stop blocking clicks.
  for (const type of ['pointercancel', 'pointerdown', 'keydown'])
    page.addEventListener(type, () => tap.abort(), options)
}
