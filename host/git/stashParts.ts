import { FROM_INPUT } from './changes.ts'
import { git, runGit } from './git.ts'
import { OWN_IDENTITY } from './ownIdentity.ts'
import { joinPaths, pathBytes, readPaths } from './pathBytes.ts'
import { withPrivateIndex } from './snapshotFolder.ts'
import { dropStash, storeStash } from './stashList.ts'

/*
 * A stash is a commit with the changed files as its tree, and two parents: `^1` is the commit on which the
 * changes were made, and `^2` holds what was staged.
 */

/** Pathspecs for single files, and for all files but these. Paths have one character for each byte. */
export const only = (paths: readonly string[]): string[] => paths.map((path) => `:(top,literal)${path}`)
export const allBut = (paths: readonly string[]): string[] => [
  ':(top)',
  ...paths.map((path) => `:(top,exclude,literal)${path}`),
]

type StashParts = { tree: string; base: string; staged: string; message: string }

export async function commitStash(
  folder: string,
  { tree, base, staged, message }: StashParts,
): Promise<string> {
  const commit = ['commit-tree', tree, '-p', base, '-p', staged, '-m', message]
  return (await git(folder, commit, { env: OWN_IDENTITY })).trim()
}

/** Lists the files that differ between two trees. `kinds` limits them, with letters for `--diff-filter`. */
export async function listDifferent(root: string, from: string, to: string, kinds = ''): Promise<string[]> {
  const form = ['-r', '-z', '--name-only', '--no-renames', `--diff-filter=${kinds}`]
  return readPaths(await runGit(root, ['diff-tree', ...form, from, to]))
}

/** Returns the tree of a commit, with some paths taken from another one. */
const mixTrees = (
  folder: string,
  from: string,
  other: string,
  pathspecs: readonly string[],
): Promise<string> =>
  withPrivateIndex(folder, async (env) => {
    await git(folder, ['read-tree', from], { env })
    await git(folder, ['reset', '--quiet', ...FROM_INPUT, other], { env, input: joinPaths(pathspecs) })
    return (await git(folder, ['write-tree'], { env })).trim()
  })

/** Returns the tree of the last commit, with one folder taken from another tree. */
export const headTreeWithFolder = (folder: string, tree: string, part: string): Promise<string> =>
  mixTrees(folder, 'HEAD', tree, only([pathBytes(part)]))

/** Returns a new stash with only some of the changes. It isn't in the list of stashes yet. */
export async function partOfStash(
  folder: string,
  stash: string,
  pathspecs: readonly string[],
): Promise<string> {
  const [base, staged] = [`${stash}^1`, `${stash}^2`]
  const message = await messageOf(folder, stash)
  const announced = (await git(folder, ['log', '-1', '--format=%b', staged])).trim()
  const index = await mixTrees(folder, base, staged, pathspecs)
  const ofIndex = ['commit-tree', index, '-p', base, '-m', message, '-m', announced]
  const tree = await mixTrees(folder, base, stash, pathspecs)
  const stagedPart = (await git(folder, ofIndex, { env: OWN_IDENTITY })).trim()
  return commitStash(folder, { tree, base, staged: stagedPart, message })
}

/** Replaces a stash by one with only some of its changes, and returns that. */
export async function reduceStash(
  folder: string,
  stash: string,
  pathspecs: readonly string[],
): Promise<string> {
  const rest = await partOfStash(folder, stash, pathspecs)
  await storeStash(folder, await messageOf(folder, stash), rest)
  await dropStash(folder, stash)
  return rest
}

const messageOf = async (folder: string, stash: string) =>
  (await git(folder, ['log', '-1', '--format=%s', stash])).trim()
