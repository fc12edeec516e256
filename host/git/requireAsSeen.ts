import { join } from 'node:path'
import type { ProcedurePayload } from '../../renderer/contracts/procedures/catalogue.ts'
import { HostError } from '../http/hostError.ts'
import { listSome } from './gitFailure.ts'
import { currentBranch } from './readHead.ts'
import { readStatus } from './readStatus.ts'
import { stampOf } from './repositoryPrograms.ts'

export type AsSeen = ProcedurePayload<'gitCommit'>['asSeen']

const OTHER_BRANCH = 'other_branch'
const CHANGED_MEANWHILE = 'changed_meanwhile'

/** Throws if an agent has checked out another branch since the user pressed the commit button. */
export async function requireBranchOfCommit(folder: string, branch: string | undefined): Promise<void> {
  if (branch === undefined || (await currentBranch(folder)) === branch) return
  const sentence =
    'Nothing was committed, because another branch was checked out here in the meantime. Take a look, then commit again.'
  throw new HostError(409, OTHER_BRANCH, sentence)
}

/** Throws if an agent has checked out another branch since the user asked for a push, a pull or both. */
export async function requireBranchOfSync(folder: string, asSeen: AsSeen): Promise<void> {
  if (!asSeen || (await currentBranch(folder)) === asSeen.branch) return
  const sentence =
    'Nothing was pushed or pulled, because another branch was checked out here in the meantime. Take a look, then try again.'
  throw new HostError(409, OTHER_BRANCH, sentence)
}

/**
 * Throws if one of the files to commit has changed since the user saw its diff. Files that were only unstaged
 * since then are fine, because they stay as they are.
 *
 * Returns a function that checks whether a file was written since this call. Call it once the contents of the
 * commit are recorded, because an agent may still have written a file before that.
 */
export async function requireSeenRevisions(
  folder: string,
  asSeen: AsSeen,
  addAll: boolean,
): Promise<() => Promise<void>> {
  const revisions = Object.entries(asSeen?.revisions ?? {})
  if (revisions.length === 0) return () => Promise.resolve()
  const readStamps = () => Promise.all(revisions.map(([path]) => stampOf(join(folder, path))))
  const stamps = await readStamps()
  const { staged, unstaged, conflictFiles = [] } = await readStatus(folder, { detail: 'summary' })
  const present = new Set([...staged, ...unstaged, ...conflictFiles].map(markOf))
  const included = new Set([...staged, ...conflictFiles].map(({ path }) => path))
  const isUnstaged = (path: string) =>
    !addAll && !included.has(path) && unstaged.some((change) => change.path === path)
  const changed = revisions.flatMap(([path, revision]) =>
    present.has(markOf({ path, revision })) || isUnstaged(path) ? [] : path,
  )
  if (changed.length > 0) throw changedMeanwhile(changed)
  return async () => {
    // What is staged doesn't change with the files.
    const now = addAll ? await readStamps() : stamps
    const written = revisions.flatMap(([path], index) => (now[index] === stamps[index] ? [] : path))
    if (written.length > 0) throw changedMeanwhile(written)
  }
}

/**
 * Throws if one of the files to discard has changed since the user saw it. Files without changes are fine: the
 * client may only be repeating a request whose answer was lost.
 */
export async function requireUnchanged(
  folder: string,
  revisions: Readonly<Record<string, string>> = {},
): Promise<void> {
  const seen = new Map(Object.entries(revisions))
  if (seen.size === 0) return
  const { unstaged } = await readStatus(folder, { detail: 'summary' })
  const changed = unstaged.flatMap(({ path, revision }) =>
    seen.has(path) && seen.get(path) !== revision ? path : [],
  )
  if (changed.length === 0) return
  const sentence = `Nothing was discarded, because these files have changed in the meantime: ${listSome(changed)}. Take a look, then try again.`
  throw new HostError(409, CHANGED_MEANWHILE, sentence)
}

const markOf = ({ path, revision = '' }: { path: string; revision?: string | undefined }) =>
  `${revision}\0${path}`

export const changedMeanwhile = (paths: readonly string[]): HostError =>
  new HostError(
    409,
    CHANGED_MEANWHILE,
    `Nothing was committed, because these files have changed in the repository in the meantime: ${listSome(paths)}. Check the message, then commit again.`,
  )
