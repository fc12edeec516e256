/*
 * Records what `generatePrSummary` puts in its prompt when the remotes' main branches point to
 * different commits. The repository is built step by step, and each `update-ref` pins a branch to
 * whatever `HEAD` is then, so the order of commits and refs is the test case itself. `askOnce` is
 * mocked, so no agent runs and the prompt is read from the mock's call.
 */
import { expect, it, vi } from 'vitest'
import { SCOPES } from '../../renderer/contracts/wire/scopes.ts'
import { testRepository } from '../git/testRepository.ts'
import type { HostContext } from '../hostContext.ts'
import type { AgentRegistry } from './agentRegistry.ts'
import { askOnce } from './askOnce.ts'
import { createWritingProcedures } from './writingProcedures.ts'

vi.mock('./askOnce.ts')

it.each([
  ["the user's last pull", ['origin']],
  ["the last update of the user's fork", ['origin', 'upstream']],
])('describes a pull request without the commits that others made since %s', async (_when, remotes) => {
  const { location: projectLocation, git } = testRepository({ a: '1' })
  for (const remote of remotes) {
    git('remote', 'add', remote, '/nowhere')
    // Sets the remote-tracking branch directly, as a fetch would, so the remote's address needn't
    // exist.
    git('update-ref', `refs/remotes/${remote}/main`, 'HEAD')
  }
  git('switch', '--quiet', '--create', 'fix')
  git('commit', '--quiet', '--allow-empty', '--message=Theirs')
  // With two remotes, only `upstream` gets this commit. `origin` stays one behind, like a stale
  // fork.
  git('update-ref', `refs/remotes/${remotes.at(-1)}/main`, 'HEAD')
  git('commit', '--quiet', '--allow-empty', '--message=Mine')
  // The user has already pushed the commit to the main branches of these remotes, to try it out. It must
  // still be described as a part of the pull request.
  for (const [remote, url] of Object.entries({
    app: 'https://apps.example/team/shop.git',
    fork: '/nowhere',
  })) {
    git('remote', 'add', remote, url)
    git('update-ref', `refs/remotes/${remote}/main`, 'HEAD')
  }
  git('commit', '--quiet', '--allow-empty', '--message=Mine too')
  git('update-ref', 'refs/remotes/fork/main', 'HEAD')
  const host = {
    settings: { read: () => ({ hostResourceAdmission: { maxActiveGenerationHelpers: 0 } }) },
    catalog: { projects: () => [] },
  } as unknown as HostContext
  const procedures = createWritingProcedures(host, { require: () => ({}) } as unknown as AgentRegistry)
  const ask = vi.mocked(askOnce).mockResolvedValue('Title')
  const session = { id: 'desktop', scopes: SCOPES, expiresAt: Infinity }
  await procedures
    .find(({ name }) => name === 'generatePrSummary')!
    .handle(
      { projectLocation, branch: 'fix', baseBranch: 'main', agentKind: 'any', selection: { model: 'm' } },
      { session, signal: new AbortController().signal },
    )
  // The log runs from new to old, so `Theirs` would follow `Mine` and break the match at the end.
  // The commits are empty, so no diff comes after them.
  expect(ask.mock.calls[0]![0].prompt).toMatch(/\n\nMine too\s+Mine\s+$/)
})
