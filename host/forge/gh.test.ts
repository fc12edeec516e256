/*
 * Tests how `gh` commands are queued and which account they run as, with small shell scripts as
 * the program. The scripts communicate through files in a test folder, which lets a test hold
 * commands back or count how many overlap.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { testFolder } from '../git/testRepository.ts'
import { accountEnvironment, activeLogin, runGh } from './gh.ts'

it('runs a command for a waiting user while many background commands are slow', async () => {
  const { path } = testFolder()
  const [program, go] = [join(path, 'gh'), join(path, 'go')]
  // A `merge` ends at once, while any other command waits until the file `go` exists.
  writeFileSync(program, `#!/bin/sh\nuntil [ "$1" = merge ] || [ -e '${go}' ]; do sleep 0.1; done\n`, {
    mode: 0o755,
  })
  // Nine commands are more than the four that may run at once, so `merge` could finish only if
  // background work leaves room for it.
  const lists = Array.from({ length: 9 }, () => runGh(program, ['list'], {}, { isBackground: true }))
  expect(await runGh(program, ['merge'])).toMatchObject({ succeeded: true })
  // Releases the waiting commands, without which the last line would never finish.
  writeFileSync(go, '')
  await Promise.all(lists)
})

it('runs at most four gh commands at once', async () => {
  const { path } = testFolder()
  const [program, log] = [join(path, 'gh'), join(path, 'log')]
  // Each command logs 1 at its start and -1 at its end, then exits with its argument, so every
  // second one fails.
  writeFileSync(program, `#!/bin/sh\necho 1 >> '${log}'; sleep 0.3; echo -1 >> '${log}'; exit $1\n`, {
    mode: 0o755,
  })
  const ends = await Promise.all(
    Array.from({ length: 16 }, (_, index) => runGh(program, [String(index % 2)])),
  )
  expect(ends.filter(({ succeeded }) => succeeded)).toHaveLength(8)
  let running = 0
  // The running sum after each line is the number of commands active at that moment, and its
  // maximum the peak.
  const counts = readFileSync(log, 'utf8')
    .trim()
    .split('\n')
    .map((change) => (running += Number(change)))
  expect(Math.max(...counts)).toBeLessThanOrEqual(4)
})

it('detects the account of the GH_TOKEN variable, and can still use another account', async () => {
  const program = join(testFolder().path, 'gh')
  const status = [
    '  ✓ Logged in to github.com account robot (GH_TOKEN)\n  - Active account: true',
    '  ✓ Logged in to github.com account ada (keyring)\n  - Active account: false',
  ].join('\n')
  writeFileSync(
    program,
    `#!/bin/sh\ncase "$1 $2" in "config get") echo ada ;; "auth token") echo "token-of-$6" ;; *) echo '${status}' ;; esac\n`,
    { mode: 0o755 },
  )
  vi.stubEnv('GH_TOKEN', 'secret')
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(await activeLogin(program, 'github.com')).toBe('robot')
  // The token in the environment belongs to robot, so ada's must be fetched and put in its place.
  expect(await accountEnvironment(program, { host: 'github.com', login: 'ada' })).toMatchObject({
    GH_TOKEN: 'token-of-ada',
  })
})
