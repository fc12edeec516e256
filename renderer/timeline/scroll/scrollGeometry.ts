export type ScrollGeometry = { scrollTop: number; scrollHeight: number; clientHeight: number }

/** Zoomed pages have fractional scroll positions, and never quite reach the end. */
const AT_BOTTOM_TOLERANCE = 4

export function readGeometry({ scrollTop, scrollHeight, clientHeight }: ScrollGeometry): ScrollGeometry {
  return { scrollTop, scrollHeight, clientHeight }
}

/**
 * Whether the end of the content is visible. The empty space below it, which is `endSpace` pixels high,
 * doesn't count as content.
 */
export function isAtBottom({ scrollTop, scrollHeight, clientHeight }: ScrollGeometry, endSpace = 0): boolean {
  return scrollHeight - endSpace - clientHeight - scrollTop <= AT_BOTTOM_TOLERANCE
}

export type ScrollCause = {
  /** Whether our own code has set the scroll position. */
  isProgrammatic: boolean
  hasUserIntent: boolean
  /** Whether the list is moving its rows, which also changes the scroll position. */
  isLayoutChanging: boolean
}

/**
 * Whether the user has scrolled away from the end of the conversation. The scroll position also changes when
 * content shrinks or rows are measured, which doesn't count.
 */
export function hasLeftTheEnd(before: ScrollGeometry, now: ScrollGeometry, cause: ScrollCause): boolean {
  if (cause.isProgrammatic || now.scrollTop >= before.scrollTop || isAtBottom(now)) return false
  return cause.hasUserIntent || isPlainMove(before, now, cause)
}

/**
 * Whether only the user can have changed the scroll position, because neither the content nor the view has
 * changed its size. Also detects dragging the scroll bar, which fires no input events.
 */
export function isPlainMove(before: ScrollGeometry, now: ScrollGeometry, cause: ScrollCause): boolean {
  const isSameSize = now.scrollHeight === before.scrollHeight && now.clientHeight === before.clientHeight
  return isSameSize && !cause.isLayoutChanging
}

export const isTouchDevice = (): boolean => matchMedia('(pointer: coarse)').matches

export const prefersReducedMotion = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches
