import { FROM_INPUT, stageAll } from './changes.ts'
import { git, gitSucceeds, LITERAL, runGit } from './git.ts'
import { GitFailure } from './gitFailure.ts'
import { HERE, OUTSIDE } from './readChanges.ts'
import { requireRepository } from './repository.ts'
import { changedMeanwhile } from './requireAsSeen.ts'
import { withPrivateIndex } from './snapshotFolder.ts'

/**
 * The future contents of a commit, frozen at one moment: the changes between two trees. Git stores both, but
 * neither the user's index nor a branch refers to them, so no other commit can include these changes.
 */
export type Contents = {
  /** The commit that was checked out, or the empty tree before the first one. */
  base: string
  tree: string
  /**
   * What was staged when these contents were recorded, as a Git tree. Clients don't get it, so it is missing
   * in contents that they send back.
   */
  index?: string
}

/** Encodes the contents of a commit for clients, which send them back unchanged to make that commit. */
export const formatContents = ({ base, tree }: Contents): string => `${base}:${tree}`
export function parseContents(text: string): Contents {
  const [base = '', tree = ''] = text.split(':')
  return { base, tree }
}

type Options = {
  /** Includes all changes in the folder, not only staged ones. */
  addAll: boolean
  /**
   * The files that the user saw as the contents of the commit. An agent may have
   * staged or written others since.
   */
  shown?: readonly string[] | undefined
}

/**
 * Records what a commit would contain now, so that later changes don't get into it. Must not be called with
 * open conflicts, nor during a merge or rebase, which are committed as a whole.
 */
export async function freezeContents(folder: string, { addAll, shown }: Options): Promise<Contents> {
  const base = await readBase(folder)
  return withPrivateIndex(folder, async (env) => {
    const index = await writeTree(folder, env)
    if (await hasStagedOutside(folder)) await git(folder, ['reset', '--quiet', '--', ...OUTSIDE], { env })
    const unseen = await stagedBeside(folder, shown)
    if (unseen.length > 0)
      await git(folder, [LITERAL, 'reset', '--quiet', ...FROM_INPUT], { env, input: unseen.join('\0') })
    if (addAll) await stageAll(folder, shown, env)
    return { base, tree: await writeTree(folder, env), index }
  })
}

/** Returns the checked out commit, or the empty tree before the first one. */
export async function readBase(folder: string): Promise<string> {
  const { exitCode, output } = await runGit(folder, ['rev-parse', '--verify', '--quiet', 'HEAD'])
  const base = exitCode === 0 ? output.toString() : await git(folder, EMPTY_TREE, { input: '' })
  return base.trim()
}

const EMPTY_TREE = ['hash-object', '-t', 'tree', '--stdin'] as const

export const writeTree = async (folder: string, env?: { GIT_INDEX_FILE: string }): Promise<string> =>
  (await git(folder, ['write-tree'], { env })).trim()

/**
 * Applies the changes for a commit on top of newer commits. Throws if the newer commits have changed one of
 * the files in another way.
 */
export async function moveContents(folder: string, contents: Contents, base: string): Promise<Contents> {
  if (contents.base === base) return contents
  const own = await listVersions(folder, contents)
  const others = await listVersions(folder, { base: contents.base, tree: base })
  const outdated = [...own].flatMap(([path, version]) =>
    others.has(path) && others.get(path) !== version ? [Buffer.from(path, 'latin1').toString()] : [],
  )
  if (outdated.length > 0) throw changedMeanwhile(outdated)
  return withPrivateIndex(folder, async (env) => {
    await git(folder, ['read-tree', '--reset', base], { env })
    await putVersions(folder, own, env)
    return { base, tree: await writeTree(folder, env) }
  })
}

/**
 * Updates the user's index after a commit from a private one. Otherwise the next commit would revert
 * this one. `indexBefore` is the tree of the user's index before the commit: files that were staged
 * since then keep their staged version.
 */
export async function updateIndexAfterCommit(
  folder: string,
  contents: Contents,
  indexBefore: string,
): Promise<void> {
  const versions = await listVersions(folder, contents)
  // `--ita-invisible-in-index` leaves out files that were only announced with `git add --intent-to-add`. They
  // would count as staged since then, and the next commit would delete them.
  const form = ['--cached', '--ita-invisible-in-index', '--name-only', '--no-renames', '-z']
  const { output } = await runGit(folder, ['diff-index', ...form, indexBefore])
  for (const path of output.toString('latin1').split('\0')) versions.delete(path)
  await putVersions(folder, versions)
  // Refresh the index. Otherwise, Git would read these files again for every status.
  await runGit(folder, ['update-index', '-q', '--refresh'])
}

/**
 * Maps each changed file to its mode and id in the newer tree. Paths are kept as latin1, since names may be
 * in other encodings. A rename counts as two changes, so that a file which somebody else has renamed doesn't
 * come back under its old name.
 */
export async function listVersions(folder: string, { base, tree }: Contents): Promise<Map<string, string>> {
  const args = ['diff-tree', '-r', '-z', '--no-renames', '--no-abbrev', base, tree]
  const listed = await runGit(folder, args)
  if (listed.exitCode !== 0) throw new GitFailure(args, listed)
  const changes = listed.output.toString('latin1').matchAll(/:\d+ (\d+) \w+ (\w+) \w\0([^\0]+)\0/g)
  return new Map(Array.from(changes, ([, mode, id, path]) => [path!, `${mode} ${id}`]))
}

export async function putVersions(
  folder: string,
  versions: ReadonlyMap<string, string>,
  env?: { GIT_INDEX_FILE: string },
): Promise<void> {
  const lines = Array.from(versions, ([path, version]) => `${version}\t${path}\0`).join('')
  await git(folder, ['update-index', '-z', '--index-info'], { env, input: Buffer.from(lines, 'latin1') })
}

export async function listStaged(folder: string): Promise<string[]> {
  const args = ['diff', '--cached', '--name-only', '--no-renames', '--relative', '-z', ...HERE]
  return (await git(folder, args)).split('\0').filter(Boolean)
}

/** Returns staged files that the user didn't see as a part of the commit. */
async function stagedBeside(folder: string, shown: readonly string[] | undefined): Promise<string[]> {
  if (!shown) return []
  const seen = new Set(shown)
  return (await listStaged(folder)).filter((path) => !seen.has(path))
}

const hasStagedOutside = async (folder: string): Promise<boolean> =>
  (await requireRepository(folder)).prefix !== '' &&
  !(await gitSucceeds(folder, ['diff', '--cached', '--quiet', '--', ...OUTSIDE]))
