import { notBuiltSlice } from '../app/slice.ts'
import type { ThreadRuntimeUpdate } from '../../contracts/records/hostEvent.ts'
import type { Thread } from '../../contracts/records/thread.ts'
import type { PresentationMode, ThreadConfig } from '../../contracts/records/threadConfig.ts'
import type { Placement } from '../projects/reorderIds.ts'
import type { PendingThreadConfig, ThreadConfigSubmission } from './pendingConfig.ts'

export type ThreadsState = {
  /** In the user's own order, new threads first. */
  threads: Thread[]
  /** Threads whose worktree is still being made. */
  provisioningWorktreeThreadIds: Record<string, true>
  pendingThreadConfigByThreadId: Record<string, PendingThreadConfig>
  /** What the host last reported, or this client last launched with. */
  lastRuntimeConfigByThreadId: Record<string, ThreadConfig>
  /** What the live session was launched with, as the host reports it. */
  runtimeLaunchConfigByThreadId: Record<string, ThreadConfig>
  threadMentionToolsAvailableByThreadId: Record<string, boolean>
  /** Milliseconds since the epoch. */
  lastViewedAtByThreadId: Record<string, number>
  mcpLaunchCustomServerNamesByThreadId: Record<string, string[]>
}

export type NewThread = {
  threadId?: string
  projectId: string
  workspaceId?: string
  remoteServerId?: string
  remoteId?: string
  agentKind: string
  agentInstanceId?: string
  config: ThreadConfig
  /** The first prompt; the title is taken from it unless one is given. */
  prompt?: string
  title?: string
  worktreePath?: string
  worktreeBranch?: string
  worktreeProvisioning?: boolean
  /** The caller creates the thread on its host itself. */
  suppressHostCreateIntent?: boolean
  groupId?: string
  groupName?: string
  /** The pane whose place the thread takes. */
  replacePaneId?: string
  presentationMode?: PresentationMode
  /** False creates the thread without showing it. */
  focus?: boolean
  parentThreadId?: string
  prNumber?: number
}

export type ProviderSwitch = {
  agentKind: string
  agentInstanceId?: string
  config: ThreadConfig
  presentationMode: PresentationMode
}

export type ThreadRuntimeSnapshot = ThreadRuntimeUpdate & { threadId: string }

export type HostOwnedOptions = {
  /** The threads of this machine are rows of a host's catalogue, which alone may change their state. */
  preserveHostOwnedRootRows?: boolean
}

export type ThreadsSlice = ThreadsState & {
  createThread: (options: NewThread) => Thread
  applyProviderSwitch: (threadId: string, target: ProviderSwitch) => void
  deleteThread: (threadId: string) => void
  renameThread: (threadId: string, title: string) => void
  setThreadWorkspace: (threadId: string, workspaceId: string | undefined) => void
  setThreadWorktree: (
    threadId: string,
    worktreePath: string | undefined,
    branch?: string,
    options?: { preserveProvisioning?: boolean },
  ) => void
  finishWorktreeProvisioning: (threadId: string) => void
  archiveThread: (threadId: string) => void
  unarchiveThread: (threadId: string) => void
  markThreadDone: (threadId: string) => void
  unmarkThreadDone: (threadId: string) => void
  starThread: (threadId: string) => void
  unstarThread: (threadId: string) => void
  purgeStaleArchivedThreads: (days: number) => void
  archiveOldDoneThreads: (days: number) => void
  /** Moves the time of the last activity forward, never back. */
  touchThread: (threadId: string, at?: string) => void
  markThreadViewed: (threadId: string) => void
  markThreadsViewed: (threadIds: string[]) => void
  setThreadMcpLaunchCustomServerNames: (threadId: string, names: string[]) => void
  reorderThreads: (movedId: string, targetId: string, placement: Placement) => void
  reorderThreadsAcrossProjects: (movedId: string, targetId: string, placement: Placement) => void
  reorderThreadBlock: (threadIds: string[], targetId: string, placement: Placement) => void

  updateThreadConfig: (threadId: string, config: ThreadConfig) => void
  /** Call with the configuration being sent, and settle the answer with `finishThreadConfigSubmission`. */
  markThreadConfigSubmitted: (threadId: string, config: ThreadConfig) => ThreadConfigSubmission | null
  /** An uncertain failure is no definite one: the host may have taken the configuration. */
  finishThreadConfigSubmission: (
    threadId: string,
    submission: ThreadConfigSubmission | null,
    failedDefinitely: boolean,
  ) => void

  updateThreadRuntime: (threadId: string, update: ThreadRuntimeUpdate) => void
  markThreadExited: (threadId: string) => void
  markThreadsInactiveOnLaunch: (options?: HostOwnedOptions) => void
  reconcileRuntimeSnapshots: (
    snapshots: ThreadRuntimeSnapshot[],
    knownThreadIds?: ReadonlySet<string>,
    options?: HostOwnedOptions,
  ) => void
}

export const createThreadsSlice = notBuiltSlice<ThreadsSlice>('threads slice', () => ({
  threads: [],
  provisioningWorktreeThreadIds: {},
  pendingThreadConfigByThreadId: {},
  lastRuntimeConfigByThreadId: {},
  runtimeLaunchConfigByThreadId: {},
  threadMentionToolsAvailableByThreadId: {},
  lastViewedAtByThreadId: {},
  mcpLaunchCustomServerNamesByThreadId: {},
}))
