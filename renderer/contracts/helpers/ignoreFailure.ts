/**
 * For work whose failure nobody waits for. An unhandled rejection shows the crash screen, so a promise that
 * may fail unheard must pass through here; say at the call why its failure does not matter.
 */
export function ignoreFailure(work: Promise<unknown> | undefined | void): void {
  work?.catch(() => undefined)
}
