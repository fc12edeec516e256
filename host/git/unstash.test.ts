/*
 * Checks against real Git repositories that changes stashed before a pull come back afterwards
 * with the right parts staged, in conflict or still in the stash. The tests share one order:
 * change a fresh repository, stash, commit something that stands in for the pull, unstash, then
 * compare Git's status and index. Stashing and unstashing are called directly with a folder's
 * path, while aborting and adding a worktree go through `call` with its location. No state passes
 * between the tests, as each creates its own repository.
 */
import { rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { stashChanges } from './stash.ts'
import { hostForFolders, testFolder, testRepository, type TestFolder } from './testRepository.ts'
import { unstashChanges } from './unstash.ts'

const { call } = hostForFolders()

const LINES = Array.from({ length: 9 }, (_, index) => `${index + 1}`)
/** Nine lines, of which some are replaced. */
const text = (changed: Record<number, string> = {}) =>
  LINES.map((line, index) => `${changed[index + 1] ?? line}\n`).join('')

type Case = {
  stage: (folder: TestFolder) => void
  /**
   * Written after `stage` has run and never added, so these changes are unstaged or untracked when
   * the stash is created.
   */
  edit?: Record<string, string>
  /**
   * Has to leave its changes in the index, because the test commits without adding anything.
   */
  pull: (folder: TestFolder) => void
  /** The staged texts afterwards. */
  staged: Record<string, string>
  /** The status afterwards. */
  status: string
}

const stageFiles = (files: Record<string, string>) => (folder: TestFolder) => {
  folder.write(files)
  folder.git('add', '--', ...Object.keys(files))
}

it.each<[string, Case]>([
  [
    'lines next to pulled ones',
    {
      stage: stageFiles({ a: text({ 4: 'mine' }) }),
      edit: { 'passwords.txt': 'secret' },
      pull: stageFiles({ a: text({ 6: 'theirs' }) }),
      staged: { a: text({ 4: 'mine', 6: 'theirs' }) },
      status: 'M  a\n?? passwords.txt\n',
    },
  ],
  [
    'some of the changed lines',
    {
      stage: stageFiles({ a: text({ 2: 'mine' }) }),
      edit: { a: text({ 2: 'mine', 8: 'draft' }) },
      pull: stageFiles({ a: text({ 4: 'theirs' }) }),
      staged: { a: text({ 2: 'mine', 4: 'theirs' }) },
      status: 'MM a\n',
    },
  ],
  [
    'files other than the one with a conflict',
    {
      stage: stageFiles({ a: text({ 2: 'mine' }), new: 'new' }),
      edit: { b: text({ 1: 'mine' }), c: text({ 1: 'mine' }), draft: '' },
      pull: stageFiles({ b: text({ 1: 'theirs' }) }),
      staged: { a: text({ 2: 'mine' }) },
      status: 'M  a\nUU b\n M c\nA  new\n?? draft\n',
    },
  ],
  [
    'nothing',
    {
      // With nothing staged before, the conflict in `b` is what matters: Git then stages `a` as
      // well, and the expected ` M a` shows that it was unstaged again.
      stage: () => undefined,
      edit: { a: text({ 2: 'mine' }), b: text({ 1: 'mine' }), draft: '' },
      pull: stageFiles({ b: text({ 1: 'theirs' }) }),
      staged: {},
      status: ' M a\nUU b\n?? draft\n',
    },
  ],
  [
    'a file that was renamed by the pull',
    {
      stage: stageFiles({ b: text({ 2: 'mine' }) }),
      edit: { draft: '' },
      // `git mv` also updates the index, so the commit contains the rename, and the stashed change
      // to `b` has to follow it to `moved`.
      pull: (folder) => folder.git('mv', 'b', 'moved'),
      staged: { moved: text({ 2: 'mine' }) },
      status: 'M  moved\n?? draft\n',
    },
  ],
  [
    'a renamed file of which the pull has changed a line',
    {
      stage: (folder) => folder.git('mv', 'a', 'moved'),
      edit: { draft: '' },
      pull: stageFiles({ a: text({ 2: 'theirs' }) }),
      staged: { moved: text({ 2: 'theirs' }) },
      status: 'R  a -> moved\n?? draft\n',
    },
  ],
  [
    'a file whose staged version conflicts, but whose later version does not',
    {
      stage: stageFiles({ a: text({ 2: 'mine' }) }),
      edit: { a: text({ 2: 'theirs', 8: 'mine' }), draft: '' },
      pull: stageFiles({ a: text({ 2: 'theirs' }) }),
      staged: { a: text({ 2: 'theirs', 8: 'mine' }) },
      status: 'M  a\n?? draft\n',
    },
  ],
])(
  'restages after a pull only what was staged before it: %s',
  async (_what, { stage, edit, pull, staged, status }) => {
    const folder = testRepository({ a: text(), b: text(), c: text() })
    stage(folder)
    folder.write(edit ?? {})
    const stash = await stashChanges(folder.path, 'Changes before a pull')
    pull(folder)
    // Once this commit has changed the tree, `restoreExactly` no longer applies, so the stash has
    // to be merged.
    folder.git('commit', '--quiet', '--message=theirs')
    const isConflicting = status.includes('UU')
    expect(await unstashChanges(folder.path, stash!)).toEqual(
      isConflicting
        ? { reapplyConflicting: true, stashPreserved: true, keptStash: stash }
        : { stashReapplied: true },
    )
    expect(folder.git('status', '--porcelain')).toBe(status)
    // `:path` reads the version in the index, not the one in the folder. A file in conflict has no
    // such single version, so cases can't list it under `staged`.
    const found = Object.keys(staged).map((path) => [path, folder.git('show', `:${path}`)])
    expect(Object.fromEntries(found)).toEqual(staged)
  },
)

it('aborting a pull reverts only files with conflicts, and keeps only these in the stash', async () => {
  const folder = testRepository({ a: text(), b: text(), c: text() })
  stageFiles({ a: text({ 2: 'mine' }), c: text({ 2: 'mine' }) })(folder)
  folder.write({ b: text({ 2: 'mine' }), draft: 'mine' })
  const stash = await stashChanges(folder.path, 'Changes before a pull')
  stageFiles({ b: text({ 2: 'theirs' }), c: text({ 2: 'theirs' }) })(folder)
  folder.git('commit', '--quiet', '--message=theirs')
  await unstashChanges(folder.path, stash!)
  folder.write({ c: text({ 2: 'resolved' }) })
  // Adding `c` ends its conflict in the index, yet it has to count as conflicting below. Git
  // remembers the resolved versions, which `takeBackConflicts` compares with the stash.
  folder.git('add', 'c')
  const { keptStash, leftInStash } = await call('gitAbortMerge', { worktreeLocation: folder.location })
  expect(leftInStash).toEqual(['b', 'c'])
  expect(folder.git('status', '--porcelain')).toBe('M  a\n?? draft\n')
  expect(folder.git('stash', 'list', '--format=%H')).toBe(`${keptStash}\n`)
  // Git reports conflicts as a failure, so this throws even though the stash is applied. The
  // status below tells this from a refusal, which would leave no `UU`.
  expect(() => folder.git('stash', 'apply', keptStash!)).toThrow()
  expect(folder.git('status', '--porcelain')).toBe('M  a\nUU b\nUU c\n?? draft\n')
})

it('keeps stashed changes if a local symlink conflicts with a pulled file', async () => {
  const folder = testRepository({ a: text(), b: text() })
  stageFiles({ b: text({ 2: 'mine' }) })(folder)
  // The file has to go first, as a symlink can't be created at an existing path.
  rmSync(join(folder.path, 'a'))
  symlinkSync('b', join(folder.path, 'a'))
  const stash = await stashChanges(folder.path, 'Changes before a pull')
  stageFiles({ a: text({ 2: 'theirs' }) })(folder)
  folder.git('commit', '--quiet', '--message=theirs')
  expect(await unstashChanges(folder.path, stash!)).toMatchObject({ reapplyConflicting: true })
  const undone = await call('gitAbortMerge', { worktreeLocation: folder.location })
  // There is no `leftInStash` and the id is unchanged, so the stash was not reduced. Even `b`,
  // which the pull didn't touch, is taken back, hence the empty status.
  expect(undone).toEqual({ stashPreserved: true, keptStash: stash })
  expect(folder.git('status', '--porcelain')).toBe('')
})

it.each([
  ['file that has replaced a tracked file', 'data', 'data'],
  ['folder that has replaced a tracked file', 'data', 'data/notes'],
  ['file that has replaced a folder with tracked files', 'data/notes', 'data'],
])('stashes and restores an ignored %s', async (_what, tracked, ignored) => {
  const folder = testRepository({ [tracked]: 'old', a: '1' })
  // Git also removes the folder `data` once it is empty, which makes room for a file of that name
  // in the last case.
  folder.git('rm', '--quiet', tracked)
  folder.write({ '.gitignore': 'data\n', [ignored]: 'mine' })
  const stash = await stashChanges(folder.path, 'Changes before a pull')
  expect(folder.read(tracked)).toBe('old')
  // Nothing was committed since the stash, so `restoreExactly` finds the same tree in `HEAD` and
  // in the stash's base.
  await unstashChanges(folder.path, stash!)
  expect(folder.read(ignored)).toBe('mine')
})

it('moves changes outside a sparse checkout to a new worktree', async () => {
  const folder = testRepository({ 'in/a': '1', 'out/b': '1', 'out/c': '1' })
  folder.git('sparse-checkout', 'set', 'in')
  folder.write({ 'out/b': 'mine', 'out/new': 'mine' })
  const moved = await call('gitAddWorktree', {
    projectLocation: folder.location,
    branch: 'new',
    createBranch: true,
    worktreeRoot: testFolder().path,
    transferUncommitted: true,
  })
  expect(testFolder(moved.path).git('status', '--porcelain')).toBe(' M out/b\n?? out/new\n')
  // Joining both outputs checks at once that neither a change nor a stash stays behind in the
  // first folder.
  expect(folder.git('status', '--porcelain') + folder.git('stash', 'list')).toBe('')
})
