import { locationAtPath } from '../../../contracts/records/projects/location.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { t } from '../../../frame/text/t.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import type { Seen } from '../../../runtime/connections/seenNow.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { HostConnectionAdapter } from '../../hostConnectionAdapter.ts'
import { ports } from '../../ports.ts'
import { catalogHostAdapter } from '../catalog/catalogHostAdapter.ts'
import { findExperimentByCandidateThread } from '../../../state/app/useExperimentsStore.ts'
import { reportCommandFailure } from '../outcomes/reportCommandFailure.ts'
import { termsTogether } from '../removal/confirmStoppingAgents.ts'
import type { WorktreeGroup } from '../removal/worktreeGroups.ts'
import { forgetWorktreeState } from './forgetWorktreeState.ts'
import { removeProjectWorktree } from './removeProjectWorktree.ts'
import { confirmLosses, searchForLosses } from './worktreeLosses.tsx'
import { cancelWorktreeOperations, worktreeOperationKey } from './worktreeOperations.ts'
import { archiveThreadsOptimistically } from '../../../remote/catalog/optimisticRemovals.ts'

type Options = {
  /**
   * Set if the user has only asked to delete the threads. Called instead of deleting anything if the worktree
   * must stay: the user has created it, or the host knows of other threads or projects in it.
   */
  onGroupChanged?: () => void
  /** Asks the user if uncommitted work would be lost, unless an earlier question has already shown that. */
  agreesToLoss?: () => Promise<boolean>
}

/**
 * Deletes threads together with the worktree that only they use. `threads` are as the user saw them when
 * agreeing, so that an agent which has started after that isn't stopped.
 */
export function deleteWorktreeGroup(
  projectId: string,
  worktreePath: string,
  threads: readonly Thread[],
  seen: Seen,
  options: Options = {},
): void {
  const threadIds = threads.map(({ id }) => id)
  const project = useAppStore.getState().projects.find(({ id }) => id === projectId)
  if (!project || threadIds.some(findExperimentByCandidateThread)) return
  // The host's command needs at least one thread in the worktree. Without threads, this window deletes the
  // worktree itself.
  const host = threadIds.length > 0 ? catalogHostAdapter(project) : undefined
  const location = locationAtPath(project.location, worktreePath)
  const isAgreed = options.agreesToLoss ?? (() => confirmLosses(searchForLosses([location])))
  const deletion = host
    ? deleteOnHost(host, project, { worktreePath, threads, seen, isAgreed }, options.onGroupChanged)
    : deleteHere(project, worktreePath, { threadIds, isAgreed })
  deletion.catch(reportKeptWorktree)
}

type Deletion = {
  worktreePath: string
  threads: readonly Thread[]
  seen: Seen
  isAgreed: () => Promise<boolean>
}

class WorktreeKept extends Error {}

async function deleteOnHost(
  host: HostConnectionAdapter,
  project: Project,
  { worktreePath, threads, seen, isAgreed }: Deletion,
  onGroupChanged: (() => void) | undefined,
): Promise<void> {
  const current = useAppStore.getState().threads
  const threadIds = threads.map(({ id }) => id)
  const hostIds = threadIds.flatMap((threadId) => {
    const thread = current.find(({ id }) => id === threadId)
    const owner = thread && ports.owningHostAdapter(thread)
    return owner?.sessionKey === host.sessionKey ? owner.hostId : []
  })
  // Stop if any of the threads belongs to another host. That host would have to be asked before its thread
  // loses the worktree.
  if (hostIds.length === 0 || hostIds.length !== threadIds.length) return

  const unpin = threadIds.map((threadId) => host.pinThread(threadId))
  try {
    await archiveThreadsOptimistically(threadIds, async () => {
      // Ask about uncommitted work only after hiding the threads, because the host takes a while to search
      // for it and usually finds none.
      if (!(await isAgreed())) throw new WorktreeKept()
      await host.sendThreadCommand({
        kind: 'delete-worktree-group',
        threadId: hostIds[0]!,
        projectId: host.hostId,
        worktreePath,
        threadIds: hostIds,
        ...(onGroupChanged && { unlessOfUser: true }),
        ...termsTogether(threads, seen, (id) => hostIds[threadIds.indexOf(id)]),
      })
    })
    cancelWorktreeOperations(worktreeOperationKey(project, worktreePath))
    host.removeConfirmedThreads(threadIds)
    forgetWorktreeState(project.id, worktreePath, project.remoteServerId)
  } catch (error) {
    if (error instanceof WorktreeKept) return
    const isShared = isRefusedAs('worktree_shared', error)
    const isStaying =
      isShared || ['worktree_threads_changed', 'worktree_of_user'].some((code) => isRefusedAs(code, error))
    const fallback = isStaying ? onGroupChanged : undefined
    fallback?.()
    // Tell the user if another project uses the worktree, because nothing in this project shows why it wasn't
    // deleted.
    if (isShared || !fallback) reportKeptWorktree(error)
  } finally {
    unpin.forEach((release) => release())
  }
}

async function deleteHere(
  project: Project,
  worktreePath: string,
  { threadIds, isAgreed }: { threadIds: readonly string[] } & Pick<Deletion, 'isAgreed'>,
): Promise<void> {
  if (!(await isAgreed())) return
  const { threads, deleteThread } = useAppStore.getState()
  const branchHint = threads.find(
    (thread) => threadIds.includes(thread.id) && thread.worktreeBranch,
  )?.worktreeBranch
  for (const threadId of threadIds) deleteThread(threadId)
  // Stop the agents first, because they must not write into a folder that is being removed.
  await Promise.allSettled(threadIds.map((threadId) => callHost('closeThread', { threadId })))
  await removeProjectWorktree(project, worktreePath, { branchHint })
}

const reportKeptWorktree = (error: unknown) =>
  reportCommandFailure(error, { title: t("The worktree couldn't be removed.") })

/**
 * Forgets what this window knows about these worktrees. Call after the host has removed them together with
 * their threads.
 */
export function cleanupRemovedWorktreeGroups(groups: readonly WorktreeGroup[]): void {
  const { projects } = useAppStore.getState()
  for (const { projectId, worktreePath } of groups) {
    const project = projects.find(({ id }) => id === projectId)
    if (project) cancelWorktreeOperations(worktreeOperationKey(project, worktreePath))
    forgetWorktreeState(projectId, worktreePath, project?.remoteServerId)
  }
}

function isRefusedAs(code: string, error: unknown): boolean {
  return error instanceof RemoteRequestError && error.status === 409 && error.code === code
}
