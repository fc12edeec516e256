import { existsSync, lstatSync, readdirSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { listInnerRepositories } from './changes.ts'
import { git } from './git.ts'
import { hideInnerWorktrees } from './hideInnerWorktrees.ts'
import { listIgnoredFolders } from './ignoredFolders.ts'
import { listLinks } from './keepSubmoduleCommits.ts'
import { isPlainClone } from './keptElsewhere.ts'
import { OUTSIDE } from './readChanges.ts'
import { findCheckout, type Repository, requireRepository } from './repository.ts'

/** Other repositories in a checkout that hold what is nowhere else, and would be lost with its folder. */
export async function listOwnWorkInside(folder: string): Promise<string[]> {
  const repository = await requireRepository(folder)
  const { root } = repository
  const inner = await listInnerRepositories(root)
  const ownWorktrees = await hideInnerWorktrees(repository, inner)
  const others = inner.filter((path) => !ownWorktrees.has(path))
  const all = [...others, ...(await listLinked(root)), ...(await listIgnoredRepositories(repository))]
  return listWithOwnWork(root, [...new Set(all)])
}

/**
 * Uncommitted changes beside a project that is a part of its repository. Its user is told that everything is committed, but a
 * worktree goes as a whole.
 */
export async function listChangesOutside(folder: string): Promise<string[]> {
  const { prefix } = await requireRepository(folder)
  if (prefix === '') return []
  const args = ['status', '--porcelain', '--untracked-files=all', '--no-renames', '-z']
  const list = (...options: string[]) => git(folder, [...args, ...options, '--', ...OUTSIDE])
  // Git tells of no change at all where a submodule's own repository is gone.
  const listed = await list().catch(() => list('--ignore-submodules=dirty'))
  const records = listed.split('\0').filter(Boolean)
  // Other repositories end with a slash.
  return records.filter((record) => !record.endsWith('/')).map((record) => record.slice(3))
}

/** A folder for clones is often ignored as a whole, and git says nothing of what is in it. */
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

export async function listWithOwnWork(root: string, repositories: readonly string[]): Promise<string[]> {
  const found: string[] = []
  for (const path of repositories) {
    // What git can't read may hold anything.
    if (!(await isPlainClone(join(root, path)).catch(() => false))) found.push(path)
  }
  return found
}

/**
 * Whoever adds an inner repository that is no submodule commits only a link to it, and no other checkout gets its files. Git
 * doesn't list them either once its .git folder is gone.
 */
export async function listLinked(root: string): Promise<string[]> {
  const submodules = await readFile(join(root, '.gitmodules'), 'utf8').catch(() => '')
  return (await listLinks(root)).filter((path) => {
    const folder = join(root, path)
    const inner = lstatSync(join(folder, '.git'), { throwIfNoEntry: false })
    // Submodules have a file there, or nothing yet.
    if (inner || submodules.includes(`path = ${path}\n`)) return inner?.isDirectory()
    return existsSync(folder) && readdirSync(folder).length > 0
  })
}
