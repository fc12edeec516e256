/**
 * For work whose failure nobody waits for. An unhandled rejection shows the crash screen, so a promise that
 * may fail unheard must pass through here; say at the call why its failure does not matter. It may also stand
 * as the handler of a `catch`.
 */
export function ignoreFailure(work: Promise<unknown> | undefined | void): void {
  Promise.resolve(work).catch(() => undefined)
}
