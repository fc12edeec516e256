import { writeFileSync } from 'node:fs'

/** Writes down what failed outside of any test: it fails a run, and the JSON report leaves it out. */
export default class StrayErrors {
  onTestRunEnd(_modules, errors) {
    writeFileSync(process.env.QUORVANE_STRAY_ERRORS, JSON.stringify(errors.map(describe)))
  }
}

function describe({ type, stack, message, VITEST_TEST_PATH: file, VITEST_TEST_NAME: test }) {
  return `${file ?? 'no file'}: near ${test ?? 'no test'}\n${type ?? 'Error'}: ${stack ?? message}`
}
