import { chmodSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { startHostProcess } from '../testing/startHostProcess.ts'
import { createTestClient } from '../testing/testClient.ts'
import { formatContents, freezeContents } from './contents.ts'
import { hostForFolders, testFolder, testRepository, type TestFolder } from './testRepository.ts'

const { call } = hostForFolders()

/**
 * Records what a commit will contain, as the host does before an agent writes the message. Returns a function
 * that commits exactly that.
 */
async function freeze({ path, location: projectLocation }: TestFolder, shown?: string[]) {
  const contents = formatContents(await freezeContents(path, { addAll: true, shown }))
  return () => call('gitCommit', { projectLocation, message: 'Mine', addAll: true, shown, contents })
}

function hook(folder: TestFolder, name: string, script: string): void {
  writeFileSync(join(folder.path, '.git/hooks', name), `#!/bin/sh\n${script}\n`)
  chmodSync(join(folder.path, '.git/hooks', name), 0o755)
}

const commitByAgent = (folder: TestFolder, files: Record<string, string>) => {
  folder.write(files)
  folder.git('add', '--', ...Object.keys(files))
  folder.git('commit', '--quiet', '--no-verify', '--message=Theirs')
}

const filesOf = (folder: TestFolder, commit: string) =>
  folder.git('show', '--format=', '--name-status', '--no-renames', '-z', commit).split('\0').filter(Boolean)

it.each([
  ['in a repository with commits', { gone: '1', 'old name': 'same\n', a: '1' }],
  ['in a repository without commits', {}],
])("an agent's commit does not include changes saved for the user's commit, %s", async (_name, files) => {
  const folder = testRepository(files)
  const odd = ['[id] "ä"\n', '-rf', ':(top)x']
  folder.write({ a: '2', 'new/file': '1', ...Object.fromEntries(odd.map((name) => [name, '1'])) })
  writeFileSync(Buffer.concat([Buffer.from(`${folder.path}/`), Buffer.from('Br\xf6tchen', 'latin1')]), '1')
  const isFirst = !('gone' in files)
  if (!isFirst) {
    rmSync(join(folder.path, 'gone'))
    renameSync(join(folder.path, 'old name'), join(folder.path, 'new name'))
  }
  const before = folder.git('status', '--porcelain')
  const commit = await freeze(folder)
  expect(folder.git('status', '--porcelain')).toBe(before)
  commitByAgent(folder, { 'agent.txt': '1' })
  expect(filesOf(folder, 'HEAD')).toEqual(['A', 'agent.txt'])

  folder.write({ a: 'later', later: '1' })
  const { commit: made } = await commit()
  expect(made).toEqual({ sha: folder.git('rev-parse', 'HEAD').trim(), subject: 'Mine' })
  expect(folder.git('show', 'HEAD:a')).toBe('2')
  const added = [...odd, 'Br\ufffdtchen', 'new/file', ...(isFirst ? ['a'] : ['new name'])]
  const others = isFirst ? [] : ['D', 'gone', 'D', 'old name', 'M', 'a']
  expect(filesOf(folder, 'HEAD').sort()).toEqual([...added.flatMap((name) => ['A', name]), ...others].sort())
  expect(folder.git('status', '--porcelain')).toBe(' M a\n?? later\n')
})

it('commits changes inside the project folder, but not in a neighbouring folder', async () => {
  const folder = testRepository({ 'app/a': '1', 'other/b': '1' })
  const app = testFolder(join(folder.path, 'app'))
  folder.write({ 'app/a': '2', 'other/b': '2', 'other/new': '1' })
  folder.git('add', 'other')
  const commit = await freeze(app, ['a'])
  folder.write({ 'app/new': '1' })
  folder.git('add', 'app/new')
  await commit()
  expect(filesOf(folder, 'HEAD')).toEqual(['M', 'app/a'])
  expect(folder.git('status', '--porcelain')).toBe('A  app/new\nM  other/b\nA  other/new\n')
})

it.each([true, false])(
  'commits files as a hook formatted them, even if an agent commits meanwhile (generated message: %s)',
  async (isWritten) => {
    const folder = testRepository({ a: '1', b: '1' })
    const { location: projectLocation } = folder
    // Like lint-staged, the hook formats the staged files and stages the result. During its
    // first run, an agent commits.
    hook(
      folder,
      'pre-commit',
      `git diff --cached --name-only | while read f; do tr a-z A-Z <$f >.git/x; cat .git/x >$f; git add $f; done
test -e .git/ran && exit; touch .git/ran
unset GIT_INDEX_FILE; echo 1 >agent.txt; git add agent.txt; git commit --quiet --no-verify --message=Theirs`,
    )
    folder.write({ a: 'mine', new: 'mine' })
    const typed = { projectLocation, message: 'Mine', addAll: true, shown: ['a', 'new'] }
    const { commit } = await (isWritten ? (await freeze(folder))() : call('gitCommit', typed))
    expect(commit?.subject).toBe('Mine')
    expect(folder.git('log', '--format=%s')).toBe('Mine\nTheirs\nfirst\n')
    expect(filesOf(folder, 'HEAD')).toEqual(['M', 'a', 'A', 'new'])
    expect(filesOf(folder, 'HEAD~1')).toEqual(['A', 'agent.txt'])
    expect(folder.git('show', 'HEAD:new')).toBe('MINE')
    expect(folder.git('status', '--porcelain')).toBe('')
  },
)

it('keeps what the user has staged while a hook ran', async () => {
  const folder = testRepository({ a: '1', b: '1', c: '1' })
  hook(folder, 'pre-commit', 'unset GIT_INDEX_FILE; printf later >b; git add b')
  folder.write({ a: '2', b: '2', c: '2' })
  folder.git('add', 'a')
  folder.write({ a: '3' })
  await call('gitCommit', { projectLocation: folder.location, message: 'Mine', addAll: true })
  expect(filesOf(folder, 'HEAD')).toEqual(['M', 'a', 'M', 'b', 'M', 'c'])
  expect([folder.git('status', '--porcelain'), folder.git('show', ':b')]).toEqual(['M  b\n', 'later'])
})

it('leaves nothing staged after it has committed a file that was added with --intent-to-add', async () => {
  const folder = testRepository({ a: '1' })
  folder.write({ new: 'mine' })
  folder.git('add', '--intent-to-add', 'new')
  await call('gitCommit', { projectLocation: folder.location, message: 'Mine', addAll: true })
  expect(filesOf(folder, 'HEAD')).toEqual(['A', 'new'])
  expect(folder.git('status', '--porcelain')).toBe('')
})

it('commits the remaining changes after an agent has committed some of them', async () => {
  const folder = testRepository({ a: '1', b: '1' })
  folder.write({ a: '2', b: '2' })
  const commit = await freeze(folder)
  commitByAgent(folder, { a: '2' })
  await commit()
  expect(filesOf(folder, 'HEAD')).toEqual(['M', 'b'])
})

it.each<[string, (folder: TestFolder) => void, RegExp]>([
  [
    'a file was committed with other content',
    (folder) => commitByAgent(folder, { a: '3' }),
    /in the meantime: a\./,
  ],
  [
    'a file was renamed',
    (folder) => {
      folder.git('stash', 'push', '--quiet')
      folder.git('mv', 'a', 'renamed')
      folder.git('commit', '--quiet', '--message=Theirs')
      folder.git('stash', 'pop', '--quiet')
    },
    /in the meantime: a\./,
  ],
  [
    'a merge has started',
    (folder) => folder.git('merge', '--quiet', '--no-commit', '--no-ff', 'other'),
    /merge or rebase has begun/,
  ],
])('commits nothing if %s after the changes were saved', async (_name, happen, refusal) => {
  const folder = testRepository({ a: '1', b: '1' })
  folder.git('switch', '--quiet', '--create', 'other')
  commitByAgent(folder, { other: '1' })
  folder.git('switch', '--quiet', 'main')
  folder.write({ a: '2', b: '2' })
  const commit = await freeze(folder)
  happen(folder)
  const before = [folder.git('rev-parse', 'HEAD'), folder.git('status', '--porcelain')]
  await expect(commit()).rejects.toThrow(refusal)
  expect([folder.git('rev-parse', 'HEAD'), folder.git('status', '--porcelain')]).toEqual(before)
})

it.each<[string, (folder: TestFolder) => void, RegExp | undefined]>([
  [
    'refuses to commit if a file was edited',
    ({ write }) => write({ b: 'later' }),
    /these files have changed .*: b\./,
  ],
  [
    'refuses to commit if a file was staged',
    ({ git }) => git('add', 'b'),
    /these files have changed .*: b\./,
  ],
  [
    'refuses to commit if a file was committed',
    (folder) => commitByAgent(folder, { new: '1' }),
    /have changed .*: new\./,
  ],
  [
    'refuses to commit if the branch was switched',
    ({ git }) => git('switch', '--quiet', '--create', 'x'),
    /another branch/,
  ],
  ['commits if only other files have changed', (folder) => commitByAgent(folder, { other: '1' }), undefined],
])('%s since the user looked at the changes', async (_what, act, refusal) => {
  const folder = testRepository({ a: '1', b: '1' })
  const { location: projectLocation } = folder
  folder.write({ a: '2', b: '2', new: '1' })
  const { branch, unstaged } = await call('getGitStatus', { projectLocation })
  const revisions = Object.fromEntries(unstaged.map(({ path, revision }) => [path, revision!]))
  act(folder)
  const before = [folder.git('rev-parse', 'HEAD'), folder.git('status', '--porcelain')]
  const shown = Object.keys(revisions)
  const asSeen = { branch, revisions }
  const made = call('gitCommit', { projectLocation, message: 'Mine', addAll: true, shown, asSeen })
  if (!refusal) return expect(await made).toMatchObject({ commit: { subject: 'Mine' } })
  await expect(made).rejects.toThrow(refusal)
  expect([folder.git('rev-parse', 'HEAD'), folder.git('status', '--porcelain')]).toEqual(before)
})

it('leaves a file out of the commit if the user has just unstaged it', async () => {
  const folder = testRepository({ a: '1', b: '1' })
  const { location: projectLocation } = folder
  folder.write({ a: '2', b: '2' })
  folder.git('add', '--all')
  const { branch, staged } = await call('getGitStatus', { projectLocation })
  const revisions = Object.fromEntries(staged.map(({ path, revision }) => [path, revision!]))
  folder.git('reset', '--quiet', 'b')
  const asSeen = { branch, revisions }
  await call('gitCommit', { projectLocation, message: 'Mine', addAll: false, shown: ['a', 'b'], asSeen })
  expect(folder.git('status', '--porcelain')).toBe(' M b\n')
})

it('restores what was staged if a hook refuses a merge commit', async () => {
  const folder = testRepository({ a: '1', b: '1' })
  folder.git('switch', '--quiet', '--create', 'other')
  commitByAgent(folder, { a: '2' })
  folder.git('switch', '--quiet', 'main')
  folder.git('merge', '--quiet', '--no-commit', '--no-ff', 'other')
  folder.write({ b: '2', new: '1' })
  hook(folder, 'pre-commit', 'exit 1')
  const made = call('gitCommit', { projectLocation: folder.location, message: 'Merge', addAll: true })
  await expect(made).rejects.toThrow('The pre-commit hook failed')
  expect(folder.git('status', '--porcelain')).toBe('M  a\n M b\n?? new\n')
})

it('completes a commit whose hook is still running when the host is killed', async () => {
  const folder = testRepository({ a: 'one\n' })
  const { location: projectLocation } = folder
  folder.write({ '.git/info/exclude': 'began\ngo\n', a: 'two\n', new: '1' })
  hook(folder, 'pre-commit', 'touch began; until [ -e go ]; do sleep 0.1; done')
  const dataDir = testFolder().path
  // The host needs PATH to find Git.
  const host = await startHostProcess(dataDir, { ...process.env, HOME: dataDir })
  const client = await createTestClient(host.address, host.credential)
  await client.call('trustFolder', { projectLocation })
  const asked = { projectLocation, message: 'Mine', addAll: true, requestId: 'r' }
  const lost = client.call('gitCommit', asked).catch(() => undefined)
  await expect.poll(() => folder.read('began'), { timeout: 30_000 }).toBe('')
  await host.kill()
  await lost
  folder.write({ go: '' })
  const committed = () => folder.git('log', '-1', '--format=%s') + folder.git('status', '--porcelain')
  await expect.poll(committed, { timeout: 30_000 }).toBe('Mine\n')
})
