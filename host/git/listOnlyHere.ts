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
 * Lists the work that exists only in this checkout and would be lost with it. Merges check this list, and so
 * do clients before they remove a worktree, so that no kind of work is overlooked. It doesn't contain
 * commits, because removing a worktree keeps them on a branch.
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
  // The user's settings may add stashes to Git's status, so leave them out.
  const args = ['status', '--porcelain=v2', '--no-show-stash', '--untracked-files=all', '--no-renames', '-z']
  // Git fails if the repository of a submodule is missing. Then repeat the call without the
  // changes inside submodules.
  const listed = await git(root, args).catch(() => git(root, [...args, '--ignore-submodules=dirty']))
  return listed.split('\0').flatMap((record) => {
    // Skip submodules that only have new files, because no commit of the project can contain these.
    if (record.startsWith('1 .M S..U ')) return []
    // Skip files that were staged when they were new, and have been deleted since.
    if (record.startsWith('1 AD ')) return []
    const path = /^(?:1 (?:\S+ ){7}|u (?:\S+ ){9}|\? )(.+)$/s.exec(record)?.[1] ?? ''
    // Skip nested repositories, whose paths end with a slash.
    return path === '' || path.endsWith('/') ? [] : path
  })
}

/**
 * Lists submodules with changes that `git status` of the project doesn't report, or that no commit
 * of the project can contain.
 */
async function listHiddenSubmodules({ root }: Repository): Promise<string[]> {
  const reported = new Set(await listUncommitted(root))
  return (await listChangedSubmodules(root, { withNewFiles: true })).filter((path) => !reported.has(path))
}

/**
 * Lists changed worktrees inside this one. Agents create them for their sub-agents, and Git doesn't list them
 * as changes.
 */
async function listChangedWorktrees({ root }: Repository): Promise<string[]> {
  const changed: string[] = []
  for (const { root: place } of await listWorktrees(root)) {
    if (place === root || !isInside(root, place)) continue
    if ((await listOnlyHere(place)).length > 0) changed.push(relative(root, place))
  }
  return changed
}

/**
 * Lists repositories inside this one that are neither its submodules nor its worktrees, also in ignored
 * folders. Leaves out clones whose contents are all on their remotes.
 */
async function listRepositories(repository: Repository): Promise<string[]> {
  const { root } = repository
  const inner = await listInnerRepositories(root)
  const ownWorktrees = await hideInnerWorktrees(repository, inner)
  const others = inner.filter((path) => !ownWorktrees.has(path))
  return withOwnWork(root, [...new Set([...others, ...(await listIgnoredRepositories(repository))])])
}

/**
 * Lists repositories in ignored folders. Users often ignore the whole folder in which they keep clones, and
 * Git then doesn't list what it contains.
 */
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

/** Leaves out clones whose contents are all on their remotes. */
async function withOwnWork(root: string, repositories: readonly string[]): Promise<string[]> {
  const found: string[] = []
  for (const path of repositories) {
    // A repository that Git can't read may contain anything, so include it.
    if (!(await isPlainClone(join(root, path)).catch(() => false))) found.push(path)
  }
  return found
}

/**
 * Lists nested repositories that were added with `git add`, but aren't submodules. Git only commits a link to
 * them, so no other checkout gets their files. Even after the `.git` folder was deleted, Git doesn't list
 * these files as new.
 */
async function listLinked(root: string): Promise<string[]> {
  const submodules = await readForeignText(join(root, '.gitmodules')).catch(() => '')
  return (await listLinks(root)).filter((path) => {
    const folder = join(root, path)
    const inner = lstatSync(join(folder, '.git'), { throwIfNoEntry: false })
    // Submodules have a `.git` file, or nothing yet. Only other repositories have a `.git` folder.
    if (inner || submodules.includes(`path = ${path}\n`)) return inner?.isDirectory()
    return existsSync(folder) && readdirSync(folder).length > 0
  })
}
