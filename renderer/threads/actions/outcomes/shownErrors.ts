/* Code that shows an error before rethrowing it marks it here, so that it isn't shown twice. */

const shown = new WeakSet<object>()

export function markErrorAlreadyShown(error: unknown): void {
  if (typeof error === 'object' && error !== null) shown.add(error)
}

export function isErrorAlreadyShown(error: unknown): boolean {
  return typeof error === 'object' && error !== null && shown.has(error)
}
