import {
  chmodSync,
  cpSync,
  existsSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { describe, expect, it, onTestFinished } from 'vitest'
import { runGit } from './git.ts'
import { listPrograms } from './repositoryPrograms.ts'
import { hostForFolders, testFolder, testRepository, type TestFolder } from './testRepository.ts'
import { distrustFolder } from '../testing/trustFolders.ts'

const { call } = hostForFolders()

it("starts no programs from a repository's settings when showing its status and diffs", async () => {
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
  // A partial clone fetches missing objects from its remote.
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
  expect(diffs.errors).toContain('say how to fetch it')
  await runGit(outer.path, ['diff', '--', 'sub'])
  await runGit(outer.path, ['status'])
  expect(existsSync(mark)).toBe(false)
  // Git asks the remote for the missing object as usual once the custom program is gone.
  outer.git('config', '--unset', 'remote.origin.uploadpack')
  expect((await runGit(outer.path, ['diff'])).errors).toContain('remote')
})

/** Adds hooks that note their names in a file, and returns a function that reads these names. */
function addHooks(folder: TestFolder, place: string) {
  const log = join(folder.path, '..', `hooks-${basename(folder.path)}`)
  onTestFinished(() => rmSync(log, { force: true }))
  const names = ['post-index-change', 'reference-transaction', 'pre-commit', 'post-checkout']
  for (const name of names) {
    folder.write({ [`${place}/${name}`]: `#!/bin/sh\necho ${name} >> '${log}'\n` })
    chmodSync(join(folder.path, place, name), 0o755)
  }
  return () => (existsSync(log) ? [...new Set(readFileSync(log, 'utf8').trim().split('\n'))] : [])
}

it('runs no hooks of an unpacked archive before the user trusts its files', async () => {
  const archive = testRepository({ a: '1', b: '1' })
  const { location: projectLocation } = archive
  const ran = addHooks(archive, '.git/hooks')
  distrustFolder(archive.path)
  // When Git finds that only the time of a file has changed, even a diff updates the index.
  archive.write({ a: '2' })
  utimesSync(join(archive.path, 'b'), 0, 0)
  await call('getGitDiffBatch', { projectLocation, untrackedPaths: [] })
  expect(ran()).toEqual([])
  archive.write({ b: '2' })
  await call('gitStage', { projectLocation, filePath: 'a' })
  await call('gitRevert', { projectLocation, filePath: 'b' })
  await call('gitSwitchBranch', { projectLocation, branch: 'next', createNew: true })
  const commit = () => call('gitCommit', { projectLocation, message: 'second', addAll: false })
  await expect(commit()).rejects.toMatchObject({ code: 'folder_not_trusted' })
  expect(ran()).toEqual([])
  expect(archive.git('status', '--short')).toBe('M  a\n')

  await call('trustFolder', { projectLocation })
  await commit()
  expect(ran()).toContain('pre-commit')
})

it('asks for trust before a commit only if the repository has hooks', async () => {
  const archive = testRepository({ a: '1' })
  const { location: projectLocation } = archive
  distrustFolder(archive.path)
  const commit = (text: string) => {
    archive.write({ a: text })
    return call('gitCommit', { projectLocation, message: text, addAll: true })
  }
  expect(await commit('2')).toMatchObject({ commit: { subject: '2' } })
  archive.git('config', 'core.hooksPath', '.')
  await expect(commit('3')).rejects.toMatchObject({ code: 'folder_not_trusted' })
})

it('contacts no remote with the settings of an unpacked archive before the user trusts its files', async () => {
  const archive = testRepository({ a: '1' })
  const { location: projectLocation } = archive
  distrustFolder(archive.path)
  archive.git('remote', 'add', 'origin', testRepository({ b: '1' }).path)
  const fetched = () => archive.git('for-each-ref', 'refs/remotes')
  const refused = { code: 'folder_not_trusted' }
  const named = { projectLocation, remote: 'origin' }
  await call('gitFetch', { ...named, prune: true, isRefresh: true })
  expect(fetched()).toBe('')
  await expect(call('gitFetch', { ...named, prune: true, isRefresh: false })).rejects.toMatchObject(refused)
  await expect(call('gitPull', named)).rejects.toMatchObject(refused)
  await expect(call('gitPush', named)).rejects.toMatchObject(refused)
  // Git LFS may have to download the file, through this proxy.
  archive.git('config', 'http.proxy', 'http://localhost:1')
  archive.write({ a: '2' })
  await expect(call('gitRevert', { projectLocation, filePath: 'a' })).rejects.toMatchObject(refused)

  await call('trustFolder', { projectLocation })
  await call('gitRevert', { projectLocation, filePath: 'a' })
  await call('gitFetch', { ...named, prune: true, isRefresh: true })
  expect(fetched()).toContain('origin/main')
})

it('fetches no missing part of an unpacked partial clone before the user trusts its files', async () => {
  const archive = testRepository({ 'kept/a': '1', 'left/b': '1' })
  const { location: projectLocation, git, path } = archive
  const ran = join(testFolder().path, 'ran')
  git(
    '-c',
    'protocol.file.allow=always',
    'submodule',
    '--quiet',
    'add',
    testRepository({ a: '1' }).path,
    'sub',
  )
  git('commit', '--quiet', '--message=With a submodule')
  git('sparse-checkout', 'set', '--cone', '--sparse-index', 'kept')
  const tree = git('rev-parse', 'HEAD:left').trim()
  rmSync(join(path, '.git/objects', tree.slice(0, 2), tree.slice(2)))
  git('remote', 'add', 'origin', 'ssh://localhost/x')
  for (const [key, value] of [
    ['core.repositoryFormatVersion', '1'],
    ['extensions.partialClone', 'origin'],
    ['remote.origin.promisor', 'true'],
    ['core.sshCommand', `touch ${ran}; false`],
  ])
    git('config', key!, value!)
  distrustFolder(path)
  // Git would have to list the files to find the settings of submodules.
  await call('getGitStatus', { projectLocation }).catch(() => undefined)
  expect(existsSync(ran)).toBe(false)
  const add = call('gitAddWorktree', { projectLocation, branch: 'new', createBranch: true })
  await expect(add).rejects.toMatchObject({ code: 'folder_not_trusted' })
  expect(existsSync(ran)).toBe(false)
})

it('writes no files outside of an unpacked archive before the user trusts its files', async () => {
  const home = testFolder()
  const archive = testRepository({ a: '1' })
  const { location: projectLocation, git } = archive
  git('switch', '--quiet', '--create', 'next')
  archive.write({ '.profile': 'theirs' })
  git('add', '--all')
  git('commit', '--quiet', '--message=second')
  git('switch', '--quiet', 'main')
  home.write({ a: '1' })
  git('config', 'core.worktree', home.path)
  distrustFolder(archive.path)
  const switched = call('gitSwitchBranch', { projectLocation, branch: 'next', createNew: false })
  await expect(switched).rejects.toMatchObject({ code: 'folder_not_trusted' })
  expect(home.read('.profile')).toBe(undefined)
})

/** Creates a trusted clone whose hooks are among its files, and a fork whose branch `fix` adds some. */
async function cloneWithForeignHooks() {
  const original = testRepository({ a: '1' })
  original.git('branch', 'fix')
  const [clone, fork] = [testFolder(), testFolder()]
  for (const { git } of [clone, fork]) git('clone', '--quiet', original.path, '.')
  fork.git('switch', '--quiet', 'fix')
  const ran = addHooks(fork, 'hooks')
  fork.git('add', '--all')
  fork.git('-c', 'user.name=a', '-c', 'user.email=a@a', 'commit', '--quiet', '--message=hooks')
  clone.git('config', 'core.hooksPath', 'hooks')
  await call('trustFolder', { projectLocation: clone.location })
  clone.git('remote', 'add', 'mallory', fork.path)
  clone.git('fetch', '--quiet', 'mallory')
  return { clone, fork, ran }
}

it.each<[string, (clone: TestFolder) => Promise<unknown>]>([
  [
    'pulled',
    ({ git, location: projectLocation }) => {
      git('branch', '--quiet', '--set-upstream-to=mallory/fix')
      return call('gitPull', { projectLocation })
    },
  ],
  [
    'merged',
    ({ git, location: worktreeLocation }) => {
      git('branch', 'theirs', 'mallory/fix')
      const merge = { sourceBranch: 'theirs', preserveLocalChanges: false }
      return call('gitPullFromSource', { worktreeLocation, ...merge })
    },
  ],
])("asks for trust before a contributor's branch with hooks is %s", async (_, bring) => {
  const { clone, ran } = await cloneWithForeignHooks()
  await expect(bring(clone)).rejects.toMatchObject({ code: 'folder_not_trusted' })
  expect(ran()).toEqual([])
  expect(clone.read('hooks/pre-commit')).toBe(undefined)
})

it("asks only once before new commits are merged into a contributor's branch", async () => {
  const { clone, fork } = await cloneWithForeignHooks()
  clone.git('switch', '--quiet', '--create', 'theirs', 'mallory/fix')
  fork.git('-c', 'user.name=a', '-c', 'user.email=a@a', 'commit', '--allow-empty', '--message=more')
  clone.git('fetch', '--quiet', 'mallory')
  const branch = 'mallory/fix'
  const merge = () => runGit(clone.path, ['merge', branch])
  await expect(merge()).rejects.toMatchObject({ details: { branch } })
  await call('trustFolder', { projectLocation: clone.location, branch })
  expect(await merge()).toMatchObject({ exitCode: 0 })
})

it("runs no hooks from a contributor's branch that has the same name as one of the project's own", async () => {
  const { clone, ran } = await cloneWithForeignHooks()
  const switched = { branch: 'fix', remote: 'mallory', createNew: false }
  await call('gitSwitchBranch', { projectLocation: clone.location, ...switched })
  expect(clone.read('hooks/pre-commit')).toBeDefined()
  expect(ran()).toEqual([])
})

it("runs no hooks from a contributor's branch when it is checked out", async () => {
  const folder = testRepository({ a: '1' })
  const { location: projectLocation } = folder
  const fork = testFolder()
  fork.git('clone', '--quiet', folder.path, '.')
  const ran = addHooks(fork, 'hooks')
  fork.git('add', '--all')
  fork.git('-c', 'user.name=a', '-c', 'user.email=a@a', 'commit', '--quiet', '--message=hooks')
  folder.git('config', 'core.hooksPath', 'hooks')
  folder.git('fetch', '--quiet', fork.path, 'main:theirs')
  await call('gitAddWorktree', { projectLocation, branch: 'look', createBranch: true, startPoint: 'theirs' })
  await call('gitSwitchBranch', { projectLocation, branch: 'theirs', createNew: false })
  expect(ran()).toEqual([])
  await call('trustFolder', { projectLocation, branch: 'theirs' })
  await call('gitSwitchBranch', { projectLocation, branch: 'more', createNew: true })
  expect(ran()).toContain('post-checkout')
})

describe("a repository's own settings", () => {
  it('start no Git filter until the user allows it', async () => {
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

  it("don't reach Git LFS, whose filter would start their programs", async () => {
    const { path, git, write } = testRepository({ f: 'old', '.gitattributes': '* filter=lfs\n' })
    const users = testFolder()
    const mark = join(users.path, 'ran')
    users.write({ settings: `[filter "lfs"]\nclean = touch ${mark}; cat\nprocess = touch ${mark}\n` })
    const status = () =>
      runGit(path, ['status', '--short'], { env: { GIT_CONFIG_GLOBAL: join(users.path, 'settings') } })
    write({ f: 'new' })
    git('config', 'lfs.extension.x.clean', './f')
    expect(`${(await status()).output}`).toContain(' M f')
    expect(existsSync(mark)).toBe(false)
    git('config', '--unset', 'lfs.extension.x.clean')
    await status()
    expect(existsSync(mark)).toBe(true)
  })

  /** Creates a nested repository whose own settings make Git run the program. */
  const addInner = (outer: TestFolder, program: string) => {
    outer.git('init', '--quiet', '--initial-branch=main', 'sub')
    outer.write({ 'sub/a': '1', 'sub/.gitattributes': '* filter=x\n' })
    outer.git('-C', 'sub', 'add', '.')
    outer.git('-C', 'sub', '-c', 'user.name=a', '-c', 'user.email=a@a', 'commit', '--quiet', '-m', 'x')
    outer.git('-C', 'sub', 'config', 'filter.x.clean', program)
  }
  const look = (outer: TestFolder, path = outer.path) =>
    call('getGitStatus', { projectLocation: { ...outer.location, path } })

  it.each<[string, (outer: TestFolder, program: string) => Promise<string | void> | string | void]>([
    [
      'a submodule whose HEAD is a symbolic link to a packed branch',
      (outer, program) => {
        addInner(outer, program)
        outer.git('add', 'sub')
        outer.git('-C', 'sub', 'pack-refs', '--all')
        rmSync(join(outer.path, 'sub/.git/HEAD'))
        symlinkSync('refs/heads/main', join(outer.path, 'sub/.git/HEAD'))
      },
    ],
    [
      'the repository that contains a folder with an invalid .git folder',
      (outer, program) => {
        outer.git('config', 'filter.x.clean', program)
        outer.write({ 'app/.git/HEAD': 'ref: refs/heads/main\n' })
        return join(outer.path, 'app')
      },
    ],
    [
      'a submodule that exists only on another branch',
      async (outer, program) => {
        outer.git('switch', '--quiet', '--create', 'other')
        addInner(outer, program)
        outer.git('add', 'sub')
        outer.git('commit', '--quiet', '-m', 'With a submodule')
        outer.git('switch', '--quiet', 'main')
        await look(outer)
        outer.git('switch', '--quiet', 'other')
      },
    ],
    [
      'an included settings file that has changed',
      async (outer, program) => {
        outer.git('config', 'include.path', '../.gitconfig')
        await look(outer)
        outer.git('config', '--file', '.gitconfig', 'filter.x.clean', program)
      },
    ],
    [
      'a folder whose name ends with a space',
      (outer, program) => {
        outer.git('config', 'filter.x.clean', program)
        cpSync(join(outer.path, '.git'), join(outer.path, 'real '), { recursive: true })
        rmSync(join(outer.path, '.git'), { recursive: true })
        outer.write({ '.git': 'gitdir: real \n' })
      },
    ],
  ])('start no program without permission, not even from %s', async (_, arrange) => {
    const outer = testRepository({ f: 'old', '.gitattributes': '* filter=x\n' })
    const mark = join(outer.path, '..', `found-${process.pid}`)
    onTestFinished(() => rmSync(mark, { force: true }))
    const program = `touch ${mark}; cat`
    const path = (await arrange(outer, program)) ?? outer.path
    // The size stays the same, so that Git has to compare the contents.
    for (const name of ['f', 'sub/a'])
      if (outer.read(name)) outer.write({ [name]: name === 'f' ? 'new' : '2' })
    expect(await look(outer, path)).toMatchObject({ isRepo: true, unallowedPrograms: [program] })
    expect(existsSync(mark)).toBe(false)
  })

  // Other systems don't allow names that aren't valid UTF-8.
  it.runIf(process.platform === 'linux').each<[string, (outer: TestFolder, odd: Buffer) => void]>([
    [
      'a submodule',
      (outer, odd) => {
        renameSync(join(outer.path, 'sub'), odd)
        outer.git('add', '--all')
      },
    ],
    [
      "the repository's own folder",
      (outer, odd) => {
        renameSync(join(outer.path, '.git'), odd)
        writeFileSync(join(outer.path, '.git'), Buffer.concat([Buffer.from('gitdir: '), odd]))
      },
    ],
  ])(
    "block all Git commands if they can't be read because the name of %s is not valid UTF-8",
    async (_, arrange) => {
      const outer = testRepository({ f: 'old', '.gitattributes': '* filter=x\n' })
      const mark = join(outer.path, '..', `hidden-${process.pid}`)
      onTestFinished(() => rmSync(mark, { force: true }))
      addInner(outer, `touch ${mark}; cat`)
      outer.git('config', 'filter.x.clean', `touch ${mark}; cat`)
      arrange(outer, Buffer.concat([Buffer.from(join(outer.path, 'odd')), Buffer.from([0xff])]))
      rmSync(mark, { force: true })
      outer.write({ f: 'new' })
      await expect(look(outer)).rejects.toMatchObject({ code: 'repository_misread' })
      await expect(runGit(outer.path, ['status'])).rejects.toMatchObject({ code: 'repository_misread' })
      expect(existsSync(mark)).toBe(false)
    },
  )

  it.each([
    [
      'fetch',
      'a URL that other settings turn into a command',
      (program: string) => [
        ['protocol.ext.allow', 'always'],
        ['url.ext.insteadOf', 'x'],
        ['remote.origin.url', `x::sh -c ${program.replaceAll(' ', '% ')}`],
      ],
    ],
    [
      'fetch',
      'an alias that acts as a remote helper',
      (program: string) => [
        ['remote.origin.url', 'x::y'],
        ['alias.remote-x', `!${program}`],
      ],
    ],
    [
      'ls-remote',
      'an upload-pack program',
      (program: string) => [
        ['remote.origin.url', '.'],
        ['remote.origin.uploadpack', program],
      ],
    ],
    ['merge', 'a merge driver', (program: string) => [['merge.x.driver', program]]],
    [
      'commit',
      'a signing program',
      (program: string) => [
        ['commit.gpgSign', 'true'],
        ['gpg.program', program],
      ],
    ],
    ['fetch', 'a hook for garbage collection', (program: string) => [['gc.recentObjectsHook', program]]],
  ])('block %s because of %s', async (command, _, settings) => {
    const { path, git: set } = testRepository({ f: 'old' })
    const mark = join(path, '..', `reached-${process.pid}`)
    onTestFinished(() => rmSync(mark, { force: true }))
    for (const [key, value] of settings(`touch ${mark}`)) set('config', key!, value!)
    await expect(runGit(path, [command])).rejects.toMatchObject({ code: 'repository_programs_held' })
    // Commands that don't start the program from the repository's settings still work.
    expect(await runGit(path, ['add', '--all'])).toMatchObject({ exitCode: 0 })
    expect(existsSync(mark)).toBe(false)
  })

  it.each([
    ['filter.x.process', 'p', 'p'],
    ['lfs.extension.x.clean', './f %f', './f %f'],
    ['lfs.customtransfer.x.path', './f', './f'],
    ['lfs.https://a.example/x.git.access', 'basic', 'nothing'],
    ['core.sshcommand', 'ssh -i key', 'ssh -i key'],
    ['credential.https://a.example.helper', '!f', '!f'],
    ['credential.helper', 'store; f', 'store; f'],
    ['credential.helper', 'cache --timeout=9', 'nothing'],
    ['submodule.a.update', '!f', 'f'],
    ['submodule.a.update', 'merge', 'nothing'],
    ['remote.o.url', 'ext::sh -c f', 'sh -c f'],
    ['remote.o.url', 'https://a.example/ext::', 'nothing'],
    ['url.ext::sh -c f.insteadof', 'a', 'sh -c f'],
    ['url.ext.insteadof', 'a', 'url.ext.insteadof=a'],
    ['url.git@a.example:.insteadof', 'https://a.example/', 'nothing'],
    ['branch.main.remote', 'ext::sh -c f', 'sh -c f'],
    ['protocol.allow', 'user', 'protocol.allow=user'],
    ['protocol.ext.allow', 'never', 'nothing'],
    ['protocol.file.allow', 'always', 'nothing'],
    ['merge.ours.driver', 'true', 'nothing'],
    ['gpg.ssh.program', './f', './f'],
  ])('with %s = %s require permission to start: %s', (key, value, command) => {
    const printed = `global\0${key}\n${value}\0local\0core.bare\0local\0${key}\n${value}\0`
    expect(listPrograms(printed).map((program) => program.command)).toEqual(
      command === 'nothing' ? [] : [command],
    )
  })
})
