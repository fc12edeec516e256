import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { startHostProcess } from '../testing/startHostProcess.ts'
import { createTestClient } from '../testing/testClient.ts'
import { testFolder, testRepository } from './testRepository.ts'

it.runIf(process.platform !== 'win32')('ends read-only Git commands when the host is killed', async () => {
  const { location: projectLocation, git } = testRepository({ a: '1' })
  git('update-ref', 'refs/remotes/origin/HEAD', 'HEAD')
  git('branch', 'side', git('commit-tree', 'HEAD^{tree}', '-p', 'HEAD', '-m', 'more').trim())
  const { path, read } = testFolder()
  // Simulates a repository in which these commands take hours.
  const commands = ['status', 'cherry']
  const slow = commands
    .map((name) => `case "$*" in *" ${name} "*) echo $$ >'${path}/${name}'; exec sleep 600;; esac`)
    .join('\n')
  const script = `#!/bin/sh\n${slow}\nPATH='${process.env.PATH}' exec git "$@"\n`
  writeFileSync(join(path, 'git'), script, { mode: 0o755 })
  const dataDir = testFolder().path
  const env = { ...process.env, HOME: dataDir, PATH: `${path}:${process.env.PATH}` }
  const host = await startHostProcess(dataDir, env)
  const client = await createTestClient(host.address, host.credential)
  const lost = Promise.allSettled([
    client.call('getGitStatus', { projectLocation }),
    client.call('gitDeleteBranch', { projectLocation, branch: 'side', force: false }),
  ])
  const pids = () => commands.map((name) => Number(read(name)))
  await expect.poll(() => pids().every((pid) => pid > 0), { timeout: 30_000 }).toBe(true)
  // Once the host answers another request, it has noted the programs that it just started.
  await client.call('gitListWorktrees', { projectLocation })
  await host.kill()
  await lost
  for (const pid of pids())
    await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'), { timeout: 30_000 })
})
