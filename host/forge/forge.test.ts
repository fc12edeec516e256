/*
 * Checks how the host reads accounts and repositories from `gh`, using a shell script in its
 * place. The script prints a given sign-in status and puts the token it received into the
 * repository's name, so the result shows which account a command ran as.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { startTestHost } from '../testing/startTestHost.ts'

const runtime = { kind: 'posix', path: tmpdir() }

/**
 * The expired account stands between two valid ones and has an 'Active account' line of its own,
 * which must not be credited to a neighbour.
 */
const SEVERAL_ACCOUNTS = `github.com
  ✓ Logged in to github.com account ada (keyring)
  - Active account: false
  X Failed to log in to github.com account gone (default)
  - Active account: false
  ✓ Logged in to github.com account grace (keyring)
  - Active account: true`

/** Starts a host with a fake `gh` that lists one repository, named after the token it was given. */
async function hostWithGh(status: string) {
  const folder = await mkdtemp(join(tmpdir(), 'quorvane-gh-'))
  // The status goes to the error stream with exit code 1, so the accounts must be read even from a
  // command that failed. The token request takes the login from its sixth argument. Any other
  // command prints one repository line, whose last null stands for a missing push time.
  const script = `#!/bin/sh
case "$1 $2" in
  "auth status") echo '${status}' >&2; exit 1 ;;
  "auth token") echo "token-of-$6" ;;
  *) echo "[\\"team/\${GH_TOKEN:-own}\\",null,true,null]" ;;
esac`
  await writeFile(join(folder, 'gh'), script, { mode: 0o755 })
  const host = await startTestHost({ agentPath: folder })
  onTestFinished(() => host.stop().then(() => rm(folder, { recursive: true })))
  return host
}

it.each([
  ['several accounts, one expired', SEVERAL_ACCOUNTS, { ada: false, grace: true }],
  [
    'the output of an older version of gh',
    'github.com\n  ✓ Logged in to github.com as ada (hosts.yml)',
    { ada: true },
  ],
  ['nobody', 'You are not logged into any GitHub hosts.', {}],
])('reads who is signed in (%s): $2', async (_name, status, expected) => {
  const host = await hostWithGh(status)
  // Turns the short form into full records: `{ ada: true }` becomes one active account on
  // github.com.
  const accounts = Object.entries(expected).map(([login, active]) => ({ host: 'github.com', login, active }))
  expect(await host.callAsWindow('ghListAccounts', { runtime })).toEqual({ accounts })
})

it('lists repositories with the chosen account, and refuses forges to which the user is not signed in', async () => {
  const host = await hostWithGh(SEVERAL_ACCOUNTS)
  const list = (forge: string) =>
    host.callAsWindow('ghListRepos', { runtime, account: { host: forge, login: 'ada' } })
  // The name proves that ada's token was used although grace is active. `pushedAt` is absent
  // because the script gave null.
  expect(await list('github.com')).toEqual({
    repos: [{ nameWithOwner: 'team/token-of-ada', description: null, isPrivate: true }],
  })
  await expect(list('elsewhere.example')).rejects.toMatchObject({ code: 'forge_account_unknown' })
})
