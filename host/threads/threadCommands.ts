import { isSameData } from '../../renderer/contracts/helpers/isSameData.ts'
import { makeThreadTitle } from '../../renderer/contracts/helpers/makeThreadTitle.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { isThreadAtWork, type Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { permissionsOf, withPermissions } from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { SteerInput, ThreadStart } from '../../renderer/contracts/records/threads/threadInput.ts'
import type {
  FirstMessage,
  PutAwayTerms,
  ThreadCommand,
  ThreadCommandOf,
} from '../../renderer/contracts/records/threads/threadCommand.ts'
import { moveBeside } from '../catalog/reorder.ts'
import { refuseCandidateWorktrees, refuseToLeaveExperiment } from '../experiments/experimentStore.ts'
import { requireReachableFolder } from '../files/silentFolders.ts'
import type { HostContext } from '../hostContext.ts'
import { refuseOvertaken } from '../events/refuseOvertaken.ts'
import { HostError } from '../http/hostError.ts'
import { noteDeletedSessions } from '../sessionImport/deletedSessions.ts'
import { isNotTrusted } from '../trust/trustedFolders.ts'
import { trustedPlace } from '../trust/trustedPlace.ts'
import { newThread } from './newThread.ts'

/** The commands that only change or delete a thread's row in the database. */
export type RowCommand = Exclude<
  ThreadCommand,
  {
    kind:
      | 'create'
      | 'start'
      | 'fork'
      | 'import-session'
      | 'set-permissions'
      | 'delete-worktree-group'
      | 'remove-threads'
  }
>

/**
 * Applies a command to a thread's row in the database. Synchronous, so that the same transaction can also
 * record that the command was handled.
 */
export function applyThreadCommand(host: HostContext, command: RowCommand): void {
  const { catalog } = host
  const { threadId } = command
  const change = (patch: Partial<Thread>, ...removed: (keyof Thread)[]) => {
    const next = { ...requireThread(host, threadId), ...patch }
    for (const member of removed) delete next[member]
    catalog.saveThread(next)
  }
  const stayInExperiment = () => refuseToLeaveExperiment(host.store, requireThread(host, threadId))
  const now = new Date().toISOString()

  switch (command.kind) {
    case 'rename':
      return change({ title: command.title, isTitleChosen: true })
    case 'set-starred':
      return change({ starred: command.starred })
    case 'set-done':
      refuseAgentsAtWork(host, command, [threadId])
      return command.done
        ? change({ done: true, doneAt: now, starred: false })
        : change({ done: false }, 'doneAt')
    case 'archive':
      refuseAgentsAtWork(host, command, [threadId])
      return archiveThreads(host, [threadId])
    case 'unarchive':
      return change({ archived: false, updatedAt: now }, 'archivedAt')
    case 'acknowledge':
      // The thread may not exist: windows also mark threads as seen that couldn't be created on this host.
      if (catalog.thread(threadId)?.status === 'finished') change({ status: 'idle' })
      return host.store.afterCommit(() => host.signals.threadSeen(threadId))
    case 'delete':
      refuseAgentsAtWork(host, command, [threadId])
      refuseCandidateWorktrees(host, [threadId])
      return deleteThreads(host, [threadId])
    case 'set-worktree': {
      const { worktreePath, worktreeBranch } = command
      return change({ worktreePath, ...(worktreeBranch && { worktreeBranch }), updatedAt: now })
    }
    case 'prepare-worktree':
      // The client creates the worktree with a separate procedure, so this command changes nothing.
      return undefined
    case 'set-group':
      if (command.groupId !== requireThread(host, threadId).groupId) stayInExperiment()
      return change({ groupId: command.groupId, groupName: command.groupName })
    case 'clear-group':
      stayInExperiment()
      return change({}, 'groupId', 'groupName')
    case 'set-workspace':
      return command.workspaceId === null
        ? change({ updatedAt: now }, 'workspaceId')
        : change({ workspaceId: command.workspaceId, updatedAt: now })
    case 'reorder':
    case 'reorder-flat': {
      const moved = command.kind === 'reorder' ? command.threadIds : [threadId]
      const ids = catalog.threads().map(({ id }) => id)
      return catalog.orderThreads(moveBeside(ids, moved, command.targetThreadId, command.placement))
    }
    default:
      return command satisfies never
  }
}

/** Creates a thread. If it exists, returns it unchanged: a client that got no answer repeats the command. */
export function createThread(
  { catalog }: HostContext,
  command: ThreadCommandOf<'create'> | ThreadCommandOf<'start'>,
): Thread {
  const known = catalog.thread(command.threadId)
  if (known) return known
  if (!catalog.project(command.projectId)) {
    throw new HostError(404, 'project_not_found', 'This project no longer exists.')
  }
  const { threadId: id, projectId, agentKind, config, groupId, groupName, parentThreadId, prNumber } = command
  const title = command.title || ('prompt' in command && makeThreadTitle(command.prompt)) || 'New thread'
  const thread: Thread = {
    ...newThread({ id, projectId, title, agentKind, config }, command),
    ...(command.presentationMode && { presentationMode: command.presentationMode }),
    ...(groupId && { groupId }),
    ...(groupName && { groupName }),
    ...(parentThreadId && { parentThreadId }),
    ...(prNumber !== undefined && { prNumber }),
  }
  catalog.saveThread(thread)
  return thread
}

/** Where a thread will work that doesn't exist yet. */
export type PlannedPlace = {
  projectId?: string | undefined
  worktreePath?: string | undefined
  worktreeBranch?: string | undefined
  newWorktree?: Pick<NonNullable<FirstMessage['newWorktree']>, 'createBranch' | 'startPoint'> | undefined
}

/**
 * Throws if a folder of the thread doesn't respond, or if the user doesn't trust its files yet. Call this
 * before sending a message, because that reads the worktree, the project's plugins and the files that the
 * message names, and starts an agent there.
 */
export async function requireThreadFolders(
  { catalog }: HostContext,
  threadId: string,
  planned: PlannedPlace = {},
): Promise<void> {
  const thread = catalog.thread(threadId)
  const projectId = planned.projectId ?? thread?.projectId
  const project = projectId === undefined ? undefined : catalog.project(projectId)
  const folder = project && locationHostPath(project.location)
  if (folder !== undefined) await requireReachableFolder(folder)
  const worktree = thread?.worktreePath ?? planned.worktreePath
  if (worktree !== undefined) await requireReachableFolder(worktree)
  const { newWorktree, worktreeBranch } = planned
  const startPoint = newWorktree?.createBranch === false ? worktreeBranch : newWorktree?.startPoint
  if (worktree !== undefined) await trustedPlace(worktree)
  else if (folder !== undefined) await trustedPlace(folder, startPoint)
}

/**
 * Like `requireThreadFolders`, but returns false if the user has only opened the thread, and doesn't trust its
 * files yet. Opening a thread starts its agent early, and must neither run what its folder names nor ask.
 */
export async function mayStartAgent(
  host: HostContext,
  start: Partial<Omit<ThreadStart, 'threadId'>> & { threadId: string },
  planned?: PlannedPlace,
): Promise<boolean> {
  const { threadId, prompt, segments, userMessageItemId, providerSwitch } = start
  const known = host.catalog.thread(threadId)
  const modes = [known?.presentationMode, start.presentationMode]
  const isSameAgent = !known || !start.agentKind || start.agentKind === known.agentKind
  const isOnlyOpened =
    !prompt &&
    !segments?.length &&
    !userMessageItemId &&
    !providerSwitch &&
    isSameAgent &&
    !modes.includes('terminal')
  try {
    await requireThreadFolders(host, threadId, planned)
    return true
  } catch (error) {
    if (isOnlyOpened && isNotTrusted(error)) return false
    throw error
  }
}

export function requireThread({ catalog }: HostContext, threadId: string): Thread {
  const thread = catalog.thread(threadId)
  if (thread) return thread
  throw new HostError(404, 'thread_not_found', 'This thread no longer exists.')
}

/**
 * Call before threads are archived, deleted, marked as done, closed or moved. Throws if an agent is working
 * in one of them and the user doesn't know that, because the client's list was outdated or the command
 * arrives late.
 */
export function refuseAgentsAtWork(
  host: HostContext,
  { unlessAtWork, unlessOthersWork, asSeen }: PutAwayTerms,
  threadIds: readonly string[],
): void {
  const { catalog } = host
  refuseOvertaken(host, asSeen, threadIds)
  if (!unlessAtWork && !unlessOthersWork) return
  const threads = threadIds.flatMap((id) =>
    unlessOthersWork?.includes(id) ? [] : (catalog.thread(id) ?? []),
  )
  if (!threads.some(isThreadAtWork)) return
  const message = 'An agent has started working there in the meantime, so the thread was left as it is.'
  throw new HostError(409, 'agent_at_work', message)
}

/**
 * Whether the turn that the user wants to stop is over. Throws if the agent is in another turn by now,
 * because a phone may deliver "Stop" much later.
 */
export function isTurnOver({ catalog }: HostContext, threadId: string, turnId: string | undefined): boolean {
  const thread = catalog.thread(threadId)
  if (!turnId || !thread || thread.turnId === turnId) return false
  if (!isThreadAtWork(thread)) return true
  const message =
    "What you wanted to stop had already ended. The agent is working on something else now and wasn't stopped."
  throw new HostError(409, 'turn_over', message)
}

/**
 * Throws if the permissions were changed on another device after the user chose the ones in this command. A
 * phone may deliver the command much later.
 */
export function refuseOvertakenPermissions(
  host: HostContext,
  { threadId, permissions, unlessOtherThan }: ThreadCommandOf<'set-permissions'>,
): void {
  const { title, config } = requireThread(host, threadId)
  const held = permissionsOf(config)
  // Accept permissions that the thread already has: a client that got no answer repeats the command.
  if (!unlessOtherThan || [permissions, ...unlessOtherThan].some((known) => isSameData(known, held))) return
  // Names the thread, as the user may be looking at another one by now.
  const message = `The permissions of "${title}" were changed elsewhere, so your earlier choice wasn't applied.`
  throw new HostError(409, 'permissions_overtaken', message)
}

/** Gives a message the thread's current permissions, unless the user has chosen others for it. */
export function withHeldPermissions<Input extends Pick<SteerInput, 'config' | 'keepsPermissions'>>(
  { catalog }: HostContext,
  threadId: string,
  { keepsPermissions, ...input }: Input,
) {
  const held = keepsPermissions && catalog.thread(threadId)
  return held ? { ...input, config: withPermissions(input.config, held.config) } : input
}

export function archiveThreads(host: HostContext, threadIds: readonly string[]): void {
  refuseCandidateWorktrees(host, threadIds)
  const { catalog } = host
  const now = new Date().toISOString()
  for (const id of threadIds) {
    const thread = catalog.thread(id)
    if (thread && !thread.archived) {
      catalog.saveThread({ ...thread, archived: true, archivedAt: now, updatedAt: now })
    }
  }
}

/** Deletes threads. Threads that no longer exist are ignored. */
export function deleteThreads({ catalog, signals, store }: HostContext, threadIds: readonly string[]): void {
  noteDeletedSessions(
    store,
    threadIds.flatMap((id) => catalog.thread(id) ?? []),
  )
  for (const id of threadIds) {
    catalog.removeThread(id)
    signals.threadRemoved(id)
  }
}
