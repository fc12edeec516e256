/*
 * Works out from the state of a branch which commit modes and sync commands can be offered. These
 * are pure functions, and CommitBox builds its buttons and menus from their results in the order
 * given.
 */
import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import type { SharedSettings } from '../../contracts/settings/sharedSettings.ts'
import type { GitSyncCommand } from '../gitSync.ts'

export type CommitMode = SharedSettings['commitDefaultAction']

type Possible = { hasRemote: boolean; canCreatePr: boolean }

export const availableCommitModes = ({ hasRemote, canCreatePr }: Possible): CommitMode[] => [
  'commit',
  ...(hasRemote ? (['commit-push'] as const) : []),
  ...(hasRemote && canCreatePr ? (['commit-push-pr'] as const) : []),
]

/** Returns the stored mode if it is possible, otherwise one that pushes if there is a remote. */
export function effectiveCommitMode(stored: CommitMode, possible: Possible): CommitMode {
  // A stored 'commit' is kept in any case, because that mode is always available.
  if (availableCommitModes(possible).includes(stored)) return stored
  return possible.hasRemote ? 'commit-push' : 'commit'
}

export const pullCommands = ({ tracking, behind, mergeInProgress }: GitStatusEntry): GitSyncCommand[] =>
  tracking && behind > 0 && !mergeInProgress ? ['pull', 'pullRebase'] : []

/**
 * Syncing needs commits on both sides: 2 ahead and 1 behind gives all five commands, while 0 ahead
 * and 1 behind gives only the two pulls. An untracked branch gets just 'push'.
 */
export function syncMenuCommands(status: GitStatusEntry): GitSyncCommand[] {
  const pulls = pullCommands(status)
  return [
    ...pulls,
    ...(status.ahead > 0 || !status.tracking ? (['push'] as const) : []),
    ...(pulls.length > 0 && status.ahead > 0 ? (['sync', 'syncRebase'] as const) : []),
  ]
}
