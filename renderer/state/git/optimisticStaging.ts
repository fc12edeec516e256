import {
  type GitFileChange,
  type GitStatusEntry,
  isIncludedInCommitAll,
} from '../../contracts/records/git/gitStatus.ts'

/*
 * Predicts how staging files changes a git status, to show it before the host has staged anything. The host's
 * next status replaces the prediction. Each function returns the same object if there is nothing to stage or
 * unstage.
 */

export function stageFile(status: GitStatusEntry, path: string): GitStatusEntry {
  const conflict = status.conflictFiles?.find((change) => change.path === path)
  if (conflict) {
    return {
      ...status,
      conflictFiles: status.conflictFiles?.filter((change) => change !== conflict),
      staged: [...without(status.staged, path), { ...asStaged(conflict), status: 'M' }],
    }
  }
  const change = status.unstaged.find((each) => each.path === path)
  if (!change) return status
  return {
    ...status,
    unstaged: without(status.unstaged, path),
    staged: addByPath(status.staged, asStaged(change)),
  }
}

export function unstageFile(status: GitStatusEntry, path: string): GitStatusEntry {
  const change = status.staged.find((each) => each.path === path)
  if (!change) return status
  return {
    ...status,
    staged: without(status.staged, path),
    unstaged: addByPath(status.unstaged, asUnstaged(change)),
  }
}

export function stageAll(status: GitStatusEntry): GitStatusEntry {
  const moved = status.unstaged.filter(isIncludedInCommitAll)
  if (moved.length === 0) return status
  return {
    ...status,
    unstaged: status.unstaged.filter((change) => !isIncludedInCommitAll(change)),
    staged: moved.map(asStaged).reduce(addByPath, status.staged),
  }
}

export function unstageAll(status: GitStatusEntry): GitStatusEntry {
  if (status.staged.length === 0) return status
  const unstaged = status.staged.map(asUnstaged)
  return { ...status, staged: [], unstaged: unstaged.reduce(addByPath, status.unstaged) }
}

/** Call when the user has saved a file in the editor. */
export function saveFile(status: GitStatusEntry, path: string): GitStatusEntry {
  const note = (change: GitFileChange) => (change.path === path ? asOwn(change) : change)
  return {
    ...status,
    staged: status.staged.map(note),
    unstaged: status.unstaged.map(note),
    ...(status.conflictFiles && { conflictFiles: status.conflictFiles.map(note) }),
  }
}

/**
 * Removes the revision of what the user has just changed. The host only reports the new one with its next
 * status, and would refuse a commit before that, because the user seems not to have seen the change.
 */
function asOwn({ revision: _old, ...change }: GitFileChange): GitFileChange {
  return change
}

const asStaged = (change: GitFileChange): GitFileChange => ({
  ...asOwn(change),
  staged: true,
  status: change.status === '?' ? 'A' : change.status,
})

const asUnstaged = (change: GitFileChange): GitFileChange => ({ ...asOwn(change), staged: false })

function without(changes: GitFileChange[], path: string): GitFileChange[] {
  return changes.filter((change) => change.path !== path)
}

/** A file can have staged and unstaged changes. Moving one to the other adds up their line counts. */
function addByPath(changes: GitFileChange[], moved: GitFileChange): GitFileChange[] {
  if (!changes.some((change) => change.path === moved.path)) return [...changes, moved]
  return changes.map((change) =>
    change.path === moved.path
      ? {
          ...moved,
          insertions: change.insertions + moved.insertions,
          deletions: change.deletions + moved.deletions,
        }
      : change,
  )
}
