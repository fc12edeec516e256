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

/** Tells that a menu is open, so that a press elsewhere closes it. Returns its removal. */
export function registerOpenMenu(close: () => void): () => void {
  if (openMenus.length === 0) window.addEventListener('pointerdown', closeTopMenuOnPressOutside, true)
  openMenus.push(close)
  return () => {
    const index = openMenus.lastIndexOf(close)
    if (index >= 0) openMenus.splice(index, 1)
    if (openMenus.length === 0) window.removeEventListener('pointerdown', closeTopMenuOnPressOutside, true)
  }
}

export function closeAllContextMenus(): void {
  const menus = [...openMenus] // Closing takes menus off the list.
  for (const close of menus) close()
}

function closeTopMenuOnPressOutside(event: PointerEvent) {
  if (event.button !== 0) return
  if (event.target instanceof Element && event.target.closest(INSIDE_OVERLAYS)) return
  const close = openMenus.at(-1)
  // The press reaches its target first.
  if (close) setTimeout(close)
}
