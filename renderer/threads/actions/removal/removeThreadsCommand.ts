import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { locationAtPath } from '../../../contracts/records/projects/location.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { type Seen, seenNow } from '../../../runtime/connections/seenNow.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { registerHostThreadRemoval } from '../../../state/threads/hostThreadCreation.ts'
import type { HostConnectionAdapter } from '../../hostConnectionAdapter.ts'
import { catalogHostAdapter } from '../catalog/catalogHostAdapter.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { archiveThreadAtOnce } from '../catalog/threadCommands.ts'
import { findExperimentByCandidateThread } from '../../../state/app/useExperimentsStore.ts'
import { reportCommandFailure } from '../outcomes/reportCommandFailure.ts'
import { cleanupRemovedWorktreeGroups, deleteWorktreeGroup } from '../worktrees/deleteWorktreeGroup.ts'
import {
  deleteThreadCommand,
  forgetRemovedThread,
  isProvisioning,
  isUnknownToHost,
} from './deleteThreadCommand.ts'
import { confirmLosses, searchForLosses } from '../worktrees/worktreeLosses.tsx'
import { termsAsSeen, termsTogether, confirmStoppingAgents } from './confirmStoppingAgents.ts'
import { withSideChats, worktreeGroupsCoveredBy } from './worktreeGroups.ts'
import { closeThreadWindow } from '../navigation/routeWindowNavigation.ts'
import { archiveThreadsOptimistically } from '../../../remote/catalog/optimisticRemovals.ts'

type Removal = 'archive' | 'delete' | 'delete with worktrees'

export const archiveThreadsCommand = (threads: readonly Thread[], beforehand?: () => void) =>
  confirmStoppingAgents(threads, (_terms, seen) => {
    beforehand?.()
    removeThreadsCommand(threads, 'archive', seen)
  })
export const deleteThreadsCommand = (threads: readonly Thread[]) =>
  removeThreadsCommand(threads, 'delete', seenNow())
/**
 * Deletes threads, and each worktree whose threads are all among them. Asks the user first if
 * uncommitted work would be lost.
 */
export async function deleteThreadsAndWorktreesCommand(threads: readonly Thread[]): Promise<void> {
  const seen = seenNow()
  const { threads: all, projects } = useAppStore.getState()
  const going = withSideChats(threads, all)
  const worktrees = worktreeGroupsCoveredBy(going, all).flatMap(({ projectId, worktreePath }) => {
    const project = projects.find(({ id }) => id === projectId)
    return project ? locationAtPath(project.location, worktreePath) : []
  })
  if (await confirmLosses(searchForLosses(worktrees)))
    removeThreadsCommand(going, 'delete with worktrees', seen)
}

/**
 * Removes threads with one command per host, if the host supports that. This command must not stop agents
 * that have started since the user was asked. So threads whose agents the user saw working get a separate
 * command, which may stop them.
 */
function removeThreadsCommand(threads: readonly Thread[], removal: Removal, seen: Seen): void {
  const byId = new Map(threads.map((thread) => [thread.id, thread]))
  const removable = [...byId.values()].filter(({ id }) => !findExperimentByCandidateThread(id))
  const groups = new Map<string, Thread[]>()
  for (const thread of removable) {
    const host = catalogHostAdapter(thread)
    const owner = host ? `${host.kind}:${host.connectionKey ?? ''}` : 'this window'
    // Use a separate command for threads whose agents the user has seen working, because only that one may
    // stop agents. But to delete a worktree, a single command must remove all of its threads.
    const isApart = removal !== 'delete with worktrees' && !termsAsSeen([thread], seen).unlessAtWork
    const key = `${owner} ${isApart}`
    groups.set(key, [...(groups.get(key) ?? []), thread])
  }
  for (const group of groups.values()) ignoreFailure(removeGroup(group, removal, seen))
}

async function removeGroup(threads: readonly Thread[], removal: Removal, seen: Seen): Promise<void> {
  const host = threads[0] && catalogHostAdapter(threads[0])
  if (!host || threads.length === 1) return removeOneByOne(threads, removal, seen)
  const takesAll = await supportsBulkRemoval(host)
  if (takesAll) await removeThreadsOnHost(host, threads, removal, seen)
  else removeOneByOne(threads, removal, seen)
}

async function supportsBulkRemoval(host: HostConnectionAdapter): Promise<boolean> {
  try {
    return await host.supportsBulkThreadRemoval()
  } catch {
    return false // The host then gets one command per thread.
  }
}

function removeOneByOne(threads: readonly Thread[], removal: Removal, seen: Seen): void {
  if (removal === 'archive')
    return threads.forEach((thread) => archiveThreadAtOnce(thread.id, termsAsSeen([thread], seen)))
  const deleteOne = (thread: Thread) => deleteThreadCommand(thread, seen)
  if (removal === 'delete') return threads.forEach(deleteOne)

  const groups = worktreeGroupsCoveredBy(threads, useAppStore.getState().threads)
  const covered = new Set(groups.flatMap(({ threadIds }) => threadIds))
  for (const { projectId, worktreePath, threadIds } of groups) {
    const members = threads.filter(({ id }) => threadIds.includes(id))
    const onGroupChanged = () => members.forEach(deleteOne)
    deleteWorktreeGroup(projectId, worktreePath, members, seen, {
      onGroupChanged,
      agreesToLoss: async () => true,
    })
  }
  for (const thread of threads) if (!covered.has(thread.id)) deleteOne(thread)
}

async function removeThreadsOnHost(
  host: HostConnectionAdapter,
  threads: readonly Thread[],
  removal: Removal,
  seen: Seen,
): Promise<void> {
  const isDeletion = removal !== 'archive'
  const { deleteThread } = useAppStore.getState()
  const unborn = isDeletion ? threads.filter(isUnknownToHost) : []
  for (const { id } of unborn) deleteThread(id)
  const known = threads.filter((thread) => !unborn.includes(thread) && host.hostThreadId(thread.id))
  if (known.length < 2) return removeOneByOne(known, removal, seen)

  const ids = known.map(({ id }) => id)
  const hostIds = ids.flatMap((id) => host.hostThreadId(id) ?? [])
  const removals = isDeletion
    ? known.filter(isProvisioning).map(({ id }) => registerHostThreadRemoval(id))
    : []
  const settleRemovals = (isRemoved: boolean) => removals.forEach((settle) => settle(isRemoved))
  const unpin = ids.map((id) => host.pinThread(id))
  try {
    await archiveThreadsOptimistically(ids, () =>
      host.sendThreadCommand({
        kind: 'remove-threads',
        threadId: hostIds[0]!,
        threadIds: hostIds,
        action: isDeletion ? 'delete' : 'archive',
        ...(removal === 'delete with worktrees'
          ? termsTogether(known, seen, host.hostThreadId)
          : termsAsSeen(threads, seen)),
        ...(removal === 'delete with worktrees' && { removeOwnedWorktrees: true }),
      }),
    )
    if (!isDeletion) return ids.forEach((id) => closeThreadWindow(id))
    const emptied =
      removal === 'delete with worktrees'
        ? worktreeGroupsCoveredBy(known, useAppStore.getState().threads)
        : []
    known.forEach(forgetRemovedThread)
    host.removeConfirmedThreads(ids)
    settleRemovals(true)
    cleanupRemovedWorktreeGroups(emptied)
  } catch (error) {
    settleRemovals(false)
    // The host refuses to remove any of the threads if a single one can't be removed: it belongs to an
    // experiment, shares its worktree with another project, or has an agent that has started working. So try
    // them one by one.
    if (
      error instanceof RemoteRequestError &&
      ['experiment_owned', 'worktree_shared', 'agent_at_work', 'overtaken'].includes(error.code ?? '')
    )
      removeOneByOne(known, removal, seen)
    else reportCommandFailure(error)
  } finally {
    unpin.forEach((release) => release())
  }
}
