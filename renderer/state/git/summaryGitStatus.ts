import type { GitFileChange, GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'

/*
 * Quick refreshes usually request only a summary, which lists changed files without line counts. The counts
 * known from a full status are kept.
 */

/** Returns the git status to store. If the new one is a summary, adds the line counts known from before. */
export function mergeSummaryGitStatus(
  held: GitStatusEntry | undefined,
  next: GitStatusEntry,
): GitStatusEntry {
  if (!held || next.detail !== 'summary') return next
  const staged = withKnownCounts(next.staged, held.staged)
  const unstaged = withKnownCounts(next.unstaged, held.unstaged)
  const changes = [...staged, ...unstaged]
  return {
    ...next,
    hasRemote: next.hasRemote || held.hasRemote,
    remoteInfo: next.remoteInfo ?? held.remoteInfo,
    staged,
    unstaged,
    totalInsertions: changes.reduce((sum, { insertions }) => sum + insertions, 0),
    totalDeletions: changes.reduce((sum, { deletions }) => sum + deletions, 0),
  }
}

/** Whether a summary lists changes whose line counts are unknown, so that a full status should be read. */
export function summaryHasUnknownChanges(held: GitStatusEntry | undefined, next: GitStatusEntry): boolean {
  if (next.detail !== 'summary') return false
  const known = new Set([...(held?.staged ?? []), ...(held?.unstaged ?? [])].map(changeKey))
  return [...next.staged, ...next.unstaged].some((change) => !known.has(changeKey(change)))
}

function withKnownCounts(changes: GitFileChange[], held: GitFileChange[]): GitFileChange[] {
  const known = new Map(held.map((change) => [changeKey(change), change]))
  return changes.map((change) => {
    const { insertions, deletions } = known.get(changeKey(change)) ?? change
    return { ...change, insertions, deletions }
  })
}

function changeKey({ staged, path, oldPath = '', status }: GitFileChange): string {
  return [staged, path, oldPath, status].join('\0')
}
