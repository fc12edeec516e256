import { existsSync } from 'node:fs'
import { mkdir, readdir, realpath, rename, rm } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import { readForeignText } from '../files/readForeignFile.ts'
import type { WorktreeInfo } from '../../renderer/contracts/records/git/gitStatus.ts'
import { fileError } from '../files/fileError.ts'
import { expandHome, isSamePath } from '../files/hostPath.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { isInside } from '../files/projectPath.ts'
import { checkFolder, checkFolders } from '../files/silentFolders.ts'
import { ownHomeFolder } from '../ownHomeFolder.ts'
import { deleteBranch, findRemoteBranch, hasBranch } from './branches.ts'
import { carryChanges } from './carryChanges.ts'
import { checkRef } from './checkNames.ts'
import { copyIgnoredFiles } from './copyIgnoredFiles.ts'
import { excludeFolder, includeFolder } from './excludeFolder.ts'
import { git, gitSucceeds, LITERAL, runGit } from './git.ts'
import { isDiskMissing, isFolderDeleted } from './isFolderDeleted.ts'
import { keepSubmoduleCommits } from './keepSubmoduleCommits.ts'
import { listChangedSubmodules } from './listChangedSubmodules.ts'
import { hasChanges, isOnAnyRef } from './keptElsewhere.ts'
import { currentBranch } from './readHead.ts'
import { findRepository, requireRepository, type Repository, MAX_GIT_FILE_BYTES } from './repository.ts'
import { type KeptFolder, moveAside } from './keptFolders.ts'
import { noteKeptFolder, withCopyKept } from './safetyCopies.ts'
import { markOwnWorktree } from './ownWorktree.ts'
import { runWithFreeBranch } from './runWithFreeBranch.ts'
import { noteOnBranch, requireOwner } from './worktreeOwner.ts'
import { retryOnce } from './retryOnce.ts'

/**
 * A checkout of a repository. `root` is its top folder. If a project is only a part of its repository, `path`
 * is the folder of this part in the checkout, and otherwise the same as `root`.
 */
export type Checkout = WorktreeInfo & { root: string }

/**
 * Lists the checkouts of a repository, the main one first. Checkouts whose folder is missing are left out. If
 * a project is a part of its repository, `path` is the same part of each worktree.
 */
export async function listWorktrees(folder: string): Promise<Checkout[]> {
  const repository = await requireRepository(folder)
  const found = await readCheckouts(repository)
  if (found) return found
  const [list, mainRoot] = await Promise.all([
    retryOnce(() => git(folder, ['worktree', 'list', '--porcelain'])),
    readMainRoot(repository),
  ])
  return list.split('\n\n').flatMap((record, index) => {
    const named = /^worktree ([\s\S]+?)\n(?:HEAD|bare)/.exec(record)?.[1]
    if (named === undefined) return []
    // On Windows, Git prints paths with slashes, so a plain comparison of the texts would fail.
    const listed = isSamePath(named, repository.commonDir) ? mainRoot : named
    if (!existsSync(listed)) return []
    const branch = /^branch refs\/heads\/(.+)$/m.exec(record)?.[1] ?? ''
    const commit = /^HEAD (\w+)$/m.exec(record)?.[1] ?? ''
    return [{ ...placesOf(listed, repository), branch, commit, isMain: index === 0 }]
  })
}

/**
 * Returns the folder with the files of the main checkout. For a submodule, or after `--separate-git-dir`, Git
 * lists the repository's own folder instead, in which nothing can be merged.
 */
async function readMainRoot({ commonDir, gitDir, root }: Repository): Promise<string> {
  if (gitDir === commonDir) return root
  const setting = ['config', '--local', '--null', '--get', 'core.worktree']
  const { output } = await runGit(root, setting)
  const place = output.toString('utf8').replace(/\0$/, '')
  return place === '' ? commonDir : resolve(commonDir, place)
}

function placesOf(listed: string, { prefix }: Repository): Pick<Checkout, 'root' | 'path'> {
  const root = resolve(listed)
  const part = resolve(root, prefix)
  return { root, path: existsSync(part) ? part : root }
}

/**
 * Reads the checkouts from the repository's files, which is faster than starting Git. Returns undefined if
 * the files don't contain everything.
 */
async function readCheckouts(repository: Repository): Promise<Checkout[] | undefined> {
  const { commonDir } = repository
  const read = (...path: string[]) => readForeignText(join(...path)).catch(() => '')
  // The repository's files don't always say where the main checkout is, or whether there is one. The caller
  // then asks Git.
  if (basename(commonDir) !== '.git' || ELSEWHERE.test(await read(commonDir, 'config'))) return undefined

  const folder = join(commonDir, 'worktrees')
  const linked = await Promise.all(
    (await readdir(folder).catch(() => [])).map(async (name) => {
      const gitDir = join(folder, name)
      const link = (await read(gitDir, 'gitdir')).trimEnd()
      return { gitDir, root: link && dirname(resolve(gitDir, link)) }
    }),
  )
  linked.sort((one, other) => (one.root < other.root ? -1 : 1))
  const main = { gitDir: commonDir, root: await realpath(dirname(commonDir)) }
  const all = [main, ...linked.filter(({ root }) => root !== '')]
  // Check the folders with a timeout, because a worktree may be on a disk that is unreachable.
  const found = await checkFolders(all.map(({ root }) => root))
  const present = all.filter(({ root }) => found.get(root) === 'there')
  const checkouts = await Promise.all(
    present.map(async ({ gitDir, root }): Promise<Checkout> => {
      const head = (await read(gitDir, 'HEAD')).trim()
      const branch = /^ref: refs\/heads\/(.+)$/.exec(head)?.[1] ?? ''
      const commit = branch ? await readBranchCommit(commonDir, branch) : head
      return { ...placesOf(root, repository), branch, commit, isMain: gitDir === commonDir }
    }),
  )
  return checkouts.every(({ commit }) => /^[\da-f]{40,}$/.test(commit)) ? checkouts : undefined
}

/** Returns an empty string if the branch has no commit, or if the repository uses the reftable format. */
async function readBranchCommit(commonDir: string, branch: string): Promise<string> {
  const loose = await readForeignText(join(commonDir, 'refs/heads', branch)).catch(() => '')
  if (loose !== '') return loose.trim()
  // Read `packed-refs` after the branch's own file. When Git packs a branch, it writes `packed-refs` before
  // it deletes that file, so one of the two always has the branch.
  const packed = await readForeignText(join(commonDir, 'packed-refs'), MAX_GIT_FILE_BYTES).catch(() => '')
  const end = packed.indexOf(` refs/heads/${branch}\n`)
  return end < 0 ? '' : packed.slice(packed.lastIndexOf('\n', end) + 1, end)
}

const ELSEWHERE = /\bbare\b(?!\s*=\s*false)|\bworktree(config)?\s*=/i

export async function findWorktree(folder: string, path: string): Promise<Checkout | undefined> {
  const wanted = await realpath(path).catch(() => path)
  const checkouts = await listWorktrees(folder)
  return (
    checkouts.find((candidate) => isSamePath(candidate.path, wanted)) ??
    checkouts.find((candidate) => isSamePath(candidate.root, wanted))
  )
}

/**
 * Returns the last branch of a worktree whose folder was deleted. Asks Git, because an agent may have
 * switched to another branch than the one that the host has stored.
 */
export async function findDeletedBranch(folder: string, path: string): Promise<string | undefined> {
  const records = (await git(folder, ['worktree', 'list', '--porcelain'])).split('\n\n')
  for (const record of records) {
    const [, root, branch] = /^worktree (.+)$[^]*^branch refs\/heads\/(.+)$/m.exec(record) ?? []
    // `path` may be a folder inside the worktree, because a project can be a part of its repository.
    if (root !== undefined && !existsSync(root) && isInside(resolve(root), path)) return branch
  }
  return undefined
}

/**
 * Removes worktrees from Git's list if their folder was deleted. `git worktree prune` would also remove those
 * on a disk that is currently disconnected.
 */
export async function forgetDeletedWorktrees(folder: string): Promise<void> {
  const records = (await git(folder, ['worktree', 'list', '--porcelain'])).split('\n\n').slice(1)
  for (const record of records) {
    const root = /^worktree (.+)$/m.exec(record)?.[1] ?? ''
    const isLocked = /^locked/m.test(record)
    if (
      root === '' ||
      isLocked ||
      (await checkFolder(root)) !== 'missing' ||
      !isFolderDeleted(root) ||
      isDiskMissing(root)
    )
      continue
    const detached = /^HEAD (\w+)\ndetached$/m.exec(record)?.[1]
    if (detached !== undefined) await keepLooseCommits(folder, detached)
    await git(folder, [LITERAL, 'worktree', 'remove', '--force', '--', root])
  }
}

type NewWorktree = {
  branch: string
  createBranch: boolean
  /** Defaults to the project's current commit. */
  startPoint?: string | undefined
  /**
   * The path of the project's folder in the new worktree. By default, it is derived from the branch's name.
   */
  place?: string | undefined
  worktreeRoot?: string | undefined
  worktreeOmitRepoDir?: boolean | undefined
  copyIgnoredPatterns?: readonly string[] | undefined
  transferUncommitted?: boolean | undefined
  keepChangesInSource?: boolean | undefined
  /** Stored with the branch, so that later calls can check who created it. */
  ownerToken?: string | undefined
}

export async function addWorktree(
  folder: string,
  options: NewWorktree,
): Promise<{ path: string; branch: string; changesTransferred?: boolean; submodulesLeft?: string[] }> {
  const branch = checkRef(options.branch)
  const startPoint = options.startPoint === undefined ? undefined : checkRef(options.startPoint)
  const repository = await requireRepository(folder)
  const sourceBranch = await sourceOf(folder, startPoint)
  const start = startPoint === undefined ? 'HEAD' : await startCommit(folder, startPoint)
  if (options.createBranch && !(await hasCommit(folder, start)) && !(await hasCommit(folder, 'HEAD'))) {
    const sentence =
      "This repository has no commits yet, and a worktree needs one. Start a thread in the project's folder, or commit something first."
    throw new HostError(409, 'no_commit', sentence)
  }
  const known = options.place && rootOf(options.place, repository)
  const parent = known ? dirname(known) : worktreeFolder(folder, repository.commonDir, options)
  await mkdir(parent, { recursive: true }).catch((error: unknown) => Promise.reject(fileError(error, parent)))
  const place = known || freePath(parent, branch)
  // Exclude the worktree, or the main checkout would list it as a new file and could commit it.
  const { root } = repository
  const realParent = await realpath(parent)
  const hidden = realParent === root ? join(root, basename(place)) : realParent
  if (isInside(root, hidden)) await excludeFolder(repository, hidden)

  const track = (await isSameBranchOfRemote(folder, start, branch)) ? '--track' : '--no-track'
  const what = options.createBranch ? ['-b', branch, track, '--', place, start] : ['--', place, branch]
  await runWithFreeBranch(folder, ['worktree', 'add', '--quiet', ...what])
  // Use the path from Git's list, in which symbolic links are resolved, because clients look up worktrees in
  // this list.
  const made = (await listWorktrees(folder)).find((worktree) => worktree.branch === branch)?.root ?? place
  const path = resolve(made, repository.prefix)
  await markOwnWorktree(made)
  if (options.createBranch && sourceBranch) await noteOnBranch(folder, branch, 'source', sourceBranch)
  if (options.ownerToken !== undefined) await noteOnBranch(folder, branch, 'owner', options.ownerToken)

  try {
    // Create the project's folder, which may not exist on another branch, or before its first commit.
    await mkdir(path, { recursive: true })
    const { root: source, prefix } = repository
    if (options.copyIgnoredPatterns)
      await copyIgnoredFiles(source, made, { patterns: options.copyIgnoredPatterns, prefix })
    if (!options.transferUncommitted) return { path, branch }
    const keepInSource = options.keepChangesInSource ?? false
    const changesTransferred = await carryChanges(source, made, { keepInSource, part: prefix })
    const submodulesLeft = keepInSource || !changesTransferred ? [] : await listChangedSubmodules(folder)
    return { path, branch, changesTransferred, ...(submodulesLeft.length > 0 && { submodulesLeft }) }
  } catch (error) {
    // Remove the unfinished worktree. The client gets no path for it, and a retry would find the branch
    // taken.
    await removeWorktree(folder, { path: made, force: true, deleteBranch: options.createBranch }).catch(
      () => undefined,
    )
    throw error
  }
}

/**
 * Called with a branch that was kept or created because its commits would be lost. With `submodule`, the
 * branch is in the main checkout's repository for that submodule.
 */
export type OnBranchKept = (branch: string, submodule?: string) => void

/**
 * Removes a worktree. Its folder is moved aside as a whole. Commits that are on no branch get a new one.
 * Returns the folder if something is still there, for example because a program is still writing.
 */
export async function removeWorktree(
  folder: string,
  options: {
    path: string
    force: boolean
    deleteBranch: boolean
    expectedBranch?: string | undefined
    expectedOwnerToken?: string | undefined
    onBranchKept?: OnBranchKept
  },
): Promise<string | undefined> {
  const { path, force, expectedBranch, expectedOwnerToken } = options
  const worktree = await findWorktree(folder, path)
  if (!worktree) throw notFound(`Worktree not found: ${path}`)
  const { branch, isMain } = worktree
  if (isMain) throw new HostError(409, 'main_worktree', "This is the project's own folder, not a worktree.")
  if (expectedBranch !== undefined && branch !== expectedBranch) {
    throw new HostError(409, 'worktree_branch_changed', `This worktree is on the branch "${branch}" now.`)
  }
  if (expectedOwnerToken !== undefined) await requireOwner(folder, branch, expectedOwnerToken)
  if (!force && (await hasChanges(worktree.root)))
    throw new HostError(409, 'worktree_changed', 'This worktree has uncommitted changes.')
  // Agents create worktrees for their sub-agents inside their own. These are removed with it, so keep their
  // work, too.
  const inner = (await listWorktrees(folder)).filter(
    ({ root }) => root !== worktree.root && isInside(worktree.root, root),
  )
  for (const checkout of [worktree, ...inner]) {
    if (checkout.branch !== '') continue
    const kept = await keepLooseCommits(folder, checkout.commit)
    if (kept !== undefined) options.onBranchKept?.(kept)
  }
  for (const kept of await keepSubmoduleCommits(worktree.root))
    options.onBranchKept?.(kept.branch, kept.submodule)

  // Git requires `--force` once if there are changes, and twice if the worktree is locked.
  const forced = force ? ['--force', '--force'] : []
  const forget = (root: string) => git(folder, [LITERAL, 'worktree', 'remove', ...forced, '--', root])
  let kept: KeptFolder | undefined
  async function remove(outer: string) {
    kept = await moveAside(outer)
    try {
      await forget(outer)
    } catch (error) {
      if (kept) await rename(kept.folder, outer)
      kept = undefined
      // Ignore the error if Git has removed the worktree from its list, and only couldn't delete some of the
      // files.
      if (await findWorktree(folder, outer)) throw error
    }
    if (!kept) return
    for (const { root } of inner) await forget(root).catch(() => undefined)
    // Remove the links to the repository. Git could give the same place in it to a new worktree, and commands
    // in the old folder would then change that one.
    for (const root of [outer, ...inner.map((checkout) => checkout.root)])
      await rm(join(kept.folder, relative(outer, root), '.git'), { force: true })
    noteKeptFolder(kept)
  }
  // The copies in the repository also have what was staged, which isn't in the folder.
  await [worktree, ...inner].reduce(
    (work, { root }) =>
      () =>
        withCopyKept(root, undefined, work, { mayLose: 'everything', isRestKept: () => kept !== undefined }),
    () => remove(worktree.root),
  )()
  const repository = await findRepository(folder)
  // Remove the deleted worktree from the folders that Git was told to ignore. Ignore errors: without write
  // access, Git goes on ignoring a folder with this name.
  if (repository && !existsSync(worktree.root))
    await includeFolder(repository, worktree.root).catch(() => undefined)
  if (options.deleteBranch && branch !== '') await deleteBranch(folder, { branch, force, expectedOwnerToken })
  return existsSync(worktree.root) ? worktree.root : undefined
}

/**
 * Creates a branch for commits that were made without one, because they would be lost together with the
 * worktree.
 */
async function keepLooseCommits(folder: string, commit: string): Promise<string | undefined> {
  if (!(await hasCommit(folder, commit)) || (await isOnAnyRef(folder, commit))) return undefined
  const branch = `detached-${commit.slice(0, 12)}`
  await git(folder, ['branch', '--no-track', '--', branch, commit])
  return branch
}

function worktreeFolder(folder: string, commonDir: string, options: NewWorktree): string {
  const root = resolve(folder, expandHome(options.worktreeRoot ?? join(ownHomeFolder(), 'worktrees')))
  if (options.worktreeOmitRepoDir) return root
  // Name the folder for new worktrees after the main checkout, even if the request comes from another
  // worktree.
  const name = basename(commonDir) === '.git' ? basename(dirname(commonDir)) : basename(commonDir, '.git')
  const place = join(root, name)
  // If the user's folder for worktrees also contains repositories, `place` may be one of them. Its
  // development tools would then process every worktree inside it, so use a folder next to it.
  return existsSync(join(place, '.git')) ? `${place}-worktrees` : place
}

/** Returns the root of the checkout that contains the project's folder `place`. */
export function rootOf(place: string, { prefix }: Pick<Repository, 'prefix'>): string {
  const part = join(sep, prefix, '.').replace(/[\\/]$/, '')
  return place.endsWith(part) ? place.slice(0, place.length - part.length) : place
}

/** Returns a free path with a readable folder name for the branch. */
function freePath(parent: string, branch: string): string {
  const name = branch.replace(/[^\p{L}\p{N}._-]+/gu, '-').replace(/^[.-]+/, '') || 'worktree'
  let path = join(parent, name)
  for (let number = 2; existsSync(path); number += 1) path = join(parent, `${name}-${number}`)
  return path
}

/**
 * Returns the commit at which a new branch starts. Clients may name a remote branch without its remote, such
 * as `main` for `origin/main`. Git doesn't accept that here, so this function finds the remote.
 */
async function startCommit(folder: string, name: string): Promise<string> {
  // Check for a branch first: Git would prefer a tag with the same name, which many releases have.
  if (await hasBranch(folder, name)) return `refs/heads/${name}`
  if (await hasCommit(folder, name)) return name
  const remote = await findRemoteBranch(folder, name)
  return remote === undefined ? name : `refs/remotes/${remote}`
}

/**
 * Whether a new branch starts from a remote branch with the same name. It should then track the remote
 * branch, so that the commits of others can be pulled.
 */
async function isSameBranchOfRemote(folder: string, start: string, branch: string): Promise<boolean> {
  const listed = await git(folder, ['for-each-ref', '--format=%(refname)', `refs/remotes/*/${branch}`])
  return listed.split('\n').includes(`refs/remotes/${start.replace(/^refs\/remotes\//, '')}`)
}

const hasCommit = (folder: string, name: string) =>
  gitSucceeds(folder, ['rev-parse', '--verify', '--quiet', `${name}^{commit}`])

/** Returns the local branch on which a new branch is based, and into which the new branch will be merged. */
async function sourceOf(folder: string, startPoint: string | undefined): Promise<string | undefined> {
  if (startPoint === undefined) return (await currentBranch(folder)) || undefined
  if (await hasBranch(folder, startPoint)) return startPoint
  // Check whether the text names a remote branch, such as "origin/x". In "feature/x", the first part may not
  // be a remote, and the local branch "x" then has nothing to do with it.
  const isRemote = await gitSucceeds(folder, [
    'show-ref',
    '--verify',
    '--quiet',
    `refs/remotes/${startPoint}`,
  ])
  const withoutRemote = startPoint.replace(/^[^/]+\//, '')
  return isRemote && (await hasBranch(folder, withoutRemote)) ? withoutRemote : undefined
}
