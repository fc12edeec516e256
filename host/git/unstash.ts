import { lstat } from 'node:fs/promises'
import { HostError } from '../http/hostError.ts'
import { ANY_LINE_ENDS } from './addNewFiles.ts'
import { FROM_INPUT, revertAll } from './changes.ts'
import { listVersions, putVersions, writeTree } from './contents.ts'
import { git, gitSucceeds, LITERAL, runGit } from './git.ts'
import { mergeTexts, readFileOf } from './keepOthersLines.ts'
import { OWN_IDENTITY } from './ownIdentity.ts'
import { joinPaths, placeOf, readablePath, readPaths } from './pathBytes.ts'
import { requireRepository } from './repository.ts'
import { PROGRAMS_HELD } from './repositoryPrograms.ts'
import { keepCommit, withCopyKept } from './safetyCopies.ts'
import { withPrivateIndex } from './snapshotFolder.ts'
import { announceAgain, moveTo, REFRESH } from './stash.ts'
import { dropStash } from './stashList.ts'
import { allBut, listDifferent, only, partOfStash, reduceStash } from './stashParts.ts'
import { listOpenConflicts } from './unfinished.ts'

/* Clients find the translations of these sentences by their exact text. */
export const STASH_CONFLICTS =
  'Your stashed changes conflict with the pulled ones. Resolve the conflicts to finish.'
/** Tells the user that only some of the changes in a stash were restored. */
export const leftInStashSentence = (files: readonly string[]) =>
  `These files have changed meanwhile, so your changes to them are in the stash. Everything else is back:\n${files.join('\n')}`

export type StashOutcome = {
  stashReapplied?: boolean
  reapplyConflicting?: boolean
  stashPreserved?: boolean
  /**
   * The full id of the stash that still contains the changes. If a short id has no letters, Git interprets
   * it as a position in the list.
   */
  keptStash?: string
  /**
   * The files whose changes are still in the stash, because others have changed these files after the stash
   * was created. Changes to all other files are restored.
   */
  leftInStash?: string[]
}

/**
 * Restores stashed changes, and stages again what was staged. Drops the stash once all of its files are back.
 */
export async function unstashChanges(folder: string, stash: string): Promise<StashOutcome> {
  const { root } = await requireRepository(folder)
  try {
    const outcome = await apply(root, stash)
    await announceAgain(root, stash)
    return outcome
  } catch (error) {
    // Git can't restore the changes if the pull has brought settings that name a program, such as a filter,
    // which the user hasn't allowed yet. Once the user allows it, the client repeats the pull, but doesn't
    // know about the stash. So report where the changes are.
    if (error instanceof HostError && error.code === PROGRAMS_HELD) return keptIn(stash)
    throw error
  }
}

export const keptIn = (stash: string): StashOutcome => ({ stashPreserved: true, keptStash: stash })

async function apply(root: string, stash: string): Promise<StashOutcome> {
  await runGit(root, REFRESH)
  if (await restoreExactly(root, stash)) return dropRestored(root, stash)
  const written = await runGit(root, ['write-tree'])
  // While there are conflicts, Git can neither write the index as a tree nor apply a stash.
  if (written.exitCode !== 0) return keptIn(stash)
  const indexBefore = written.output.toString().trim()
  const isApplied = await gitSucceeds(root, ['stash', 'apply', '--quiet', stash])
  if (!isApplied && !(await hasConflicts(root)))
    return (await restoreOthers(root, stash, indexBefore)) ?? keptIn(stash)
  await stageAgain(root, stash, indexBefore)
  return isApplied ? dropRestored(root, stash) : { reapplyConflicting: true, ...keptIn(stash) }
}

/**
 * Restores files and index exactly, if the folder is still on the same commit and has no other changes. `git
 * stash apply` would merge even in this case, and fails if a folder has replaced a staged file.
 */
async function restoreExactly(root: string, stash: string): Promise<boolean> {
  const trees = ['HEAD', `${stash}^1`, `${stash}^2`, stash].map((commit) => `${commit}^{tree}`)
  const [head, base = '', staged = '', tree = ''] = (await git(root, ['rev-parse', ...trees])).split('\n')
  if (head !== base || !(await gitSucceeds(root, ['diff', '--cached', '--quiet', 'HEAD']))) return false
  if (!(await gitSucceeds(root, moveTo(base, tree)))) return false
  await git(root, ['reset', '--quiet', staged, '--', ':/'])
  return true
}

/** Drops a stash, unless one of its files is missing in the folder although Git has reported success. */
async function dropRestored(root: string, stash: string): Promise<StashOutcome> {
  // Git has merged changes to files that newer commits have deleted, usually because these were renamed.
  const deleted = new Set(await listDifferent(root, `${stash}^1`, 'HEAD', 'D'))
  for (const path of await listDifferent(root, `${stash}^1`, stash, 'd')) {
    const found = await lstat(placeOf(root, path)).catch(() => undefined)
    if (!found && !deleted.has(path)) return keptIn(stash)
  }
  await dropStash(root, stash)
  return { stashReapplied: true }
}

/**
 * Restores all files except those that others have changed after the stash was created. Git would refuse the
 * whole stash because of a single such file. Returns undefined if nothing was restored.
 */
async function restoreOthers(
  root: string,
  stash: string,
  indexBefore: string,
): Promise<StashOutcome | undefined> {
  const stashed = await listDifferent(root, `${stash}^1`, stash)
  const status = ['status', '--porcelain', '-z', '--no-renames', '--untracked-files=all']
  const changed = new Set(readPaths(await runGit(root, status)).map((line) => line.slice(3)))
  const left = stashed.filter((path) => changed.has(path))
  if (left.length === 0 || left.length === stashed.length) return undefined
  const others = await partOfStash(root, stash, allBut(left))
  if (!(await gitSucceeds(root, ['stash', 'apply', '--quiet', others]))) {
    // Undo conflicts, so that all changes stay together in one stash.
    if (await hasConflicts(root))
      await discard(
        root,
        stashed.filter((path) => !changed.has(path)),
      )
    return undefined
  }
  await stageAgain(root, others, indexBefore)
  await reduceStash(root, stash, only(left))
  return { stashPreserved: true, leftInStash: left.map(readablePath) }
}

/**
 * Stages what was staged before the stash, merged with newer commits, and unstages everything else except for
 * conflicts. When Git applies a stash, it only stages new files, but after a conflict, it stages all of them.
 */
async function stageAgain(root: string, stash: string, indexBefore: string): Promise<void> {
  const open = await listUnmerged(root)
  const { tree, unclear } = await mergeStaged(root, stash, indexBefore)
  const whole = unclear.filter((path) => !open.includes(path))
  const input = joinPaths(allBut([...open, ...whole]))
  await git(root, ['reset', '--quiet', ...FROM_INPUT, tree], { input })
  if (whole.length === 0) return
  // If a staged version can't be merged, stage the whole file: if nothing were staged, the next commit would
  // include all changes. Keep a copy of the stash, because the staged version exists nowhere else.
  const add = [LITERAL, ...ANY_LINE_ENDS, 'update-index', '--add', '--remove', '-z', '--stdin']
  await runGit(root, add, { input: joinPaths(whole) })
  await keepCommit(root, stash)
}

/**
 * Merges what was staged before a stash with the present index. Returns a tree, and the files that it doesn't
 * contain in the right version.
 */
async function mergeStaged(
  root: string,
  stash: string,
  indexBefore: string,
): Promise<{ tree: string; unclear: string[] }> {
  const [base, staged] = [`${stash}^1`, `${stash}^2`]
  // Git only merges commits, and finds their common ancestor by itself.
  const ours = await git(root, ['commit-tree', indexBefore, '-p', base, '-m', 'index'], { env: OWN_IDENTITY })
  const merge = ['merge-tree', '--write-tree', '--no-messages', '--name-only', '-z', ours.trim(), staged]
  const [tree, ...unclear] = readPaths(await runGit(root, merge))
  if (tree !== undefined) return { tree, unclear }
  return mergeStagedFiles(root, { base, staged, indexBefore })
}

/** Does the same as `mergeStaged` for Git before version 2.38, but without following renamed files. */
async function mergeStagedFiles(
  root: string,
  { base, staged, indexBefore }: Record<'base' | 'staged' | 'indexBefore', string>,
): Promise<{ tree: string; unclear: string[] }> {
  const versions = await listVersions(root, { base, tree: staged })
  const others = await listVersions(root, { base, tree: indexBefore })
  const unclear: string[] = []
  for (const [path, version] of versions) {
    if (!others.has(path)) continue
    const [present, former, own] = await Promise.all(
      [indexBefore, base, staged].map((tree) => readFileOf(root, tree, readablePath(path))),
    )
    const merged = present && former && own && (await mergeTexts(root, present, former, own))
    if (merged) {
      const id = (await git(root, ['hash-object', '-w', '--stdin'], { input: merged })).trim()
      versions.set(path, `${version.split(' ', 1)[0]} ${id}`)
    } else {
      versions.delete(path)
      unclear.push(path)
    }
  }
  const tree = await withPrivateIndex(root, async (env) => {
    await git(root, ['read-tree', indexBefore], { env })
    await putVersions(root, versions, env)
    return writeTree(root, env)
  })
  return { tree, unclear }
}

/**
 * Undoes the conflicts of a restored stash. Their files get the committed version, and the stash is reduced to
 * them, so that it can be applied again. All other changes stay in the folder.
 */
export async function takeBackConflicts(folder: string, stash: string): Promise<StashOutcome> {
  const { root } = await requireRepository(folder)
  const versions = await listVersions(root, { base: `${stash}^1`, tree: stash })
  const stashed = [...versions.keys()]
  const conflicts = await listUnmerged(root)
  // Git also lists conflicts here that were resolved long ago, so compare their versions with the stash.
  const settled = readPaths(await runGit(root, ['ls-files', '--resolve-undo', '-z']))
  const resolved = new Set(
    settled.flatMap((line) => {
      const [, version, path = ''] = /^(\d+ \w+) 3\t(.+)$/s.exec(line) ?? []
      return version !== undefined && versions.get(path) === version ? path : []
    }),
  )
  // If files were renamed on one side, their old and new names belong together, so take back everything.
  const isWhole = await hasMergedRenames(root, stash, new Set(conflicts), stashed)
  const taken = new Set([...conflicts, ...stashed.filter((path) => isWhole || resolved.has(path))])
  const open = new Set(await listOpenConflicts(root))
  const edited = Array.from(taken, readablePath).filter((path) => !open.has(path))
  await withCopyKept(root, edited, () => discard(root, [...taken]))
  const left = stashed.filter((path) => taken.has(path))
  if (left.length === stashed.length) return keptIn(stash)
  const rest = await reduceStash(root, stash, only(left))
  return { ...keptIn(rest), leftInStash: left.map(readablePath) }
}

async function hasMergedRenames(
  root: string,
  stash: string,
  conflicts: ReadonlySet<string>,
  stashed: readonly string[],
): Promise<boolean> {
  if ([...conflicts].some((path) => !stashed.includes(path))) return true
  const changed = new Set(await listDifferent(root, `${stash}^1`, 'HEAD', 'd'))
  // If Git has merged somebody's changes to a file that the user has deleted, it has found it under a new name.
  const deleted = await listDifferent(root, `${stash}^1`, stash, 'D')
  return deleted.some((path) => changed.has(path) && !conflicts.has(path))
}

/** Gives files their committed version, and deletes new ones. */
async function discard(root: string, paths: readonly string[]): Promise<void> {
  await git(root, [LITERAL, 'reset', '--quiet', ...FROM_INPUT], { input: joinPaths(paths) })
  await revertAll(root, paths.map(readablePath))
}

const listUnmerged = async (root: string) =>
  readPaths(await runGit(root, ['diff', '--name-only', '--diff-filter=U', '-z']))

const hasConflicts = async (root: string) => (await listUnmerged(root)).length > 0
