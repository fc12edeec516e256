import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { startHostProcess } from '../testing/startHostProcess.ts'
import { createTestClient } from '../testing/testClient.ts'
import { testFolder, testRepository } from './testRepository.ts'

it.runIf(process.platform !== 'win32')(
  'ends Git processes that only read when the host is killed',
  async () => {
    const { location: projectLocation } = testRepository({ a: '1' })
    const { path, read } = testFolder()
    // Simulates a repository in which reading the status takes hours.
    const slow = `case "$*" in *" status "*) echo $$ >'${path}/pid'; exec sleep 600;; esac`
    const script = `#!/bin/sh\n${slow}\nPATH='${process.env.PATH}' exec git "$@"\n`
    writeFileSync(join(path, 'git'), script, { mode: 0o755 })
    const dataDir = testFolder().path
    const env = { ...process.env, HOME: dataDir, PATH: `${path}:${process.env.PATH}` }
    const host = await startHostProcess(dataDir, env)
    const client = await createTestClient(host.address, host.credential)
    const lost = client.call('getGitStatus', { projectLocation }).catch(() => undefined)
    await expect.poll(() => Number(read('pid')), { timeout: 30_000 }).toBeGreaterThan(0)
    // Once the host answers another request, it has noted the program that it just started.
    await client.call('gitListWorktrees', { projectLocation })
    await host.kill()
    await lost
    const isAlive = () => process.kill(Number(read('pid')), 0)
    await vi.waitFor(() => expect(isAlive).toThrow('ESRCH'), { timeout: 10_000 })
  },
)
