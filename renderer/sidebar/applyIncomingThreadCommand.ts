import type { Thread } from '../contracts/records/threads/thread.ts'
import type { ThreadCommand } from '../contracts/records/threads/threadCommand.ts'
import { useAppStore } from '../state/app/store.ts'
import { isThreadPinned } from '../state/threads/holds.ts'
import { catalogHostAdapter } from '../threads/actions/catalog/catalogHostAdapter.ts'
import { putAwayDoneThread } from '../threads/actions/catalog/finishThreadDone.ts'
import { forgetRemovedThread } from '../threads/actions/removal/deleteThreadCommand.ts'
import { worktreeGroupsCoveredBy } from '../threads/actions/removal/worktreeGroups.ts'
import { cleanupRemovedWorktreeGroups } from '../threads/actions/worktrees/deleteWorktreeGroup.ts'

const REMOVALS: ReadonlySet<ThreadCommand['kind']> = new Set([
  'delete',
  'delete-worktree-group',
  'remove-threads',
])
/**
 * Another window's deletion of a thread is ignored while this window's own command for the same thread is
 * running. After this delay, most of these commands have finished, and the deletion is applied.
 */
const ANSWERED_MS = 1000

/**
 * Closes what this window has open for threads that another window has deleted or finished. The host's new
 * list of threads isn't enough for this, because it never removes a thread that is shown, and closes no
 * windows or terminals.
 */
export function applyIncomingThreadCommand(command: ThreadCommand, connectionKey: string | undefined): void {
  const { threads } = useAppStore.getState()
  const hostIds = new Set(
    command.kind === 'remove-threads' || command.kind === 'delete-worktree-group'
      ? command.threadIds
      : [command.threadId],
  )
  const meant = threads.filter(
    ({ id, remoteId = id, remoteServerId }) => remoteServerId === connectionKey && hostIds.has(remoteId),
  )
  // This window also receives its own commands. A thread is pinned while such a command is running, and the
  // code that sent the command handles the rest, so skip pinned threads.
  const named = meant.filter(({ id }) => !isThreadPinned(id))
  // A thread that another window deletes while this window runs a command for it is skipped here, and would
  // stay visible. So apply the deletion again after a delay.
  if (named.length < meant.length && REMOVALS.has(command.kind))
    setTimeout(() => applyIncomingThreadCommand(command, connectionKey), ANSWERED_MS)
  const [thread] = named
  if (!thread) return

  if (command.kind === 'delete') forget(named, false)
  else if (command.kind === 'delete-worktree-group') forget(named, true)
  else if (command.kind === 'remove-threads' && command.action !== 'archive')
    forget(named, command.removeOwnedWorktrees === true)
  else if (command.kind === 'set-done' && command.done) putAwayDoneThread(thread)
}

function forget(deleted: readonly Thread[], withWorktrees: boolean): void {
  const emptied = withWorktrees ? worktreeGroupsCoveredBy(deleted, useAppStore.getState().threads) : []
  deleted.forEach(forgetRemovedThread)
  catalogHostAdapter(deleted[0]!)?.removeConfirmedThreads(deleted.map(({ id }) => id))
  cleanupRemovedWorktreeGroups(emptied)
}
