/**
 * Runs in the page. Returns the controls that the user sees but can't press, not even after scrolling: they lie
 * outside the window or the popup that they belong to, are cut off, or are covered by something else.
 */
export function controlsOutOfReach(): string[] {
  // The component library hides the inputs of check boxes and sliders, and draws its own.
  const FIELDS = 'input:not([type=checkbox], [type=radio], [type=range]), textarea, [contenteditable=true]'
  const CONTROLS = `a[href], button, label:has(input), ${FIELDS}, [role=option], [role^=menuitem], [role=tab], [role=treeitem]`
  const POPUPS = '[role=dialog], [role=alertdialog], [role=menu], [role=listbox], [data-trigger]'
  /** Selects what the user closes first: popups, a phone's open composer, and the panels above it. */
  const CLOSED_FIRST = `${POPUPS}, .m-compose-dock[data-expanded], .m-chip-panel`
  /** Smaller elements are only for screen readers. */
  const SMALLEST = 4

  const nameOf = (element: Element) => {
    const text = element.getAttribute('aria-label') ?? element.textContent ?? ''
    return `${element.getAttribute('role') ?? element.tagName.toLowerCase()} “${text.trim().replace(/\s+/g, ' ').slice(0, 50)}”`
  }

  function ancestorsOf(element: Element): Element[] {
    const { parentElement } = element
    return parentElement ? [parentElement, ...ancestorsOf(parentElement)] : []
  }

  const formerPositions = new Map<Element, { left: number; top: number }>()
  /** Scrolls only what the user can scroll, unlike `scrollIntoView`. */
  function scrollTo(element: Element) {
    for (const scroller of ancestorsOf(element)) {
      const { overflowX, overflowY } = getComputedStyle(scroller)
      const [isWide, isHigh] = [overflowX, overflowY].map((value) => /auto|scroll/.test(value))
      if (!isWide && !isHigh) continue
      if (!formerPositions.has(scroller))
        formerPositions.set(scroller, { left: scroller.scrollLeft, top: scroller.scrollTop })
      const box = element.getBoundingClientRect()
      const room = scroller.getBoundingClientRect()
      scroller.scrollBy({
        left: isWide ? box.left + box.width / 2 - room.left - room.width / 2 : 0,
        top: isHigh ? box.top + box.height / 2 - room.top - room.height / 2 : 0,
        behavior: 'instant',
      })
    }
  }

  /** Whether a panel or popup has opened over the control. The user has to close that first. */
  function isBehindPanel({ top, bottom }: DOMRect, control: Element, hit: Element) {
    return [hit, ...ancestorsOf(hit)].some((one) => {
      if (one.contains(control)) return false
      if (one.matches(CLOSED_FIRST)) return true
      if (!/absolute|fixed/.test(getComputedStyle(one).position)) return false
      const panel = one.getBoundingClientRect()
      return panel.width > 150 && panel.height > 100 && panel.top <= top && panel.bottom >= bottom
    })
  }

  /**
   * Whether the control is in something that is folded: a panel without any height, or a long text with a
   * button beside it that shows all.
   */
  const isFolded = (control: Element) =>
    ancestorsOf(control).some((one) => {
      if (one.scrollHeight <= one.clientHeight || getComputedStyle(one).overflowY === 'visible') return false
      return (
        one.clientHeight === 0 || one.parentElement?.querySelector(':scope > button[aria-expanded=false]')
      )
    })

  /** Returns what is in the way, or undefined if the user can press the control. */
  function obstacleOf(control: Element): string | undefined {
    // A link can continue on the next line, so that the middle of its box lies beside it.
    const box = control.getClientRects()[0]!
    const [x, y] = [box.left + box.width / 2, box.top + box.height / 2]
    const points = [[x, y]]
    // Half a button looks broken, so also test its upper and lower part. Long text fields may need to scroll.
    if (box.height < 60) points.push([x, y - box.height / 4], [x, y + box.height / 4])
    for (const [left, top] of points as [number, number][]) {
      const hit = document.elementFromPoint(left, top)
      if (!hit) return 'outside the window'
      if (control.contains(hit) || hit.closest('label')?.contains(control) || hit.closest('[role=tooltip]'))
        continue
      // A phone's composer is a button until it is opened.
      if (hit.matches('.m-compose-tap')) continue
      if (hit.contains(control)) return `cut off by ${nameOf(hit)}`
      if (!isBehindPanel(box, control, hit)) return `covered by ${nameOf(hit)}`
    }
    const popup = [...ancestorsOf(control)].find((one) => {
      const { left, right, top, bottom, width } = one.getBoundingClientRect()
      return one.matches(POPUPS) && width > 0 && (x < left || x > right || y < top || y > bottom)
    })
    return popup && `outside ${nameOf(popup)}`
  }

  const found = new Set<string>()
  for (const control of document.querySelectorAll(CONTROLS)) {
    const { width, height } = control.getBoundingClientRect()
    if (width < SMALLEST || height < SMALLEST) continue
    if (!control.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue
    if (getComputedStyle(control).pointerEvents === 'none') continue
    if (control.closest('[inert], [aria-hidden=true]')) continue
    if (!obstacleOf(control)) continue
    scrollTo(control)
    const obstacle = obstacleOf(control)
    if (obstacle && !isFolded(control)) found.add(`${nameOf(control)}: ${obstacle}`)
  }
  for (const [scroller, position] of formerPositions) scroller.scrollTo({ ...position, behavior: 'instant' })
  return [...found]
}
