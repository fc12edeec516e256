import { writeFileSync } from 'node:fs'

/** Stores the errors that occurred outside of any test. They fail the run, but aren't in the JSON report. */
export default class StrayErrors {
  onTestRunEnd(_modules, errors) {
    writeFileSync(process.env.QUORVANE_STRAY_ERRORS, JSON.stringify(errors.map(describe)))
  }
}

function describe({ type, stack, message, cause, VITEST_TEST_PATH: file, VITEST_TEST_NAME: test }) {
  // If a test worker has crashed, only `cause` says why.
  const reason = cause ? `\nCause: ${cause.message ?? cause}` : ''
  return `${file ?? 'no file'}: near ${test ?? 'no test'}\n${type ?? 'Error'}: ${stack ?? message}${reason}`
}
