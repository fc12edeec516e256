import { chmodSync, renameSync, rmSync, symlinkSync, unlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { ERROR_DETAILS_SEPARATOR } from '../../renderer/contracts/wire/names.ts'
import { addedFileDiff } from './addedFileDiff.ts'
import { commit } from './commit.ts'
import { readStatus } from './readStatus.ts'
import { hostForFolders, testFolder, testRepository, type TestFolder } from './testRepository.ts'

const { call } = hostForFolders()

/** Describes each change in a short text: its status letters, path and line counts. */
async function status(folder: TestFolder) {
  const {
    staged,
    unstaged,
    conflictFiles = [],
  } = await call('getGitStatus', { projectLocation: folder.location })
  const describeChange = ({
    path,
    oldPath,
    status: letter,
    insertions,
    deletions,
  }: (typeof staged)[number]) =>
    `${letter} ${oldPath ? `${oldPath} > ` : ''}${path} +${insertions} -${deletions}`
  return {
    staged: staged.map(describeChange),
    unstaged: unstaged.map(describeChange),
    conflicts: conflictFiles.map(({ path }) => path),
  }
}

const NASTY = [
  'with space',
  'quo"te',
  '[id]',
  '-rf',
  ':(top)x',
  'new\nline',
  'grün 🌱',
  'back\\slash',
  "it's",
  'tab\t',
]

describe('status', () => {
  it('lists every change by its path relative to the requested folder', async () => {
    const folder = testRepository({
      'app/old name': 'a\nb\nc\nd\n',
      'app/gone': 'x\n',
      'app/kept': 'x\n',
      outside: 'x',
    })
    folder.git('mv', 'app/old name', 'app/new [name]')
    unlinkSync(join(folder.path, 'app/gone'))
    folder.write({
      'app/kept': 'x\ny',
      'app/new folder/one': '1\n',
      'app/new folder/two': '1\n2',
      outside: 'y',
    })
    const app = testFolder(join(folder.path, 'app'))
    expect(await status(app)).toEqual({
      staged: ['R old name > new [name] +0 -0'],
      unstaged: ['D gone +0 -1', 'M kept +1 -0', '? new folder/one +1 -0', '? new folder/two +2 -0'],
      conflicts: [],
    })
  })

  it('returns the same changes in a summary as in a full status, except for line counts', async () => {
    const text = Array.from({ length: 20 }, (_, line) => `line ${line}\n`).join('')
    const files = {
      'old name': text,
      gone: 'x\n',
      both: 'x\n',
      link: 'x\n',
      'app/ä "b"': 'x\n',
      fight: 'x\n',
    }
    const folder = testRepository({ ...files, 'app/from': `${text}!` })
    folder.git('checkout', '--quiet', '-b', 'other')
    folder.write({ fight: 'theirs\n' })
    folder.git('commit', '--quiet', '--all', '--message=theirs')
    folder.git('checkout', '--quiet', 'main')
    folder.write({ fight: 'ours\n' })
    folder.git('commit', '--quiet', '--all', '--message=ours')
    expect(() => folder.git('merge', 'other')).toThrow()
    folder.git('mv', 'old name', 'new name')
    folder.git('mv', 'app/from', 'to')
    folder.write({ both: 'y\n' })
    folder.git('add', 'both')
    folder.write({
      both: 'z\n',
      'app/ä "b"': 'y\n',
      'app/new/one': '1',
      'new name': `${text}more\n`,
      meant: '',
    })
    folder.git('add', '--intent-to-add', 'meant')
    folder.git('rm', '--quiet', 'gone')
    folder.git('init', '--quiet', 'app/inner')
    rmSync(join(folder.path, 'link'))
    symlinkSync('both', join(folder.path, 'link'))
    for (const place of [folder, testFolder(join(folder.path, 'app'))]) {
      const read = (detail: 'full' | 'summary') =>
        call('getGitStatus', { projectLocation: place.location, detail })
      const full = JSON.stringify(await read('full')).replace(/("\w*(?:insertions|deletions)"):\d+/gi, '$1:0')
      expect(await read('summary')).toEqual({ ...JSON.parse(full), detail: 'summary' })
    }
  })

  it('lists a staged file even if it is unstaged before its lines are counted', async () => {
    const folder = testRepository({ a: '1\n' })
    folder.write({ a: '2\n' })
    folder.git('add', 'a')
    // Git has listed the changes when it reports the ignored files.
    const { staged, unstaged } = await readStatus(folder.path, {
      tellIgnored: () => folder.git('reset', 'a'),
    })
    expect([...staged, ...unstaged]).toMatchObject([{ path: 'a', staged: true }])
  })

  it('returns the same line counts whether or not it reuses an earlier status', async () => {
    const text = 'a\nb\nc\nd\ne\nf\n'
    const folder = testRepository({ again: 'x\n', back: 'x\n', taken: 'x\n', next: 'x\n', 'app/old': text })
    folder.write({ again: 'y\n', back: 'y\n', taken: 'y\n', new: 'y\n' })
    const earlier = await readStatus(folder.path)
    folder.write({ again: 'x\ny\nz\n', back: 'x\n', next: '', taken: 'y\nz\n' })
    folder.git('mv', 'app/old', 'app/moved')
    folder.git('add', 'taken', 'new')
    folder.write({ taken: 'z\n', 'app/moved': `${text}g\n` })
    const status = await readStatus(folder.path, { earlier })
    expect(status).toEqual(await readStatus(folder.path))
    expect([status.totalInsertions, status.totalDeletions]).toEqual([6, 3])
  })

  it("reports how far the branch is ahead, and hides the password in its remote's URL", async () => {
    const folder = testRepository({ a: '1' })
    folder.git('remote', 'add', 'origin', 'https://me:secret@github.com/owner/repo.git')
    folder.git('update-ref', 'refs/remotes/origin/main', 'HEAD')
    folder.git('branch', '--set-upstream-to=origin/main')
    folder.git('commit', '--quiet', '--allow-empty', '--message=second')
    const entry = await call('getGitStatus', { projectLocation: folder.location, detail: 'summary' })
    expect(entry).toMatchObject({
      branch: 'main',
      tracking: 'origin/main',
      ahead: 1,
      behind: 0,
      hasRemote: true,
      remoteInfo: { url: 'https://github.com/owner/repo', platform: 'github', owner: 'owner', repo: 'repo' },
    })
    // After the tracked remote branch was deleted, the status must not name it any more.
    folder.git('update-ref', '-d', 'refs/remotes/origin/main')
    expect(await call('getGitStatus', { projectLocation: folder.location })).toMatchObject({
      tracking: '',
      ahead: 0,
    })
  })

  it('reports that a folder is not a repository', async () => {
    const folder = testFolder()
    expect(await call('getGitStatus', { projectLocation: folder.location })).toMatchObject({
      isRepo: false,
      staged: [],
    })
    await expect(
      call('gitListBranches', { projectLocation: folder.location, includeRemote: true }),
    ).rejects.toMatchObject({
      code: 'not_a_repository',
    })
  })
})

describe('staging and reverting', () => {
  it('works before the first commit', async () => {
    const folder = testRepository()
    const projectLocation = folder.location
    folder.write({ one: '1\n', two: '2\n' })
    await call('gitStageAll', { projectLocation })
    await call('gitUnstage', { projectLocation, filePath: 'one' })
    expect(await status(folder)).toMatchObject({ staged: ['A two +1 -0'], unstaged: ['? one +1 -0'] })
    await call('gitRevertAll', { projectLocation })
    await call('gitUnstageAll', { projectLocation })
    expect(await status(folder)).toMatchObject({ staged: [], unstaged: ['? two +1 -0'] })
  })

  it('refuses to revert or commit changes inside a submodule, and says why', async () => {
    const inner = testRepository({ a: '1' })
    const folder = testRepository({ b: '1' })
    const projectLocation = folder.location
    folder.git('-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', inner.path, 'inner')
    folder.git('commit', '--quiet', '--message=x')
    folder.write({ 'inner/a': '2' })
    const [changed] = (await call('getGitStatus', { projectLocation })).unstaged
    expect(changed).toMatchObject({ path: 'inner', hasOnlyOwnChanges: true, isRepository: true })
    await expect(call('gitRevert', { projectLocation, filePath: 'inner' })).rejects.toThrow(
      /separate repository/,
    )
    await expect(call('gitCommit', { projectLocation, message: 'x', addAll: true })).rejects.toThrow(
      /submodule/,
    )
    folder.write({ b: '2' })
    await call('gitRevertAll', { projectLocation })
    expect([folder.read('b'), folder.read('inner/a')]).toEqual(['1', '2'])
    // A new commit in the submodule is a change that can be committed in the outer repository.
    const { git: gitInside } = testFolder(join(folder.path, 'inner'))
    const moveOn = async () => {
      const identity = ['-c', 'user.name=x', '-c', 'user.email=x']
      gitInside(...identity, 'commit', '--quiet', '--allow-empty', '--message=x')
      return (await call('getGitStatus', { projectLocation })).unstaged[0]
    }
    const moved = await moveOn()
    expect(moved).toMatchObject({ path: 'inner', isRepository: true })
    expect(moved).not.toHaveProperty('hasOnlyOwnChanges')
    // The revision changes with another commit, so that windows load the diff again.
    expect((await moveOn())?.revision).not.toBe(moved?.revision)
    rmSync(join(folder.path, 'inner'), { recursive: true })
    await call('gitRevert', { projectLocation, filePath: 'inner' })
    expect(folder.git('status', '--porcelain')).toBe('')
  })

  it('lists a changed submodule only once, even among very many conflicts', async () => {
    const inner = testRepository({ a: '1' })
    const names = Array.from({ length: 90 }, (_one, index) => `${index}`.padEnd(200, 'x'))
    const withAll = (content: string) => Object.fromEntries(names.map((name) => [name, content]))
    const folder = testRepository(withAll('1'))
    const commitAll = () => folder.git('commit', '--quiet', '--all', '--message=x')
    folder.git('-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', inner.path, 'inner')
    commitAll()
    folder.git('switch', '--quiet', '--create', 'other')
    folder.write(withAll('2'))
    commitAll()
    folder.git('switch', '--quiet', '-')
    folder.write(withAll('3'))
    commitAll()
    expect(() => folder.git('merge', 'other')).toThrow()
    folder.write({ 'inner/a': '2' })
    const { conflicts, unstaged } = await status(folder)
    expect([conflicts.length, unstaged]).toEqual([names.length, ['M inner +0 -0']])
  })

  it('says that there is nothing to commit if a submodule has only new files', async () => {
    const inner = testRepository({ a: '1' })
    const folder = testRepository({ 'part/b': '1' })
    const projectLocation = folder.location
    folder.git('-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', inner.path, 'inner')
    folder.git('commit', '--quiet', '--message=x')
    folder.write({ 'inner/new': '1' })
    expect(await call('getGitStatus', { projectLocation })).toMatchObject({
      unstaged: [{ path: 'inner', status: 'M', hasOnlyNewFiles: true }],
    })
    const { diff } = await call('getGitDiff', { projectLocation, filePath: 'inner', staged: false })
    expect(diff).toMatch(/-dirty\n$/)
    expect(await call('getGitDiffBatch', { projectLocation, untrackedPaths: [] })).toMatchObject({
      unstaged: { inner: diff },
    })

    const commitHere = (place = projectLocation, shown?: string[]) =>
      call('gitCommit', { projectLocation: place, message: 'x', addAll: true, ...(shown && { shown }) })
    await expect(commitHere()).rejects.toThrow('There is nothing to commit.')
    folder.write({ 'inner/a': '2' })
    await expect(commitHere()).rejects.toThrow(/submodule/)
    await expect(commitHere(projectLocation, ['part/b'])).rejects.toThrow('There is nothing to commit.')
    const part = testFolder(join(folder.path, 'part'))
    await expect(commitHere(part.location)).rejects.toThrow('There is nothing to commit.')
    part.git('clone', '--quiet', inner.path, 'clone')
    await expect(commitHere()).rejects.toThrow('"part/clone" is ignored or a separate repository')
  })

  it.each(NASTY)('stages, unstages and reverts only the file named %j', async (name) => {
    // Git must not treat `[id]` as a pattern, which would also match `i`.
    const folder = testRepository({ [name]: 'old\n', i: 'old\n' })
    const projectLocation = folder.location
    const file = { projectLocation, filePath: name }
    folder.write({ [name]: 'new\n', i: 'new\n' })
    await call('gitStage', file)
    expect(await status(folder)).toMatchObject({ staged: [`M ${name} +1 -1`], unstaged: ['M i +1 -1'] })
    await call('gitUnstage', file)
    await call('gitRevert', file)
    expect(await status(folder)).toMatchObject({ staged: [], unstaged: ['M i +1 -1'] })

    folder.git('--literal-pathspecs', 'rm', '--quiet', '--cached', '--', name, 'i')
    folder.git('commit', '--quiet', '--message=second')
    await call('gitRevert', file)
    expect(folder.read(name)).toBeUndefined()
    expect(folder.read('i')).toBe('new\n')
  })

  it('discards nothing if a file has changed since the user saw it', async () => {
    const folder = testRepository({ a: '1', b: '1' })
    const projectLocation = folder.location
    folder.write({ a: '2', b: '2' })
    const { unstaged } = await call('getGitStatus', { projectLocation })
    const revisions = Object.fromEntries(unstaged.map(({ path, revision = '' }) => [path, revision]))
    folder.write({ a: 'written by an agent' })
    const refused = { code: 'changed_meanwhile' }
    const all = { projectLocation, shown: ['a', 'b'], revisions }
    await expect(call('gitRevertAll', all)).rejects.toMatchObject(refused)
    const one = { projectLocation, filePath: 'a', revisions: { a: revisions.a! } }
    await expect(call('gitRevert', one)).rejects.toMatchObject(refused)
    expect([folder.read('a'), folder.read('b')]).toEqual(['written by an agent', '2'])
    // The second request is a repetition, as after a lost connection.
    for (let time = 0; time < 2; time += 1)
      await call('gitRevert', { projectLocation, filePath: 'b', revisions: { b: revisions.b! } })
    expect(folder.read('b')).toBe('1')
  })

  it.each([
    ['a folder', 'conf', 'conf/new', 'conf'],
    ['a folder with ignored files', 'conf', 'conf/.env', 'conf'],
    ['a file', 'conf/old', 'conf', 'conf'],
  ])('refuses to restore a deleted file that %s has replaced', async (_what, deleted, added, inTheWay) => {
    const folder = testRepository({ [deleted]: 'old', '.gitignore': '.env', other: 'old' })
    rmSync(join(folder.path, 'conf'), { recursive: true })
    folder.write({ [added]: 'mine', other: 'new' })
    const projectLocation = folder.location
    const refused = expect.stringContaining(`first:\n${inTheWay}`) as string
    await expect(call('gitRevert', { projectLocation, filePath: deleted })).rejects.toMatchObject({
      message: refused,
    })
    expect(folder.read(added)).toBe('mine')
    // Discarding all changes only deletes files that the status lists.
    const all = call('gitRevertAll', { projectLocation })
    if (added.endsWith('.env')) await expect(all).rejects.toMatchObject({ message: refused })
    else await all
    expect([folder.read('other'), folder.read('conf/.env')]).toEqual([
      'old',
      added.endsWith('.env') ? 'mine' : undefined,
    ])
  })

  it('deletes a new file added with --intent-to-add when it is reverted', async () => {
    const folder = testRepository({ a: '1' })
    const projectLocation = folder.location
    for (const name of ['gitRevert', 'gitRevertAll'] as const) {
      folder.write({ 'in/new': 'x' })
      folder.git('add', '--intent-to-add', 'in/new')
      await call(name, { projectLocation, filePath: 'in/new' })
      expect(folder.read('in/new')).toBeUndefined()
      expect(folder.git('status', '--porcelain')).toBe('')
    }
    // Git takes this for a renamed file.
    renameSync(join(folder.path, 'a'), join(folder.path, 'b'))
    folder.git('add', '--intent-to-add', 'b')
    await call('gitRevertAll', { projectLocation, shown: ['a', 'b'] })
    expect(folder.git('status', '--porcelain')).toBe('')
  })

  it('commits new files outside a sparse checkout, and deletes no others there', async () => {
    const folder = testRepository({ 'shop/a': '1', 'docs/a': '1' })
    const projectLocation = folder.location
    folder.git('sparse-checkout', 'set', 'shop')
    folder.write({ 'docs/one': '1' })
    await call('gitStage', { projectLocation, filePath: 'docs/one' })
    for (const shown of [undefined, ['docs/two', 'shop/a']]) {
      folder.write({ 'docs/two': String(shown), 'shop/a': String(shown) })
      await call('gitCommit', { projectLocation, message: 'x', addAll: true, shown })
    }
    expect(folder.git('status', '--porcelain')).toBe('')
    expect(folder.git('ls-tree', '-r', '--name-only', 'HEAD')).toBe('docs/a\ndocs/one\ndocs/two\nshop/a\n')

    folder.git('switch', '--quiet', '--create', 'other', 'HEAD~1')
    folder.write({ 'docs/two': 'theirs' })
    await call('gitCommit', { projectLocation, message: 'x', addAll: true, shown: ['docs/two'] })
    expect(() => folder.git('merge', 'main')).toThrow()
    folder.write({ 'docs/two': 'both' })
    await call('gitCommit', { projectLocation, message: 'x', addAll: true })
    expect(folder.git('show', 'HEAD:docs/two')).toBe('both')
  })

  it('unstages a renamed file together with the deletion of its old path', async () => {
    const folder = testRepository({ old: 'same\n' })
    folder.git('mv', 'old', 'new')
    await call('gitUnstage', { projectLocation: folder.location, filePath: 'new' })
    expect(await status(folder)).toMatchObject({ staged: [], unstaged: ['D old +0 -1', '? new +1 -0'] })
  })

  it('never reverts ignored files', async () => {
    const folder = testRepository({ '.gitignore': '.env' })
    folder.write({ '.env': 'secret', 'new/file': 'x' })
    const projectLocation = folder.location
    await expect(call('gitRevert', { projectLocation, filePath: '.env' })).rejects.toMatchObject({
      status: 409,
    })
    await call('gitRevertAll', { projectLocation })
    expect([folder.read('.env'), folder.read('new/file')]).toEqual(['secret', undefined])
  })
})

describe('diffs', () => {
  it('shows the incoming changes to a file that our branch has deleted', async () => {
    const folder = testRepository({ a: 'one\n' })
    const { location: projectLocation } = folder
    folder.git('checkout', '--quiet', '-b', 'theirs')
    folder.write({ a: 'two\n' })
    folder.git('commit', '--quiet', '--all', '--message=Theirs')
    folder.git('checkout', '--quiet', 'main')
    folder.git('rm', '--quiet', 'a')
    folder.git('commit', '--quiet', '--message=Ours')
    expect(() => folder.git('merge', '--quiet', 'theirs')).toThrow()
    const { unstaged } = await call('getGitDiffBatch', { projectLocation, untrackedPaths: [] })
    expect(unstaged.a).toContain('+two')
    expect(await call('getGitDiff', { projectLocation, filePath: 'a', staged: false })).toEqual({
      diff: unstaged.a,
    })
  })

  it('reads each file in its own encoding', async () => {
    const folder = testRepository({ old: '', new: '' })
    writeFileSync(join(folder.path, 'old'), Buffer.from('Brötchen\n', 'latin1'))
    folder.write({ new: 'Brötchen\n' })
    writeFileSync(join(folder.path, 'added'), Buffer.from('Brötchen\n', 'latin1'))
    const { unstaged } = await call('getGitDiffBatch', {
      projectLocation: folder.location,
      untrackedPaths: ['added'],
    })
    for (const name of ['old', 'new', 'added']) expect(unstaged[name]).toContain('\n+Brötchen\n')
  })

  it('returns the diff of every file, despite odd file names and Git settings', async () => {
    const files = Object.fromEntries(NASTY.map((name) => [name, `old\n`]))
    const folder = testRepository({ ...files, link: 'a file\n', moved: 'a\nb\nc\nd\ne\n', gap: 'a\n\nb' })
    folder.git('config', 'diff.noprefix', 'true')
    folder.git('config', 'diff.suppressBlankEmpty', 'true')
    folder.git('config', 'diff.external', 'false')
    folder.git('config', 'color.diff', 'always')
    for (const name of NASTY) folder.write({ [name]: `new ${name}\ndiff --git a/trap b/trap\n` })
    unlinkSync(join(folder.path, 'link'))
    symlinkSync('elsewhere', join(folder.path, 'link'))
    folder.git('mv', 'moved', 'arrived')
    folder.write({ 'untracked "file"': 'one\ntwo', gap: 'a\n\nc' })

    const projectLocation = folder.location
    const { staged, unstaged } = await call('getGitDiffBatch', {
      projectLocation,
      untrackedPaths: ['untracked "file"'],
    })
    expect(Object.keys(unstaged).sort()).toEqual([...NASTY, 'gap', 'link', 'untracked "file"'].sort())
    expect(unstaged.gap).toContain('\n a\n \n-b\n')
    for (const name of NASTY) {
      expect(unstaged[name]).toMatch(/^diff --git /)
      expect(unstaged[name]!.endsWith('+diff --git a/trap b/trap\n')).toBe(true)
      expect(await call('getGitDiff', { projectLocation, filePath: name, staged: false })).toEqual({
        diff: unstaged[name],
      })
    }
    expect(unstaged.link).toContain('+elsewhere')
    expect(staged).toEqual({ arrived: expect.stringContaining('rename from moved') as string })
    expect(await call('getGitDiff', { projectLocation, filePath: 'arrived', staged: true })).toEqual({
      diff: staged.arrived,
    })

    // The diff generated for an untracked file must equal Git's own, except for the hash.
    const comparable = (text: string) => text.replace(/^index .*\n/m, '').replace(/\t$/gm, '')
    folder.git('add', '--intent-to-add', 'untracked "file"')
    const { diff } = await call('getGitDiff', {
      projectLocation,
      filePath: 'untracked "file"',
      staged: false,
    })
    expect(comparable(diff)).toBe(unstaged['untracked "file"'])
  })

  it('returns the old and new text of a file, but of none outside the project', async () => {
    const folder = testRepository({ old: 'a\nb\nc\n' })
    folder.git('mv', 'old', 'new')
    folder.write({ new: 'a\nb\nc\nd\n' })
    const projectLocation = folder.location
    const read = (filePath: string, staged: boolean) =>
      call('getGitFileContent', { projectLocation, filePath, staged })
    expect(await read('new', true)).toEqual({ oldContent: 'a\nb\nc\n', newContent: 'a\nb\nc\n' })
    expect(await read('new', false)).toEqual({ oldContent: 'a\nb\nc\n', newContent: 'a\nb\nc\nd\n' })
    symlinkSync('/etc', join(folder.path, 'outside'))
    for (const path of ['../x', '/etc/passwd', 'outside/passwd']) {
      await expect(read(path, false)).rejects.toMatchObject({ code: 'outside_project' })
    }
  })
})

describe('commits', () => {
  it('accepts any commit message, and commits only files inside the project folder', async () => {
    const folder = testRepository({ 'app/a': '1' })
    folder.write({ 'app/a': '2', 'app/new': '1', outside: '1' })
    folder.git('config', 'commit.cleanup', 'strip')
    const projectLocation = testFolder(join(folder.path, 'app')).location
    await call('gitCommit', {
      projectLocation,
      message: '-m "x"\n\n# a heading\n$(touch oops)',
      addAll: true,
    })
    expect(folder.git('log', '-1', '--format=%B').trim()).toBe('-m "x"\n\n# a heading\n$(touch oops)')
    expect(folder.git('status', '--porcelain')).toBe('?? outside\n')
    await expect(call('gitCommit', { projectLocation, message: 'x', addAll: true })).rejects.toMatchObject({
      code: 'nothing_to_commit',
    })
  })

  it('keeps special characters in a message if Git is set to another encoding', async () => {
    const folder = testRepository({ a: '1' })
    const { location: projectLocation } = folder
    for (const setting of ['commitEncoding', 'logOutputEncoding'])
      folder.git('config', `i18n.${setting}`, 'ISO-8859-1')
    folder.write({ a: '2' })
    const { commit } = await call('gitCommit', { projectLocation, message: 'Brötchen', addAll: true })
    const utf8 = ['-c', 'i18n.logOutputEncoding=UTF-8']
    expect(folder.git(...utf8, 'log', '-1', '--format=%s')).toBe('Brötchen\n')
    expect(commit?.subject).toBe('Brötchen')
  })

  it('leaves out files that are staged outside the project folder', async () => {
    const folder = testRepository({ 'app/a': '1', 'app/b': '1', b: '1', c: '1' })
    folder.write({ 'app/a': '2', 'app/b': '2', b: '2', new: 'new' })
    folder.git('mv', 'c', 'app/c')
    folder.git('add', 'app/a', 'b', 'new')
    folder.write({ 'app/a': '3' })
    const projectLocation = testFolder(join(folder.path, 'app')).location
    await call('gitCommit', { projectLocation, message: 'x', addAll: false })
    expect(folder.git('show', '--format=', '--name-status')).toBe('M\tapp/a\nA\tapp/c\n')
    expect(folder.git('status', '--porcelain')).toBe(' M app/a\n M app/b\nM  b\nD  c\nA  new\n')
    await expect(call('gitCommit', { projectLocation, message: 'x', addAll: false })).rejects.toMatchObject({
      code: 'nothing_to_commit',
    })
  })

  it('commits, reverts and stages only the files that the user was shown', async () => {
    const folder = testRepository({ a: '1\n', b: '1\n', moved: 'same\n' })
    const projectLocation = folder.location
    const old = Buffer.concat([Buffer.from(folder.path), Buffer.from('/Br\xf6tchen', 'latin1')])
    folder.write({ a: '2\n', 'Körbe [1]': 'new\n' })
    writeFileSync(old, 'new\n')
    folder.git('mv', 'moved', 'b2')
    folder.git('reset', '--quiet')
    const { unstaged } = await call('getGitStatus', { projectLocation })
    const shown = unstaged.map(({ path }) => path)
    expect(shown).toEqual(['a', 'moved', 'Brötchen', 'Körbe [1]', 'b2'])

    // After the user has seen the list of changes, an agent writes more files, and one of the listed files is
    // deleted.
    folder.write({ b: '2\n', '.env': 'secret\n', staged: 'secret\n' })
    folder.git('add', 'staged')
    rmSync(join(folder.path, 'Körbe [1]'))
    await call('gitCommit', { projectLocation, message: 'x', addAll: true, shown })
    const committed = folder.git('show', '--format=', '--name-only', '--no-renames', '-z').split('\0')
    expect(committed.filter(Boolean)).toEqual(['Br\ufffdtchen', 'a', 'b2', 'moved'])
    expect(folder.git('status', '--porcelain')).toBe(' M b\nA  staged\n?? .env\n')

    await call('gitRevertAll', { projectLocation, shown: ['b'] })
    await call('gitStageAll', { projectLocation, shown: ['b'] })
    expect(folder.git('status', '--porcelain')).toBe('A  staged\n?? .env\n')
  })

  it('leaves out a repository that was cloned into the folder, until the user stages it by name', async () => {
    const folder = testRepository({ a: '1' })
    const projectLocation = folder.location
    folder.git('clone', '--quiet', '.', 'lib [1]')
    folder.git('init', '--quiet', 'without a commit')
    folder.write({ a: '2', 'b/new': '1' })
    await call('gitCommit', { projectLocation, message: 'x', addAll: true })
    expect(folder.git('show', '--format=', '--name-only')).toBe('a\nb/new\n')

    const shown = ['a', 'lib [1]', 'without a commit']
    folder.write({ a: '3' })
    await call('gitCommit', { projectLocation, message: 'x', addAll: true, shown })
    expect(folder.git('show', '--format=', '--name-only')).toBe('a\n')
    await expect(call('gitCommit', { projectLocation, message: 'x', addAll: true })).rejects.toThrow(
      '"lib [1]" is ignored or a separate repository',
    )
    await call('gitStage', { projectLocation, filePath: 'lib [1]' })
    expect(await status(folder)).toMatchObject({ staged: ['A lib [1] +1 -0'] })
  })

  it('names the hook that refused a commit, with its complete output', async () => {
    const folder = testRepository({ a: '1' })
    const hook = join(folder.path, '.git/hooks/pre-commit')
    // Long lines must not block the host.
    writeFileSync(hook, '#!/bin/sh\necho "line 1: missing semicolon"\nprintf %01000000d 0\nexit 1\n')
    chmodSync(hook, 0o755)
    folder.write({ a: '2' })
    const refused = call('gitCommit', { projectLocation: folder.location, message: 'x', addAll: true })
    await expect(refused).rejects.toMatchObject({
      message: `The pre-commit hook failed, so nothing was committed.${ERROR_DETAILS_SEPARATOR}line 1: missing semicolon\n${'0'.repeat(1_000_000)}`,
    })
  })

  it('keeps the staged changes as they were when a hook refuses the commit', async () => {
    const folder = testRepository()
    const { location: projectLocation } = folder
    const hook = join(folder.path, '.git/hooks/pre-commit')
    writeFileSync(hook, '#!/bin/sh\nexit 1\n', { mode: 0o755 })
    folder.write({ a: '1', b: '1' })
    folder.git('add', 'b')
    const refused = call('gitCommit', { projectLocation, message: 'x', addAll: true, requestId: 'mine' })
    await expect(refused).rejects.toThrow('The pre-commit hook failed')
    expect(folder.git('status', '--porcelain')).toBe('A  b\n?? a\n')
    // A page that was reloaded during the commit can still ask for its outcome.
    const ask = (requestId: string) => call('gitCommitOutcome', { projectLocation, requestId })
    await expect(ask('mine')).rejects.toThrow('The pre-commit hook failed')
    expect(await ask('unknown')).toEqual({})
  })

  it('finds a commit that the host began before a restart, even if a hook changed its message', async () => {
    const folder = testRepository({ a: '1' })
    const { location: projectLocation } = folder
    const after = folder.git('rev-parse', 'HEAD').trim()
    // The host finds a commit by the request's id in Git's reflog. This hook runs a reset, as lint-staged
    // does. The reset adds an entry with the same id, which must not be taken for the commit.
    const hook = '#!/bin/sh\ngit reset --quiet --soft HEAD\ntest -e ready\n'
    writeFileSync(join(folder.path, '.git/hooks/pre-commit'), hook, { mode: 0o755 })
    const rename = '#!/bin/sh\necho "SHOP-7 $(cat "$1")" >"$1"\n'
    writeFileSync(join(folder.path, '.git/hooks/commit-msg'), rename, { mode: 0o755 })
    folder.write({ a: '2' })
    const commitAs = (requestId: string) =>
      commit(folder.path, { message: 'Mend it', addAll: true, requestId })
    const ask = (requestId: string) =>
      call('gitCommitOutcome', { projectLocation, requestId, sent: { message: 'Mend it', after } })
    await expect(commitAs('refused')).rejects.toThrow()
    folder.write({ '.git/info/exclude': 'ready', ready: '' })
    await commitAs('made')
    folder.git('commit', '--quiet', '--no-verify', '--allow-empty', '--message=Mend it')
    expect(await ask('refused')).toEqual({ isMissing: true })
    const sha = folder.git('rev-parse', 'HEAD~1').trim()
    expect(await ask('made')).toEqual({ made: { commit: { sha, subject: 'SHOP-7 Mend it' } } })
  })
})

it("waits until another process releases Git's index lock", async () => {
  const folder = testRepository({ a: '1' })
  folder.write({ a: '2' })
  const lock = join(folder.path, '.git/index.lock')
  writeFileSync(lock, '')
  setTimeout(() => unlinkSync(lock), 300)
  await call('gitStage', { projectLocation: folder.location, filePath: 'a' })
  expect(await status(folder)).toMatchObject({ staged: ['M a +1 -1'] })
})

it.runIf(process.platform === 'linux')("shows a new file as binary if it can't be read", async () => {
  expect(await addedFileDiff('/proc/self', 'mem')).toMatch(/^Binary files .* differ$/m)
})
