/**
 * Ignores the failure of a promise whose result nobody needs. An unhandled rejection is reported to the user
 * as an error, so pass every promise that may fail unnoticed to this function, and say at the call why its
 * failure doesn't matter. Can also be used as the handler of a `catch`.
 */
export function ignoreFailure(work: Promise<unknown> | undefined | void): void {
  Promise.resolve(work).catch(() => undefined)
}
