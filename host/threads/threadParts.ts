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

/** What the conversations of a host are made of, for those who serve them. */
export type ThreadParts = {
  host: HostContext
  agents: AgentRegistry
  histories: Histories
  feed: ThreadFeed
  followUps: FollowUps
  sessionFinder: SessionFinder
  threads: ThreadSupervisor & TerminalThreads & FirstMessages
}

/** Runs the agents of all threads. What a client asks of a conversation comes through here. */
export type ThreadSupervisor = {
  /** Starts the thread's agent, or takes its session up again, and sends the input when there is any. */
  launch(thread: Thread, input: LaunchInput): void
  /** Keeps a first message with its thread until `launch` is called with its id. A part of the open transaction. */
  hold(thread: Thread, input: LaunchInput): void
  /** No agent will get the message that is on its way. The thread says so, and why. */
  giveUp(threadId: string, reason: string): void
  /** Starts the agent that the next new thread of a project is likely to want. */
  prewarm(project: Project, agentKind: string, servers: ServerChoice): Promise<void>
  send(input: ThreadInput): void
  steer(input: SteerInput): Promise<void>
  /** Takes a steering message back, unless the agent has it already. */
  withdrawSteer(threadId: string, id?: string): void
  /** Sends a queued message as soon as possible. */
  steerQueued(threadId: string, id: string): Promise<void>
  /** Says what the agent may do from now on, also with what was written before. A part of the open transaction. */
  permit(threadId: string, permissions: ThreadPermissions): void
  /**
   * Takes back the settings of a message that was not the user's, also from what was written while they held. What the user
   * has allowed or forbidden meanwhile goes on to hold.
   */
  restoreConfig(threadId: string, usual: ThreadConfig): void
  /** Whether an agent runs or starts for the thread. */
  isLive(threadId: string): boolean
  liveThreadIds(): string[]
  /** Lets the queue go on when the agent is free. */
  wake(threadId: string): void
  interrupt(threadId: string): Promise<void>
  /** Stops one of the agents that the thread's agent gave work to. Nothing happens to one that has ended. */
  cancelRun(threadId: string, runId: string): Promise<void>
  /** Waits until the agent has taken it. */
  changeGoal(change: GoalChange): Promise<void>
  close(threadId: string): Promise<void>
  /** Keeps messages and agents away while the conversation is taken back: whatever came then would go with the rest. */
  takeBack<T>(threadId: string, work: () => Promise<T>): Promise<T>
  /** Keeps messages and agents away from worktrees while these are deleted, those of new threads too. */
  clearOut<T>(worktreePaths: readonly string[], work: () => Promise<T>): Promise<T>
  /** Ends the thread's idle agent, of which the user needn't know. The next message starts it again. */
  unload(threadId: string): void
  answer(threadId: string, requestId: string, response: unknown): void
  /** Does what a background task offers. */
  act(
    threadId: string,
    actionId: string,
    payload: Record<string, unknown> | undefined,
  ): Record<string, unknown>
  requestItems(threadId: string): HostRuntimeItem[]
  /** What a thread's row leaves out because only its running agent can tell. */
  offers(threadId: string): Partial<Thread>
  launchConfigOf(threadId: string): Thread['config'] | undefined
  /** Where the thread's agent works. */
  locationOf(threadId: string): ProjectLocation
  /** Ends the agents that have had nothing to do since then. The next message takes their sessions up again. */
  closeIdle(since: number, onlyThreadId?: string): void
  closeAll(): Promise<void>
}

export type TerminalThreads = {
  /** Puts a prompt into the agent's own input without sending it. */
  stage(threadId: string, input: Pick<PromptInput, 'prompt' | 'segments'>): void
}
export type FirstMessages = {
  /** Takes a new thread's first message in the open transaction. From here on nobody else is needed to bring it on. */
  begin(thread: Thread, message: FirstMessage): void
  /**
   * Takes a thread out of its project's folder into a new worktree. What is written to it meanwhile waits for the new place.
   * Resolves once it is there; the set-up and the start of the agent, where one ran, follow.
   */
  moveToWorktree(threadId: string, move: WorktreeMove): Promise<PlaceTaken>
  /** For moves that the host's end cut off. */
  finishMoves(): void
}
