import { writeFileSync } from 'node:fs'

/** Writes down what failed outside of any test: it fails a run, and the JSON report leaves it out. */
export default class StrayErrors {
  onTestRunEnd(_modules, errors) {
    writeFileSync(process.env.QUORVANE_STRAY_ERRORS, JSON.stringify(errors.map(describe)))
  }
}

function describe({ type, stack, message, cause, VITEST_TEST_PATH: file, VITEST_TEST_NAME: test }) {
  // Of a worker that ended, only the cause says why.
  const reason = cause ? `\nCause: ${cause.message ?? cause}` : ''
  return `${file ?? 'no file'}: near ${test ?? 'no test'}\n${type ?? 'Error'}: ${stack ?? message}${reason}`
}
