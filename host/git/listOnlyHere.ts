import { existsSync, lstatSync, readdirSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { readForeignText } from '../files/readForeignFile.ts'
import type { OnlyHere } from '../../renderer/contracts/records/git/onlyHere.ts'
import { isInside } from '../files/projectPath.ts'
import { listInnerRepositories } from './changes.ts'
import { git } from './git.ts'
import { hideInnerWorktrees } from './hideInnerWorktrees.ts'
import { listIgnoredFolders } from './ignoredFolders.ts'
import { listLinks } from './keepSubmoduleCommits.ts'
import { isPlainClone } from './keptElsewhere.ts'
import { listChangedSubmodules } from './listChangedSubmodules.ts'
import { findCheckout, type Repository, requireRepository } from './repository.ts'
import { listWorktrees } from './worktrees.ts'

type Kind = OnlyHere['kind']

/**
 * Returns what would be lost with a checkout because nothing else has it. Every
 * merge, deletion and experiment decides by this list, so that none overlooks a
 * kind. Commits are not in it: removing a worktree leaves a branch for them.
 */
export async function listOnlyHere(folder: string, kinds: readonly Kind[] = KINDS): Promise<OnlyHere[]> {
  const repository = await requireRepository(folder)
  const found: OnlyHere[] = []
  for (const kind of kinds) {
    const paths = await FIND[kind](repository)
    if (paths.length > 0) found.push({ kind, paths })
  }
  return found
}

const FIND: Record<Kind, (repository: Repository) => Promise<string[]>> = {
  changes: ({ root }) => listUncommitted(root),
  worktrees: listChangedWorktrees,
  submodules: listHiddenSubmodules,
  repositories: listRepositories,
  links: async ({ root }) => withOwnWork(root, await listLinked(root)),
}
const KINDS = Object.keys(FIND) as Kind[]

async function listUncommitted(root: string): Promise<string[]> {
  // The user's settings may have git count stashes, too.
  const args = ['status', '--porcelain=v2', '--no-show-stash', '--untracked-files=all', '--no-renames', '-z']
  // Git reports no change at all where a submodule's own repository is gone.
  const listed = await git(root, args).catch(() => git(root, [...args, '--ignore-submodules=dirty']))
  return listed.split('\0').flatMap((record) => {
    // No commit can contain the new files of a submodule.
    if (record.startsWith('1 .M S..U ')) return []
    // The file was staged when it was new, and deleted since.
    if (record.startsWith('1 AD ')) return []
    const path = /^(?:1 (?:\S+ ){7}|u (?:\S+ ){9}|\? )(.+)$/s.exec(record)?.[1] ?? ''
    // Nested repositories end with a slash.
    return path === '' || path.endsWith('/') ? [] : path
  })
}

/**
 * Submodules with changes that `git status` of the project
 * doesn't report, or that no commit of the project can contain.
 */
async function listHiddenSubmodules({ root }: Repository): Promise<string[]> {
  const reported = new Set(await listUncommitted(root))
  return (await listChangedSubmodules(root, { withNewFiles: true })).filter((path) => !reported.has(path))
}

/** Agents make worktrees for their helpers inside their own, and git doesn't list those as changes. */
async function listChangedWorktrees({ root }: Repository): Promise<string[]> {
  const changed: string[] = []
  for (const { root: place } of await listWorktrees(root)) {
    if (place === root || !isInside(root, place)) continue
    if ((await listOnlyHere(place)).length > 0) changed.push(relative(root, place))
  }
  return changed
}

/** Repositories that are neither submodules nor worktrees of this one, including those in ignored folders. */
async function listRepositories(repository: Repository): Promise<string[]> {
  const { root } = repository
  const inner = await listInnerRepositories(root)
  const ownWorktrees = await hideInnerWorktrees(repository, inner)
  const others = inner.filter((path) => !ownWorktrees.has(path))
  return withOwnWork(root, [...new Set([...others, ...(await listIgnoredRepositories(repository))])])
}

/** A folder for clones is often ignored as a whole, and git doesn't list what is in it. */
async function listIgnoredRepositories({ root, commonDir }: Repository): Promise<string[]> {
  const found: string[] = []
  for (const folder of await listIgnoredFolders(root)) {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => [])
    const folders = entries.flatMap((entry) => (entry.isDirectory() ? join(folder, entry.name) : []))
    for (const path of [folder, ...folders]) {
      const inner = await findCheckout(join(root, path))
      if (inner && inner.commonDir !== commonDir) found.push(path)
    }
  }
  return found
}

/** Leaves out clones that hold nothing but what their remotes have. */
async function withOwnWork(root: string, repositories: readonly string[]): Promise<string[]> {
  const found: string[] = []
  for (const path of repositories) {
    // What git can't read may hold anything.
    if (!(await isPlainClone(join(root, path)).catch(() => false))) found.push(path)
  }
  return found
}

/**
 * Adding an inner repository that is no submodule commits only a link to it, and no other checkout gets its
 * files. Git doesn't list those files either once the .git folder is gone.
 */
async function listLinked(root: string): Promise<string[]> {
  const submodules = await readForeignText(join(root, '.gitmodules')).catch(() => '')
  return (await listLinks(root)).filter((path) => {
    const folder = join(root, path)
    const inner = lstatSync(join(folder, '.git'), { throwIfNoEntry: false })
    // Submodules have a file there, or nothing yet.
    if (inner || submodules.includes(`path = ${path}\n`)) return inner?.isDirectory()
    return existsSync(folder) && readdirSync(folder).length > 0
  })
}
