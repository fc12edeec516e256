/*
 * Tests which account the host uses for a repository, how it clones, and what it does if a
 * repository can't be found. Most tests put a shell script named `gh` into a temporary folder and
 * pass that folder as `agentPath`, so that the script gives the answers. Where a test clones, a
 * git configuration redirects the forge's address to a local repository. The last test needs
 * neither, since it expects empty lists.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import * as z from 'zod'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import { testFolder, testRepository } from '../git/testRepository.ts'
import type { HostContext } from '../hostContext.ts'
import { startTestHost } from '../testing/startTestHost.ts'
import { reachForge } from './reachForge.ts'

it('uses the account with which a repository was cloned, also in its worktrees', async () => {
  const { path: folder } = testFolder()
  // The active account is 'grace', so the expected 'ada' can't come from falling back to the
  // active one.
  const status = ['grace (keyring)\n  - Active account: true', 'ada (keyring)\n  - Active account: false']
  const lines = status.map((account) => `  ✓ Logged in to github.com account ${account}`).join('\n')
  // Chooses the answer by the first two arguments, and prints the status of both accounts for
  // other commands. The mode below makes the file executable.
  const script = `#!/bin/sh\ncase "$1 $2" in "config get") echo grace ;; "auth token") echo x ;; *) echo '${lines}' ;; esac\n`
  writeFileSync(join(folder, 'gh'), script, { mode: 0o755 })
  const gitConfig = join(folder, 'gitconfig')
  const { path: source } = testRepository({ 'README.md': 'Bread' })
  // Git clones from the local folder instead of the network, but still records the GitHub address
  // as the remote.
  writeFileSync(gitConfig, `[url "${source}"]\n  insteadOf = https://github.com/team/shop.git\n`)
  vi.stubEnv('GIT_CONFIG_GLOBAL', gitConfig)
  const host = await startTestHost({ agentPath: folder })
  // Stops the host before restoring the environment, so that it doesn't run git with another
  // configuration in between.
  onTestFinished(() => host.stop().then(() => void vi.unstubAllEnvs()))

  const clone = (login: string) =>
    host.client.post<{ project: Project }>('/api/projects/command', {
      kind: 'clone',
      parentPath: folder,
      name: login,
      source: { kind: 'github', account: { host: 'github.com', login }, nameWithOwner: 'team/shop' },
    })
  const { project } = await clone('ada')
  const worktree = join(folder, 'worktree')
  // Lies next to the clone and not inside it, so its path alone doesn't lead to the project.
  testFolder(join(folder, 'ada')).git('worktree', 'add', '--quiet', worktree)
  const context = { agentPath: folder, catalog: { projects: () => [project] } } as unknown as HostContext
  for (const path of [join(folder, 'ada'), worktree]) {
    const { account } = await reachForge(context, { projectLocation: { kind: 'posix', path } })
    expect(account.login).toBe('ada')
  }
})

it("uses another account if the active one can't see the repository", async () => {
  const { path: folder } = testFolder()
  const { path } = testRepository({ 'README.md': 'Bread' })
  testFolder(path).git('remote', 'add', 'origin', 'https://github.com/team/secret.git')
  const status = ['grace', 'ada'].map((login) => {
    const isActive = login === 'grace'
    return `  ✓ Logged in to github.com account ${login} (keyring)\n  - Active account: ${isActive}`
  })
  // A shell command that prints headers and a body, as `gh api --include` does. The double
  // backslashes leave the line ends for `printf` to interpret. The body is an argument, so a
  // percent sign in it wouldn't be taken for a format.
  const answer = (body: object) => `printf 'HTTP/2.0 200 OK\\r\\n\\r\\n%s' '${JSON.stringify(body)}'`
  const hidden = {
    data: { repository: null },
    errors: [{ type: 'NOT_FOUND', path: ['repository'], message: '' }],
  }
  // The answer depends on the token in the environment. The script takes `$6` for the login, and
  // so relies on the order of arguments in the host's call of `gh auth token`. Only the token of
  // 'ada' gets the repository; a request with that of 'grace' reaches the last case and fails.
  const script = `#!/bin/sh
case "$1 $2 $GH_TOKEN" in
  "config get "*) echo grace ;;
  "auth status "*) echo '${status.join('\n')}' ;;
  "auth token "*) echo "token of $6" ;;
  "api --include token of ada") ${answer({ data: { repository: { id: 'R' } } })} ;;
  *) ${answer(hidden)}; exit 1 ;;
esac
`
  writeFileSync(join(folder, 'gh'), script, { mode: 0o755 })
  const context = { agentPath: folder, catalog: { projects: () => [] } } as unknown as HostContext
  const reach = () => reachForge(context, { projectLocation: { kind: 'posix', path } })
  const forge = await reach()
  const asked = forge.query(
    'query { repository { id } }',
    {},
    z.object({ repository: z.object({ id: z.string() }) }),
  )
  expect(await asked).toEqual({ repository: { id: 'R' } })
  expect(forge.account.login).toBe('ada')
  // A forge that is reached anew must also give 'ada', this time without a query from the test.
  expect((await reach()).account.login).toBe('ada')
})

it('requests a missing repository only once, even if several branches track it', async () => {
  const { path: folder } = testFolder()
  const { path, git } = testRepository({ 'README.md': 'Bread' })
  git('remote', 'add', 'origin', 'https://github.com/team/bakery.git')
  git('remote', 'add', 'eve', 'https://github.com/eve/gone.git')
  // Both branches track a remote for the same repository, which could lead to two requests.
  for (const branch of ['one', 'two']) {
    git('branch', branch)
    git('config', `branch.${branch}.remote`, 'eve')
    git('config', `branch.${branch}.merge`, `refs/heads/${branch}`)
  }
  const hidden =
    '{"data":{"repository":null},"errors":[{"type":"NOT_FOUND","path":["repository"],"message":""}]}'
  // Appends the standard input of each request to `asked`, to be counted below. The answer is "not
  // found" for team/bakery too, not just for the repository that the branches track.
  const script = `#!/bin/sh
case "$1 $2" in
  "config get") echo grace ;;
  "auth status") echo '  ✓ Logged in to github.com account grace (keyring)' ;;
  *) { cat; echo; } >>'${folder}/asked'; printf 'HTTP/2.0 200 OK\\r\\n\\r\\n%s' '${hidden}'; exit 1 ;;
esac
`
  writeFileSync(join(folder, 'gh'), script, { mode: 0o755 })
  const context = { agentPath: folder, catalog: { projects: () => [] } } as unknown as HostContext
  // Reaches the forge twice, so that a repeated request in the second call would show as well.
  for (const _look of ['first', 'next'])
    await reachForge(context, { projectLocation: { kind: 'posix', path }, forgeRepository: 'team/bakery' })
  // The quotes match the whole name as a JSON string. A single match has to cover two branches and
  // two calls.
  expect(readFileSync(join(folder, 'asked'), 'utf8').match(/"gone"/g)).toHaveLength(1)
})

// The first column only completes the test's name. The second is both the address that git can
// reach and the one expected in the clone.
it.each([
  ['the SSH key works', 'git@github.com:team/shop.git'],
  ['no SSH key works', 'https://github.com/team/shop.git'],
])('if `gh` prefers SSH and %s, clones from %s', async (_name, origin) => {
  const { path: folder } = testFolder()
  // Matches the end of the arguments. The preferred protocol is 'ssh' in both cases, so they
  // differ only in the address that works.
  const script = `#!/bin/sh\ncase "$*" in *git_protocol) echo ssh ;; *user) echo ada ;; *) echo '✓ Logged in to github.com account ada' ;; esac\n`
  writeFileSync(join(folder, 'gh'), script, { mode: 0o755 })
  const gitConfig = join(folder, 'gitconfig')
  const { path: source } = testRepository({ 'README.md': 'Bread' })
  // Only `origin` leads to the local repository. With `sshCommand = false`, git runs the command
  // `false` in place of SSH, so an SSH address that isn't redirected fails at once. In the second
  // case, that leaves HTTPS.
  writeFileSync(gitConfig, `[url "${source}"]\n  insteadOf = ${origin}\n[core]\n  sshCommand = false\n`)
  vi.stubEnv('GIT_CONFIG_GLOBAL', gitConfig)
  const host = await startTestHost({ agentPath: folder })
  onTestFinished(() => host.stop().then(() => void vi.unstubAllEnvs()))
  const account = { host: 'github.com', login: 'ada' }
  const from = { kind: 'github', account, nameWithOwner: 'team/shop' }
  await host.client.post('/api/projects/command', {
    kind: 'clone',
    parentPath: folder,
    name: 'shop',
    source: from,
  })
  // The configuration keeps the address from before the redirection, and so shows which one was
  // used.
  expect(testFolder(join(folder, 'shop')).git('config', 'remote.origin.url').trim()).toBe(origin)
})

it('lists no pull requests for a project without a repository, remote or folder, or on another forge', async () => {
  const host = await startTestHost()
  onTestFinished(() => host.stop())
  const folder = testFolder()
  const [local, elsewhere] = [testRepository({ a: '' }), testRepository({ a: '' })]
  elsewhere.git('remote', 'add', 'origin', 'https://gitlab.com/team/shop.git')
  // In order: a folder without a repository, a repository without a remote, one on another forge,
  // and a path that doesn't exist. Each has to give an empty list, not an error.
  for (const path of [folder.path, local.path, elsewhere.path, join(folder.path, 'gone')]) {
    const projectLocation = { kind: 'posix', path }
    expect(await host.client.call('ghListPullRequests', { projectLocation })).toEqual({ pullRequests: [] })
  }
})
