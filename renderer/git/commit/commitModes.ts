import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import type { SharedSettings } from '../../contracts/settings/sharedSettings.ts'
import type { GitSyncCommand } from '../../threads/actions/git/gitSync.ts'

export type CommitMode = 'commit' | 'commit-push'

export const availableCommitModes = (hasRemote: boolean): CommitMode[] =>
  hasRemote ? ['commit', 'commit-push'] : ['commit']

/** The stored mode where it is possible, else the one that goes furthest. */
export function effectiveCommitMode(
  stored: SharedSettings['commitDefaultAction'],
  hasRemote: boolean,
): CommitMode {
  const modes = availableCommitModes(hasRemote)
  return modes.find((mode) => mode === stored) ?? modes.at(-1)!
}

export function syncMenuCommands({ tracking, ahead, behind }: GitStatusEntry): GitSyncCommand[] {
  const canPull = Boolean(tracking) && behind > 0
  return [
    ...(canPull ? (['pull', 'pullRebase'] as const) : []),
    ...(ahead > 0 || !tracking ? (['push'] as const) : []),
    ...(canPull && ahead > 0 ? (['sync', 'syncRebase'] as const) : []),
  ]
}
