import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { testFolder } from '../git/testRepository.ts'
import { startTestHost } from '../testing/startTestHost.ts'
import { makeTaskFolder } from './taskFolders.ts'

it('probes agents in a private folder with its own repository', async () => {
  const { path: root, write, git } = testFolder()
  const [dataDir, log] = [join(root, 'data'), join(root, 'log')]
  // The data can be inside a repository, such as a home folder that is kept in Git.
  git('init')
  const left = await makeTaskFolder({ dataDir })
  mkdirSync(join(root, 'bin'))
  const program = `#!/bin/sh\n(pwd; git rev-parse --show-toplevel) >> '${log}'\n`
  writeFileSync(join(root, 'bin', 'gemini'), program, { mode: 0o755 })
  write({ log: '' })
  const host = await startTestHost({ agentPath: join(root, 'bin'), dataDir })
  onTestFinished(() => host.stop())
  await expect.poll(() => readFileSync(log, 'utf8').trim().split('\n')).toHaveLength(2)
  const [cwd = '', repository] = readFileSync(log, 'utf8').trim().split('\n')
  expect(dirname(cwd)).toBe(repository)
  expect(repository).toBe(join(dataDir, 'tasks'))
  expect(statSync(repository!).mode & 0o077).toBe(0)
  expect(existsSync(left)).toBe(false)
})
