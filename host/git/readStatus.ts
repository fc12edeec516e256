import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { GitFileChange, GitStatusEntry } from '../../renderer/contracts/records/gitStatus.ts'
import { git } from './git.ts'
import { countChangedLines, countLinesOfFiles, type LineCounts } from './lineCounts.ts'
import { parseStatus } from './parseStatus.ts'
import { describeRemote, mainRemote, readRemotes } from './remotes.ts'
import { findRepository, type Repository } from './repository.ts'

type Options = { detail?: 'summary' | 'full' | undefined; signal?: AbortSignal | undefined }

const STATUS = ['status', '--porcelain=v2', '-z', '--branch', '--untracked-files=all', '--find-renames']

/** The state of a folder's files. All of git's own work runs side by side, so it takes as long as the longest part. */
export async function readStatus(
  folder: string,
  { detail = 'full', signal }: Options = {},
): Promise<GitStatusEntry> {
  const repository = await findRepository(folder)
  if (!repository) return NOT_A_REPOSITORY

  const { prefix } = repository
  const isFull = detail === 'full'
  const noCounts: LineCounts = new Map()
  const [status, remotes, stagedCounts, unstagedCounts] = await Promise.all([
    git(folder, prefix ? [...STATUS, '--', '.'] : STATUS, { signal }).then((output) =>
      parseStatus(output, prefix),
    ),
    readRemotes(repository),
    isFull ? countChangedLines(folder, { staged: true, signal }) : noCounts,
    isFull ? countChangedLines(folder, { staged: false, signal }) : noCounts,
  ])
  const { branch, headSha, tracking, ahead, behind, conflicts } = status
  const untracked = status.unstaged.filter((file) => file.status === '?').map(({ path }) => path)
  const untrackedCounts = isFull ? await countLinesOfFiles(folder, untracked) : noCounts
  const staged = withCounts(status.staged, stagedCounts)
  const unstaged = withCounts(status.unstaged, new Map([...unstagedCounts, ...untrackedCounts]))
  const remote = mainRemote(remotes, tracking)
  return {
    detail,
    isRepo: true,
    branch,
    ...(headSha !== undefined && { headSha }),
    tracking,
    hasRemote: remotes.length > 0,
    remoteInfo: remote ? describeRemote(remote) : null,
    ahead,
    behind,
    totalInsertions: sum(staged, 'insertions') + sum(unstaged, 'insertions'),
    totalDeletions: sum(staged, 'deletions') + sum(unstaged, 'deletions'),
    ...mergeState(repository, conflicts.length > 0),
    conflictFiles: withCounts(conflicts, unstagedCounts),
    staged,
    unstaged,
  }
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
 * Conflicts can also come from changes that were put back after a merge. To the user that is the same state: files
 * to resolve, and a way back.
 */
function mergeState({ gitDir }: Repository, hasConflicts: boolean): Partial<GitStatusEntry> {
  const isMerging = existsSync(join(gitDir, 'MERGE_HEAD'))
  if (!isMerging) return { mergeInProgress: hasConflicts }
  const messageFile = join(gitDir, 'MERGE_MSG')
  const message = existsSync(messageFile) ? readFileSync(messageFile, 'utf8') : ''
  // Git appends the list of conflicts as comments, which belong to an editor.
  const mergeMessage = message.replace(/^#.*\n?/gm, '').trim()
  return { mergeInProgress: true, ...(mergeMessage && { mergeMessage }) }
}

function withCounts(files: readonly GitFileChange[], counts: LineCounts): GitFileChange[] {
  return files.map((file) => ({ ...file, ...counts.get(file.path) }))
}

function sum(files: readonly GitFileChange[], count: 'insertions' | 'deletions'): number {
  return files.reduce((total, file) => total + file[count], 0)
}
