import { withhold } from '../guardDoubleClicks.ts'

/** Marks the element that covers the window under a menu: presses on it belong to the menu. */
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

/** The close functions of the open menus, the top-most last. */
const openMenus: (() => void)[] = []

/** Tells that a menu is open, so that a press elsewhere in its page closes it. Returns its removal. */
export function registerOpenMenu(close: () => void, page: Document = document): () => void {
  // A second menu of the page adds nothing: the listener is the same.
  page.addEventListener('pointerdown', closeTopMenuOnPressOutside, true)
  openMenus.push(close)
  return () => {
    const index = openMenus.lastIndexOf(close)
    if (index >= 0) openMenus.splice(index, 1)
    if (openMenus.length === 0) page.removeEventListener('pointerdown', closeTopMenuOnPressOutside, true)
  }
}

export function closeAllContextMenus(): void {
  const menus = [...openMenus] // Closing takes menus off the list.
  for (const close of menus) close()
}

function closeTopMenuOnPressOutside(event: PointerEvent) {
  if (event.button !== 0) return
  // An element of another window is no instance of this one's classes.
  if ((event.target as Partial<Element> | null)?.closest?.(INSIDE_OVERLAYS)) return
  const close = openMenus.at(-1)
  if (!close) return
  // The press of a mouse reaches its target first. A finger only closes the menu, as it does with sheets.
  setTimeout(close)
  if (event.pointerType !== 'mouse' && event.view) withholdTap(event.view)
}

/** What follows when the finger is lifted, unless it scrolls. */
function withholdTap(page: Window): void {
  const tap = new AbortController()
  const options = { capture: true, signal: tap.signal }
  for (const type of ['mousedown', 'click']) page.addEventListener(type, withhold, options)
  // Where the tap's own click is late, the kit makes one as well.
  page.addEventListener('click', ({ isTrusted }) => isTrusted && tap.abort(), options)
  // No click may come of it, and the next one is another's.
  for (const type of ['pointercancel', 'pointerdown', 'keydown'])
    page.addEventListener(type, () => tap.abort(), options)
}
