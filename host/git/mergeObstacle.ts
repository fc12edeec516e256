import { git, gitSucceeds, type GitResult, runGit } from './git.ts'
import { requireRepository } from './repository.ts'
import { changesBetween } from './restoreFiles.ts'

/**
 * Returns the error for a merge that Git would refuse because of local changes. Git itself only notices such
 * changes after it has begun, and then clears the folder with a hard reset. This deletes some of the user's
 * work: changes to files that Git was told to ignore, and new files in a folder that has replaced a tracked
 * file.
 */
export async function findMergeObstacle(folder: string, theirs: string): Promise<GitResult | undefined> {
  const { root } = await requireRepository(folder)
  const isAncestor = (one: string, other: string) =>
    gitSucceeds(root, ['merge-base', '--is-ancestor', one, other])
  if (!(await gitSucceeds(root, ['rev-parse', '--verify', '--quiet', `${theirs}^{commit}`]))) return undefined
  // If no merge commit is needed, Git updates the folder completely or not at all, so no changes can get
  // lost.
  if ((await isAncestor('HEAD', theirs)) || (await isAncestor(theirs, 'HEAD'))) return undefined
  const status = ['status', '--porcelain', '--no-renames', '--untracked-files=all', '-z']
  const changes = (await git(root, status)).split('\0').filter(Boolean)
  if (changes.length === 0) return undefined
  const staged = changes.filter((change) => !/^[ ?]/.test(change))
  const inTheWay = staged.length > 0 ? staged : await onPathsOf(changes, root, theirs)
  if (inTheWay.length === 0) return undefined
  const files = inTheWay.map((change) => `\t${change.slice(3)}`).join('\n')
  const errors = `error: Your local changes to the following files would be overwritten by merge:\n${files}\nAborting\n`
  return { exitCode: 1, output: Buffer.alloc(0), errors }
}

async function onPathsOf(changes: readonly string[], root: string, theirs: string): Promise<string[]> {
  const written = (await listMerged(root, theirs)).map((path) => `${path}/`)
  return changes.filter((change) => {
    const path = `${change.slice(3).replace(/\/$/, '')}/`
    return written.some((other) => other.startsWith(path) || path.startsWith(other))
  })
}

/** The files that a merge would write or delete. */
async function listMerged(root: string, theirs: string): Promise<string[]> {
  const { output } = await runGit(root, ['merge-tree', '--write-tree', '--no-messages', 'HEAD', theirs])
  const [tree] = /^[\da-f]{40,}/.exec(output.toString('latin1')) ?? []
  const between = async (from: string, to: string) =>
    (await changesBetween(root, from, to)).map(({ path }) => path)
  if (tree !== undefined) return between('HEAD', tree)
  // Git before version 2.38 can't compute a merge in advance, so compare the files on both sides instead.
  const base = (await runGit(root, ['merge-base', 'HEAD', theirs])).output.toString().trim()
  if (base === '') return []
  const different = new Set(await between('HEAD', theirs))
  return (await between(base, theirs)).filter((path) => different.has(path))
}
