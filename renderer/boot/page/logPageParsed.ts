/**
 * Logs the milliseconds from the start of navigation to this call.
 */
export function logPageParsed() {
  console.info(`[renderer-bootstrap] page +${Math.round(performance.now())}ms index parsed`)
}
