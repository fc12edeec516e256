import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import { testFolder, testRepository } from '../git/testRepository.ts'
import type { HostContext } from '../hostContext.ts'
import { startTestHost } from '../testing/startTestHost.ts'
import { reachForge } from './reachForge.ts'

it('asks about a clone, and its worktrees, as the account that was chosen for it', async () => {
  const { path: folder } = testFolder()
  const status = ['grace (keyring)\n  - Active account: true', 'ada (keyring)\n  - Active account: false']
  const lines = status.map((account) => `  ✓ Logged in to github.com account ${account}`).join('\n')
  const script = `#!/bin/sh\ncase "$1 $2" in "config get") echo grace ;; "auth token") echo x ;; *) echo '${lines}' ;; esac\n`
  writeFileSync(join(folder, 'gh'), script, { mode: 0o755 })
  const gitConfig = join(folder, 'gitconfig')
  const { path: source } = testRepository({ 'README.md': 'Bread' })
  writeFileSync(gitConfig, `[url "${source}"]\n  insteadOf = https://github.com/team/shop.git\n`)
  vi.stubEnv('GIT_CONFIG_GLOBAL', gitConfig)
  const host = await startTestHost({ agentPath: folder })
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
  testFolder(join(folder, 'ada')).git('worktree', 'add', '--quiet', worktree)
  const context = { agentPath: folder, catalog: { projects: () => [project] } } as unknown as HostContext
  for (const path of [join(folder, 'ada'), worktree]) {
    const { account } = await reachForge(context, { projectLocation: { kind: 'posix', path } })
    expect(account.login).toBe('ada')
  }
})
