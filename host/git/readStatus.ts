import { existsSync } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import {
  type GitFileChange,
  type GitStatusEntry,
  isCommittable,
} from '../../renderer/contracts/records/git/gitStatus.ts'
import { countChanges } from './countChanges.ts'
import { unallowedPrograms } from './git.ts'
import { readChanges } from './readChanges.ts'
import { countUnpushed, isPushedUntracked } from './readHead.ts'
import { readSummary, type Summary } from './readSummary.ts'
import { countUntracked } from './readUntracked.ts'
import { describeRemote, mainRemote, readRemotes } from './remotes.ts'
import { findRepository, misreadPathError, headReflogOf, type Repository } from './repository.ts'
import { describeOpenConflictsOutside, unfinishedCommand, unfinishedMessage } from './unfinished.ts'
import { retryOnce } from './retryOnce.ts'

type Options = {
  detail?: 'summary' | 'full' | undefined
  signal?: AbortSignal | undefined
  /**
   * Called with the ignored paths as soon as Git has listed them, so that the caller needn't request them
   * separately. The paths have the same format as `ignored` in `Summary`.
   */
  tellIgnored?: ((paths: string[]) => void) | undefined
  /**
   * The previous status, if there is one. Most of its files are still changed, so their changed lines are
   * counted while Git looks for the current changes.
   */
  earlier?: GitStatusEntry | undefined
}

/** Returns the Git status of a folder. A deleted folder counts as no repository. */
export function readStatus(folder: string, options: Options = {}): Promise<GitStatusEntry> {
  return retryOnce(() => readStatusOnce(folder, options), options.signal)
}

async function readStatusOnce(folder: string, options: Options): Promise<GitStatusEntry> {
  const { detail = 'full' } = options
  const repository = await findRepository(folder)
  if (!repository) return existsSync(folder) ? NOT_A_REPOSITORY : { ...NOT_A_REPOSITORY, isFolderGone: true }
  if (repository.isMisread) throw misreadPathError()

  const [{ changed, untracked, staged, head }, remotes, programs] = await Promise.all([
    detail === 'full'
      ? readWithCounts(folder, repository, options)
      : readSummary(folder, repository, options),
    readRemotes(repository),
    unallowedPrograms(folder),
  ])
  const { branch, commit, tracking, behind } = head
  const remote = mainRemote(remotes, tracking)
  const [ahead, isPushed, unstaged, conflictFiles] = await Promise.all([
    countUnpushed(folder, head, remotes.length),
    remote && branch && !tracking ? isPushedUntracked(folder, branch, remote.name) : false,
    withFileTimes(folder, [...changed.files, ...untracked]),
    withFileTimes(folder, changed.conflicts),
  ])
  return {
    detail,
    isRepo: true,
    ...(repository.prefix && { isPartOfRepository: true }),
    branch,
    ...(commit !== undefined && { headSha: commit }),
    tracking,
    hasRemote: remotes.length > 0,
    remoteInfo: remote ? describeRemote(remote) : null,
    ahead,
    behind,
    ...((isPushed || ahead < head.ahead) && { isPushedElsewhere: true }),
    totalInsertions: sum([...staged, ...unstaged], 'insertions'),
    totalDeletions: sum([...staged, ...unstaged], 'deletions'),
    ...(await mergeState(folder, repository, changed.conflicts.length > 0)),
    conflictFiles,
    staged,
    unstaged,
    ...(programs.length > 0 && { unallowedPrograms: programs }),
  }
}

/**
 * Reads the status with the number of changed lines. Only compares files that the summary lists as changed,
 * and begins with those from the earlier status while Git reads the summary: starting Git takes longer than
 * most comparisons.
 */
async function readWithCounts(
  folder: string,
  repository: Repository,
  { signal, tellIgnored, earlier }: Options,
): Promise<Summary> {
  const count = countChanges(folder, earlier, signal)
  const found = await readSummary(folder, repository, { signal, withIgnored: tellIgnored !== undefined })
  tellIgnored?.(found.ignored)
  const { conflicts } = found.changed
  // The project can't commit some changes in submodules, such as new files there. Don't count the lines of
  // these submodules: Git's diffs leave most of them out. They are added to the result as they are.
  const submodules = found.changed.files.filter((file) => !isCommittable(file))
  const files = found.changed.files.filter(isCommittable)
  const [changed, untracked, staged] = await Promise.all([
    conflicts.length > 0
      ? readChanges(folder, { staged: false, among: [...files, ...conflicts], signal })
      : count.unstaged(files).then((counted) => ({ files: counted, conflicts })),
    countUntracked(folder, found.untracked),
    count.staged(found.staged),
  ])
  return { ...found, changed: { ...changed, files: [...changed.files, ...submodules] }, untracked, staged }
}

const MAX_TIMED_FILES = 5_000

/** Adds the time of the last write to each file's revision, since Git has no id for unstaged contents. */
function withFileTimes(folder: string, changes: GitFileChange[]): Promise<GitFileChange[]> {
  return Promise.all(
    changes.map(async (change, index) => {
      if (index >= MAX_TIMED_FILES) return change
      const path = join(folder, change.path)
      // A commit in a submodule doesn't change the submodule's folder, so use the time of its reflog.
      const written = (change.isRepository && (await headReflogOf(path))) || path
      const found = await lstat(written).catch(() => undefined)
      if (!found) return change
      return { ...change, revision: `${change.revision ?? ''}:${found.mtimeMs}:${found.size}` }
    }),
  )
}

const NOT_A_REPOSITORY: GitStatusEntry = {
  isRepo: false,
  branch: '',
  tracking: '',
  hasRemote: false,
  remoteInfo: null,
  ahead: 0,
  behind: 0,
  totalInsertions: 0,
  totalDeletions: 0,
  staged: [],
  unstaged: [],
}

/**
 * Describes an unfinished merge, or anything else that has left conflicts: a rebase, or stashed changes that
 * were restored. To the user, this is all the same: files to resolve, a commit, and a way to abort.
 */
async function mergeState(
  folder: string,
  repository: Repository,
  hasConflicts: boolean,
): Promise<Partial<GitStatusEntry>> {
  const command = await unfinishedCommand(folder)
  if (!command) return { mergeInProgress: hasConflicts }
  const mergeMessage = unfinishedMessage(repository)
  const conflictsOutside = repository.prefix && (await describeOpenConflictsOutside(folder))
  return {
    mergeInProgress: true,
    unfinishedCommand: command,
    ...(mergeMessage && { mergeMessage }),
    ...(conflictsOutside && { conflictsOutside }),
  }
}

function sum(files: readonly GitFileChange[], count: 'insertions' | 'deletions'): number {
  return files.reduce((total, file) => total + file[count], 0)
}
