/* Whoever shows a failure before passing it on marks it, so that nobody shows it a second time. */

const shown = new WeakSet<object>()

export function markErrorAlreadyShown(error: unknown): void {
  if (typeof error === 'object' && error !== null) shown.add(error)
}

export function isErrorAlreadyShown(error: unknown): boolean {
  return typeof error === 'object' && error !== null && shown.has(error)
}
