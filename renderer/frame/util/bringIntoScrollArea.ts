/**
 * By as little as it takes, and of something tall its beginning. It moves only its own scroll area: the frames around
 * that can't be scrolled back by hand.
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
