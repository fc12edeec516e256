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
 * How long to wait before a deletion by another window is applied again. It was skipped because this window
 * was running its own command for the same thread, which has usually finished by then.
 */
const ANSWERED_MS = 1000

/**
 * Applies a command of another window: removes the threads that it has deleted, and closes the windows and
 * terminals of deleted and done threads. The host's next list of threads doesn't do this: it closes no
 * windows or terminals, and never removes a thread that is visible here.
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
  // This window also receives its own commands. While such a command is running, its thread is pinned. Skip
  // pinned threads, because the code that sent the command does the rest.
  const named = meant.filter(({ id }) => !isThreadPinned(id))
  // Another window may have deleted one of the pinned threads, which were skipped here. Apply the deletion
  // again after a delay, or else the thread would stay visible.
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
