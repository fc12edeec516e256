import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { FirstMessage } from '../../renderer/contracts/records/threads/threadCommand.ts'
import type {
  ThreadConfig,
  ThreadPermissions,
} from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { SteerInput, ThreadInput } from '../../renderer/contracts/records/threads/threadInput.ts'
import type { GoalChange } from '../agents/goals/followGoal.ts'
import type { AgentRegistry } from '../agents/agentRegistry.ts'
import type { Histories } from '../history/histories.ts'
import type { HostContext } from '../hostContext.ts'
import type { SessionFinder } from '../sessionImport/sessionFinder.ts'
import type { ServerChoice } from './agentStarter.ts'
import type { FollowUps } from './followUps.ts'
import type { LaunchInput } from './launchInput.ts'
import type { PlaceTaken, WorktreeMove } from './placeOfThread.ts'
import type { PromptInput } from './promptInput.ts'
import type { ThreadFeed } from './threadFeed.ts'

/** The services that the routes and procedures of threads share. */
export type ThreadParts = {
  host: HostContext
  agents: AgentRegistry
  histories: Histories
  feed: ThreadFeed
  followUps: FollowUps
  sessionFinder: SessionFinder
  threads: ThreadSupervisor & TerminalThreads & FirstMessages
}

/** Runs the agents of all threads. Everything that a client asks of an agent goes through here. */
export type ThreadSupervisor = {
  /** Starts the thread's agent or resumes its session, and sends the input, if there is any. */
  launch(thread: Thread, input: LaunchInput): void
  /** Stores a message in its thread until `launch` is called with its id. Runs in the open transaction. */
  hold(thread: Thread, input: LaunchInput): void
  /** Marks the pending message as unsent, and shows the reason in the thread. */
  giveUp(threadId: string, reason: string): void
  /** Marks the pending message as unsent until the user answers a question, and notifies them of it. */
  askBeforeSending(threadId: string, reason: string): void
  /** Starts the agent that the next new thread of a project is likely to want. */
  prewarm(project: Project, agentKind: string, servers: ServerChoice): Promise<void>
  send(input: ThreadInput): void
  steer(input: SteerInput): Promise<void>
  /** Withdraws the steering message, which is meant for the running turn, unless the agent already has it. */
  withdrawSteer(threadId: string, id?: string): void
  /** Turns a queued message into a steering one, which the agent gets during its turn if it can. */
  steerQueued(threadId: string, id: string): Promise<void>
  /** Sets the permissions of the thread and of its queued messages. Runs in the open transaction. */
  setPermissions(threadId: string, permissions: ThreadPermissions): void
  /**
   * Restores the thread's usual settings after a message that the host sent with other settings. Messages
   * that were queued in the meantime get the usual settings, too. Permissions that the user has changed since
   * are kept.
   */
  restoreConfig(threadId: string, usual: ThreadConfig): void
  /** Whether an agent runs or starts for the thread. */
  isLive(threadId: string): boolean
  liveThreadIds(): string[]
  /** Sends the next queued message if the agent is free. */
  wake(threadId: string): void
  interrupt(threadId: string): Promise<void>
  /** Cancels a task that the thread's agent has delegated. No-op if the task has ended. */
  cancelRun(threadId: string, runId: string): Promise<void>
  /** Resolves once the agent has accepted the change. */
  changeGoal(change: GoalChange): Promise<void>
  close(threadId: string): Promise<void>
  /**
   * Rejects messages and keeps agents from starting while the conversation is reverted, because
   * anything new would be removed with the rest.
   */
  whileReverting<T>(threadId: string, work: () => Promise<T>): Promise<T>
  /**
   * Rejects messages and keeps agents from starting in these worktrees while
   * they are deleted, also for new threads.
   */
  whileDeletingWorktrees<T>(worktreePaths: readonly string[], work: () => Promise<T>): Promise<T>
  /** Ends the thread's agent without a change to the thread's row. The next message starts it again. */
  unload(threadId: string): void
  answer(threadId: string, requestId: string, response: unknown): void
  /** Runs an action that a background task offers. */
  runTaskAction(
    threadId: string,
    actionId: string,
    payload: Record<string, unknown> | undefined,
  ): Record<string, unknown>
  requestItems(threadId: string): HostRuntimeItem[]
  /** Fields that aren't stored with the thread, because only its running agent provides them. */
  liveFieldsOf(threadId: string): Partial<Thread>
  launchConfigOf(threadId: string): Thread['config'] | undefined
  /** Where the thread's agent works. */
  locationOf(threadId: string): ProjectLocation
  /** Ends agents that have been idle since the given time. The next message resumes their sessions. */
  closeIdle(since: number, onlyThreadId?: string): void
  closeAll(): Promise<void>
}

export type TerminalThreads = {
  /** Types a prompt into the agent's terminal interface without submitting it. */
  stage(threadId: string, input: Pick<PromptInput, 'prompt' | 'segments'>): void
}
export type FirstMessages = {
  /**
   * Accepts a new thread's first message in the open transaction. From then on, the
   * host delivers it without the client.
   */
  begin(thread: Thread, message: FirstMessage): void
  /**
   * Moves a thread from its project's folder into a new worktree. Messages that are sent in the meantime
   * wait. Resolves once the worktree exists; the setup script and the restart of a running agent follow.
   */
  moveToWorktree(threadId: string, move: WorktreeMove): Promise<PlaceTaken>
  /** Finishes moving threads into their new worktrees, if the host was stopped while it moved them. */
  finishMoves(): void
}
