import { mkdtempSync, realpathSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { aroundAll, vi } from 'vitest'
import { clearFolder } from '../host/testing/clearFolder.ts'
import { endLeftovers } from '../host/testing/leftovers.ts'

// Some tests install packages, with the developer's npm settings.
process.env.npm_config_userconfig ??= join(homedir(), '.npmrc')
process.env.npm_config_cache ??= join(homedir(), '.npm')

// Every test file gets a home folder of its own. Shells that tests start would otherwise run the developer's
// start-up files, which can be slow, and leave locks behind when a test kills the shell. Set it before the test
// file is loaded, because modules may read it then.
const home = mkdtempSync(join(realpathSync(tmpdir()), 'quorvane-user-'))
process.env.HOME = process.env.USERPROFILE = home

// Use `aroundAll`, because if one `afterAll` callback throws, the others don't run.
aroundAll(async (runFile) => {
  process.on('unhandledRejection', fail)
  try {
    await runFile()
  } finally {
    // Some test files share a worker, and the next file expects the real timers and variables.
    vi.useRealTimers()
    vi.unstubAllEnvs()
    await endLeftovers()
    clearFolder(home)
    process.off('unhandledRejection', fail)
  }
})

/**
 * Makes unhandled rejections fail the tests, because the client shows each of them to the user as an error.
 */
function fail(reason: unknown) {
  throw reason
}
