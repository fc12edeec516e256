const GAP_PX = 8
/** Toasts behind the first one show their upper edges. */
const PILE_PX = 48
/** Controls move for many reasons, and no event tells of all: panes split, a panel opens, a draft grows. */
const LOOK_EVERY_MS = 200

/** Menus and other popovers, which place themselves. */
const POPOVERS = '[data-trigger], .menu-popover'

/**
 * A ref that lifts the toasts, or another note in their corner, above elements marked `data-keep-clear-of-toasts`, such
 * as a composer: a failure stays until it is closed, and must not lie over Send and Stop meanwhile.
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
    // A page that lies over the others shows nothing of the controls below it, and a dialog lets nobody press those behind
    // it. Nor does a menu, but only for a moment, in which nothing should move.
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

/** An on-screen keyboard lies over the page. Two fingers that magnify the page hide parts of it, too, which can be moved to. */
function hiddenByKeyboard(): DOMRect[] {
  const visual = window.visualViewport
  if (!visual || visual.scale > 1) return []
  const top = visual.offsetTop + visual.height
  return top < innerHeight ? [new DOMRect(0, top, innerWidth, innerHeight - top)] : []
}

/** The lowest place at which something this high covers none of the boxes, as long as it stays on the screen. */
function freeBottom(corner: number, height: number, boxes: DOMRect[]): number {
  let bottom = corner
  for (const box of boxes.toSorted((a, b) => b.bottom - a.bottom)) {
    if (box.top < bottom && box.bottom > bottom - height) bottom = box.top - GAP_PX
  }
  return Math.min(corner, Math.max(bottom, height))
}
