/**
 * Remembers the terminal whose search a find command opens, and reports whether there was one.
 */
type FindTarget = { open: () => void }

/** The terminal that last had the focus. */
let current: FindTarget | undefined

export function registerTerminalFind(target: FindTarget): void {
  current = target
}

export function unregisterTerminalFind(target: FindTarget): void {
  // A terminal that leaves late must not remove its successor.
  if (current === target) current = undefined
}

export function openTerminalFind(): boolean {
  current?.open()
  return current !== undefined
}
