const GAP_PX = 8
/** The space above the first toast, where the upper edges of the toasts behind it are visible. */
const PILE_PX = 48
/**
 * How often to check where the controls are. They move for many reasons without a common event, for example
 * when panes split.
 */
const LOOK_EVERY_MS = 200

/** Selects menus and other popovers. They don't make room for toasts, so the toasts move out of their way. */
const POPOVERS = '[data-trigger], .menu-popover'

/**
 * A ref callback that keeps the toasts, or another note in their corner, above elements marked
 * `data-keep-clear-of-toasts`, such as a composer. An error stays until the user closes it, and must not
 * cover Send and Stop meanwhile.
 */
export function keepClearOfControls(region: HTMLElement | null): (() => void) | undefined {
  if (!region) return undefined
  let lift = 0
  let controls: Element[] | undefined
  const place = () => {
    const { left, right, bottom } = region.getBoundingClientRect()
    const toasts = [...region.querySelectorAll<HTMLElement>('.xv-toast')]
    const height =
      toasts.length > 0
        ? Math.max(...toasts.map((toast) => toast.offsetHeight)) + PILE_PX
        : region.offsetHeight
    const popovers = [...document.querySelectorAll(POPOVERS)]
    // Skip controls behind another page or a dialog, because the user can't press them. An open menu also
    // makes all controls inert, but only briefly, so keep using the earlier list while a menu is open.
    if (!controls || popovers.length === 0)
      controls = [
        ...document.querySelectorAll(
          '[data-keep-clear-of-toasts]:not([data-covered] *, [inert] *, [data-resting] *, .invisible *)',
        ),
      ]
    const boxes = [...controls, ...popovers]
      .map((element) => element.getBoundingClientRect())
      .filter((box) => box.left < right && box.right > left)
      .concat(hiddenByKeyboard())
    const corner = bottom + lift
    lift = corner - freeBottom(corner, height, boxes)
    region.style.marginBottom = `${lift}px`
  }
  place()
  const timer = setInterval(place, LOOK_EVERY_MS)
  return () => clearInterval(timer)
}

/**
 * Returns the part of the page that an on-screen keyboard covers. Returns nothing during pinch zoom, because
 * the user can scroll to the parts that the zoom hides.
 */
function hiddenByKeyboard(): DOMRect[] {
  const visual = window.visualViewport
  if (!visual || visual.scale > 1) return []
  const top = visual.offsetTop + visual.height
  return top < innerHeight ? [new DOMRect(0, top, innerWidth, innerHeight - top)] : []
}

/**
 * Returns the lowest position for the bottom edge of the toasts at which they cover none of these controls.
 */
function freeBottom(corner: number, height: number, boxes: DOMRect[]): number {
  let bottom = corner
  for (const box of boxes.toSorted((a, b) => b.bottom - a.bottom)) {
    if (box.top < bottom && box.bottom > bottom - height) bottom = box.top - GAP_PX
  }
  return Math.min(corner, Math.max(bottom, height))
}
