import type { GitFileChange, GitStatusEntry, GitSummary } from '../../contracts/records/git/gitStatus.ts'
import { useAppStore } from '../../state/app/store.ts'
import { folderStatus } from '../../state/git/folderStatus.ts'
import { worktreeKey } from '../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'

/**
 * Applies the git summaries that a paired host sends for its threads' folders, keyed by the
 * host's thread ids.
 */
export function applyRemoteGitSummaries(
  connectionKey: string,
  summaries: Readonly<Record<string, GitSummary>>,
): void {
  const told = new Set<string>()
  for (const { remoteServerId, remoteId, worktreePath, projectId } of useAppStore.getState().threads) {
    const summary = remoteServerId === connectionKey && remoteId ? summaries[remoteId] : undefined
    if (!summary) continue
    // Update each folder only once. Hundreds of threads may share it, and comparing its files is slow.
    const folder = `${projectId}\0${worktreePath ?? ''}`
    if (told.has(folder)) continue
    told.add(folder)
    const git = useGitStatusStore.getState()
    const status = withGitSummary(folderStatus(git, projectId, worktreePath), summary)
    if (worktreePath) git.setRemoteWorktreeSummary(worktreeKey(projectId, worktreePath), status)
    else git.setStatus(projectId, status)
  }
}

/**
 * Merges a new summary into the git status of a folder. Keeps the list of changed files. If the branch or the
 * line counts no longer match that list, marks the status as a summary, because the list is outdated.
 */
export function withGitSummary(held: GitStatusEntry | undefined, summary: GitSummary): GitStatusEntry {
  const { isRepo, branch, ahead, behind, totalInsertions, totalDeletions } = summary
  const { staged = [], unstaged = [], headSha, mergeInProgress, mergeMessage, conflictFiles } = held ?? {}
  const {
    conflictsOutside,
    unfinishedCommand,
    isFolderGone,
    isPartOfRepository,
    isPushedElsewhere,
    unallowedPrograms,
  } = held ?? {}
  const files = [...staged, ...unstaged]
  const isSame =
    held !== undefined &&
    held.isRepo === isRepo &&
    held.branch === branch &&
    sumOf(files, 'insertions') === totalInsertions &&
    sumOf(files, 'deletions') === totalDeletions
  return {
    detail: (isSame && held.detail) || 'summary',
    isRepo,
    branch,
    tracking: held?.tracking ?? '',
    hasRemote: held?.hasRemote ?? false,
    remoteInfo: held?.remoteInfo ?? null,
    ahead,
    behind,
    totalInsertions,
    totalDeletions,
    staged,
    unstaged,
    ...(headSha !== undefined && { headSha }),
    ...(mergeInProgress !== undefined && { mergeInProgress }),
    ...(unfinishedCommand !== undefined && { unfinishedCommand }),
    ...(mergeMessage !== undefined && { mergeMessage }),
    ...(conflictFiles !== undefined && { conflictFiles }),
    ...(conflictsOutside !== undefined && { conflictsOutside }),
    ...(!isRepo && isFolderGone && { isFolderGone }),
    ...(isPartOfRepository && { isPartOfRepository }),
    ...(isPushedElsewhere && { isPushedElsewhere }),
    ...(unallowedPrograms !== undefined && { unallowedPrograms }),
  }
}

function sumOf(files: readonly GitFileChange[], field: 'insertions' | 'deletions'): number {
  return files.reduce((sum, file) => sum + file[field], 0)
}
