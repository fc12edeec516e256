/**
 * Scrolls an element into view, by as little as possible. Of a tall element, the start is shown. Scrolls only
 * the nearest scroll area, because the user might not be able to scroll the outer ones back.
 */
export function bringIntoScrollArea(element: Element | null): void {
  const area = element && scrollAreaOf(element)
  if (!area) return
  const { top, bottom } = element.getBoundingClientRect()
  const frame = area.getBoundingClientRect()
  area.scrollTop += Math.min(Math.max(0, bottom - frame.bottom), top - frame.top)
}

export function scrollAreaOf(element: Element): Element | null {
  let area = element.parentElement
  while (
    area &&
    !(area.scrollHeight > area.clientHeight && /auto|scroll/.test(getComputedStyle(area).overflowY))
  )
    area = area.parentElement
  return area
}
