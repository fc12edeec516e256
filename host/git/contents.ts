import { HostError } from '../http/hostError.ts'
import { FROM_INPUT, stageAll } from './changes.ts'
import { git, gitSucceeds, LITERAL, runGit } from './git.ts'
import { GitFailure, listSome } from './gitFailure.ts'
import { HERE, OUTSIDE } from './readChanges.ts'
import { requireRepository } from './repository.ts'
import { withPrivateIndex } from './snapshotFolder.ts'

/**
 * What a commit will take, as it was at one moment: the changes between two trees. Git keeps both, but neither the user's index nor
 * a branch names them, so no other commit can take these changes along.
 */
export type Contents = {
  /** The commit that was checked out, or the empty tree before the first one. */
  base: string
  tree: string
  /** What the user's index held at that moment, if anything was staged. */
  index?: string
}

/** Clients only hand it back. */
export const formatContents = ({ base, tree }: Contents): string => `${base}:${tree}`
export function parseContents(text: string): Contents {
  const [base = '', tree = ''] = text.split(':')
  return { base, tree }
}

type Options = {
  /** Takes all changes in the folder, not only what is staged. */
  addAll: boolean
  /** The files that the user saw as the contents of the commit. An agent may have staged or written others since. */
  shown?: readonly string[] | undefined
}

/** Must not be called during a merge or rebase, which are committed as a whole, nor with open conflicts. */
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

/** The checked out commit, or the empty tree before the first one. */
export async function readBase(folder: string): Promise<string> {
  const { exitCode, output } = await runGit(folder, ['rev-parse', '--verify', '--quiet', 'HEAD'])
  const base = exitCode === 0 ? output.toString() : await git(folder, EMPTY_TREE, { input: '' })
  return base.trim()
}

const EMPTY_TREE = ['hash-object', '-t', 'tree', '--stdin'] as const

export const writeTree = async (folder: string, env?: { GIT_INDEX_FILE: string }): Promise<string> =>
  (await git(folder, ['write-tree'], { env })).trim()

/** The same changes on top of what was committed meanwhile. Refuses if one of the files was changed there in another way. */
export async function moveContents(folder: string, contents: Contents, base: string): Promise<Contents> {
  if (contents.base === base) return contents
  const own = await listVersions(folder, contents)
  const others = await listVersions(folder, { base: contents.base, tree: base })
  const outdated = [...own].flatMap(([path, version]) =>
    others.has(path) && others.get(path) !== version ? [Buffer.from(path, 'latin1').toString()] : [],
  )
  if (outdated.length > 0) {
    throw new HostError(
      409,
      'changed_meanwhile',
      `Nothing was committed, because these files have changed in the repository meanwhile: ${listSome(outdated)}. Check the message, then commit again.`,
    )
  }
  return withPrivateIndex(folder, async (env) => {
    await git(folder, ['read-tree', '--reset', base], { env })
    await putVersions(folder, own, env)
    return { base, tree: await writeTree(folder, env) }
  })
}

/**
 * Puts what was committed from a private index into the user's. Otherwise the next commit would revert it. `indexBefore` is the tree
 * of the user's index before the commit: files that were staged since then keep their staged version.
 */
export async function noteCommitted(folder: string, contents: Contents, indexBefore: string): Promise<void> {
  const versions = await listVersions(folder, contents)
  const args = ['diff-index', '--cached', '--name-only', '--no-renames', '-z', indexBefore]
  const { output } = await runGit(folder, args)
  for (const path of output.toString('latin1').split('\0')) versions.delete(path)
  await putVersions(folder, versions)
  // Git would read these files again at each look.
  await runGit(folder, ['update-index', '-q', '--refresh'])
}

/**
 * By path, the mode and id that a changed file has in the newer tree. Paths are kept as latin1, since a name may be in an old
 * encoding. Renames are two changes: a file that somebody else has renamed must not come back.
 */
async function listVersions(folder: string, { base, tree }: Contents): Promise<Map<string, string>> {
  const args = ['diff-tree', '-r', '-z', '--no-renames', '--no-abbrev', base, tree]
  const listed = await runGit(folder, args)
  if (listed.exitCode !== 0) throw new GitFailure(args, listed)
  const changes = listed.output.toString('latin1').matchAll(/:\d+ (\d+) \w+ (\w+) \w\0([^\0]+)\0/g)
  return new Map(Array.from(changes, ([, mode, id, path]) => [path!, `${mode} ${id}`]))
}

async function putVersions(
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

/** Staged files that the user has not seen as a part of the commit. */
async function stagedBeside(folder: string, shown: readonly string[] | undefined): Promise<string[]> {
  if (!shown) return []
  const seen = new Set(shown)
  return (await listStaged(folder)).filter((path) => !seen.has(path))
}

const hasStagedOutside = async (folder: string): Promise<boolean> =>
  (await requireRepository(folder)).prefix !== '' &&
  !(await gitSucceeds(folder, ['diff', '--cached', '--quiet', '--', ...OUTSIDE]))
