export type ScrollGeometry = { scrollTop: number; scrollHeight: number; clientHeight: number }

/** Zoomed pages scroll by fractions of a pixel, and never quite arrive. */
const AT_BOTTOM_TOLERANCE = 4

export function readGeometry({ scrollTop, scrollHeight, clientHeight }: ScrollGeometry): ScrollGeometry {
  return { scrollTop, scrollHeight, clientHeight }
}

/** `endSpace`: so much at the end is empty and doesn't count. */
export function isAtBottom({ scrollTop, scrollHeight, clientHeight }: ScrollGeometry, endSpace = 0): boolean {
  return scrollHeight - endSpace - clientHeight - scrollTop <= AT_BOTTOM_TOLERANCE
}

export type ScrollCause = {
  /** We wrote this position ourselves. */
  isProgrammatic: boolean
  hasUserIntent: boolean
  /** The list is moving rows, and the position with them. */
  isLayoutChanging: boolean
}

/** Whether a move ends following. Content that shrinks and rows that are measured move the position too. */
export function hasLeftTheEnd(before: ScrollGeometry, now: ScrollGeometry, cause: ScrollCause): boolean {
  if (cause.isProgrammatic || now.scrollTop >= before.scrollTop || isAtBottom(now)) return false
  return cause.hasUserIntent || isPlainMove(before, now, cause)
}

/** Whether nothing but the user can explain a move: a scroll bar that is dragged tells of no input. */
export function isPlainMove(before: ScrollGeometry, now: ScrollGeometry, cause: ScrollCause): boolean {
  const isSameSize = now.scrollHeight === before.scrollHeight && now.clientHeight === before.clientHeight
  return isSameSize && !cause.isLayoutChanging
}

export const isTouchDevice = (): boolean => matchMedia('(pointer: coarse)').matches

export const prefersReducedMotion = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches
