import { appendFileSync } from 'node:fs'

/**
 * Records the results of each test file as soon as it has finished. Vitest's own reports come at the end, which
 * it may not reach if the browser of its tests crashes.
 */
export default class RunRecord {
  onTestRunStart(specifications) {
    write({ files: specifications.map(({ moduleId }) => moduleId) })
  }

  onTestModuleEnd(module) {
    const suites = [module, ...module.children.allSuites()]
    const tests = [...module.children.allTests()].map((test) => {
      const { state, errors = [] } = test.result()
      return { name: test.fullName, state, error: errors[0] && textOf(errors[0]) }
    })
    const [error] = suites.flatMap((suite) => suite.errors())
    write({ file: module.moduleId, state: module.state(), tests, error: error && textOf(error) })
  }

  onTestRunEnd(_modules, errors, reason) {
    write({ errors: errors.map(describeStray), isCancelled: reason === 'interrupted' })
  }
}

const write = (entry) => appendFileSync(process.env.QUORVANE_RUN_RECORD, `${JSON.stringify(entry)}\n`)

const textOf = ({ stack, message }) => stack ?? message

/** Describes an error that occurred outside of any test. */
function describeStray(error) {
  const { type = 'Error', cause, VITEST_TEST_PATH: file, VITEST_TEST_NAME: test } = error
  // If a test worker has crashed, only `cause` says why.
  const reason = cause ? `\nCause: ${cause.message ?? cause}` : ''
  return { file, text: `${file ?? 'no file'}: near ${test ?? 'no test'}\n${type}: ${textOf(error)}${reason}` }
}
