import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { runGit } from './git.ts'
import { testRepository } from './testRepository.ts'

it('starts no program of a repository that somebody only looks at', async () => {
  const inner = testRepository({ a: '1' })
  const outer = testRepository({ f: 'old' })
  const mark = join(outer.path, '..', `ran-${process.pid}`)
  onTestFinished(() => rmSync(mark, { force: true }))
  const program = `touch ${mark}; false`
  outer.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', inner.path, 'sub')
  outer.git('commit', '--quiet', '-m', 'With a submodule')
  outer.git('-C', 'sub', 'config', 'diff.external', program)
  outer.git('config', 'diff.submodule', 'diff')
  outer.write({ 'sub/a': '2' })
  outer.git('-C', 'sub', '-c', 'user.name=a', '-c', 'user.email=a@a', 'commit', '--quiet', '-am', 'x')
  // A partial clone asks its remote for what it lacks.
  outer.git('remote', 'add', 'origin', inner.path)
  for (const [key, value] of [
    ['core.repositoryformatversion', '1'],
    ['extensions.partialClone', 'origin'],
    ['remote.origin.promisor', 'true'],
    ['remote.origin.uploadpack', program],
  ])
    outer.git('config', key!, value!)
  const blob = outer.git('rev-parse', 'HEAD:f').trim()
  rmSync(join(outer.path, '.git', 'objects', blob.slice(0, 2), blob.slice(2)), { force: true })
  outer.write({ f: 'new' })

  const diffs = await runGit(outer.path, ['diff'])
  expect(diffs.errors).toContain('name a program')
  await runGit(outer.path, ['diff', '--', 'sub'])
  await runGit(outer.path, ['status'])
  expect(existsSync(mark)).toBe(false)
  // Without one it is fetched as ever.
  outer.git('config', '--unset', 'remote.origin.uploadpack')
  expect((await runGit(outer.path, ['diff'])).errors).toContain('remote')
})
