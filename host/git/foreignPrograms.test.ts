import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, onTestFinished } from 'vitest'
import { runGit } from './git.ts'
import { listPrograms } from './repositoryPrograms.ts'
import { hostForFolders, testRepository } from './testRepository.ts'

const { call } = hostForFolders()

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

describe("a repository's own settings", () => {
  it('start no filter before the user allows it, and never lose what it would have done', async () => {
    const inner = testRepository({ a: '1' })
    const outer = testRepository({ f: 'old', '.gitattributes': '* filter=a=b.c\n' })
    const mark = join(outer.path, '..', `filtered-${process.pid}`)
    onTestFinished(() => rmSync(mark, { force: true }))
    outer.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', inner.path, 'sub')
    outer.git('commit', '--quiet', '-m', 'With a submodule')
    const program = `touch ${mark}; tr a-z A-Z`
    for (const folder of ['.', 'sub']) {
      outer.git('-C', folder, 'config', 'filter.a=b.c.clean', program)
      outer.git('-C', folder, 'config', 'filter.a=b.c.required', 'true')
    }
    outer.write({ f: 'new', 'sub/.gitattributes': '* filter=a=b.c\n', 'sub/a': '2' })
    const projectLocation = outer.location

    expect(await call('getGitStatus', { projectLocation })).toMatchObject({
      unallowedPrograms: [program, program],
    })
    await call('getGitDiff', { projectLocation, filePath: 'f', staged: false })
    await expect(call('gitStageAll', { projectLocation })).rejects.toMatchObject({
      code: 'repository_programs_held',
    })
    expect(existsSync(mark)).toBe(false)

    await call('gitAllowPrograms', { projectLocation, programs: [program] })
    await call('gitStageAll', { projectLocation })
    expect(outer.git('show', ':f')).toBe('NEW')
    expect(await call('getGitStatus', { projectLocation })).not.toHaveProperty('unallowedPrograms')
  })

  it.each([
    ['filter.x.process', 'p', 'p'],
    ['core.sshcommand', 'ssh -i key', 'ssh -i key'],
    ['credential.https://a.example.helper', '!f', '!f'],
    ['credential.helper', 'store; f', 'store; f'],
    ['credential.helper', 'cache --timeout=9', undefined],
    ['submodule.a.update', '!f', 'f'],
    ['submodule.a.update', 'merge', undefined],
    ['remote.o.url', 'ext::sh -c f', 'sh -c f'],
    ['remote.o.url', 'https://a.example/ext::', undefined],
    ['url.ext::sh -c f.insteadof', 'a', 'sh -c f'],
  ])('name a program by %s = %s: %s', (key, value, command) => {
    const printed = `global\0${key}\n${value}\0local\0core.bare\0local\0${key}\n${value}\0`
    expect(listPrograms(printed).map((program) => program.command)).toEqual(command ? [command] : [])
  })
})
