import { randomUUID } from 'node:crypto'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import {
  locationAtPath,
  locationHostPath,
  type ProjectLocation,
} from '../../renderer/contracts/records/projects/location.ts'
import {
  McpServerConfigSchema,
  type McpServerConfig,
} from '../../renderer/contracts/records/extensions/mcpServer.ts'
import type { HostRuntimeItem, RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { isTurnActiveStatus, type Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { threadConfigsEqual } from '../../renderer/contracts/records/threads/threadConfigEquality.ts'
import type { SteerInput, ThreadInput } from '../../renderer/contracts/records/threads/threadInput.ts'
import { resolveLaunchMcpServers } from '../../renderer/contracts/settings/resolveLaunchMcpServers.ts'
import { NO_LIVE_SESSION_CODE } from '../../renderer/contracts/wire/names.ts'
import { errorItem } from '../agents/updateMapper.ts'
import { HostError } from '../http/hostError.ts'
import { toWaitingInput } from './followUps.ts'
import { toMessageContent, type PromptInput } from './promptInput.ts'
import { switchMarkers, type SwitchedInput } from './switchMarkers.ts'
import { requireThread } from './threadCommands.ts'
import type { ThreadParts } from './threadParts.ts'
import { ThreadSession } from './threadSession.ts'
import { transcriptOf } from './transcript.ts'

export type LaunchInput = Omit<ThreadInput, 'threadId'> &
  SwitchedInput & {
    /** Another agent worked on this thread before. */
    isHandoff?: boolean
  }

/** Runs the agents of all threads. What a client asks of a conversation comes through here. */
export type ThreadSupervisor = {
  /** Starts the thread's agent, or takes its session up again, and sends the input when there is any. */
  launch(thread: Thread, input: LaunchInput): void
  send(input: ThreadInput): void
  steer(input: SteerInput): Promise<void>
  /** Sends a queued message as soon as possible. */
  steerQueued(threadId: string, id: string): Promise<void>
  /** Whether an agent runs or starts for the thread. */
  isLive(threadId: string): boolean
  /** Lets the queue go on when the agent is free. */
  wake(threadId: string): void
  interrupt(threadId: string): Promise<void>
  close(threadId: string): Promise<void>
  answer(threadId: string, requestId: string, response: unknown): void
  requestItems(threadId: string): HostRuntimeItem[]
  /** What a thread's row leaves out because only its running agent can tell. */
  offers(threadId: string): Partial<Thread>
  /** Where the thread's agent works. */
  locationOf(threadId: string): ProjectLocation
  closeAll(): Promise<void>
}

export function createThreadSupervisor(parts: Omit<ThreadParts, 'threads'>): ThreadSupervisor {
  const { host, histories, feed, agents, followUps } = parts
  const { catalog, settings, signals, store, appVersion } = host
  const sessions = new Map<string, ThreadSession>()

  /** The message is in the history before anyone hears that it was taken. */
  function recordMessage(
    threadId: string,
    input: Pick<ThreadInput, 'userMessageItemId' | 'questionAnswer'> & SwitchedInput & PromptInput,
  ): void {
    feed.record(threadId, switchMarkers(histories, threadId, input))
    const content = toMessageContent(input)
    if (content.length === 0) return
    const itemId = input.userMessageItemId ?? `user-${randomUUID()}`
    if (histories.items.get(threadId, itemId)) return
    const { questionAnswer, config } = input
    const payload = { content, ...(questionAnswer && { questionAnswer }), model: config.model }
    const events: RuntimeEvent[] = [
      { type: 'item.started', threadId, itemId, itemType: 'user_message', payload },
      { type: 'item.completed', threadId, itemId },
    ]
    feed.record(threadId, events)
    feed.flush()
    // The next message goes to the same model, from whatever window.
    if (!threadConfigsEqual(catalog.thread(threadId)?.config, config)) feed.update(threadId, { config })
  }

  function startSession(thread: Thread, launch: LaunchInput, transcript: string): ThreadSession | undefined {
    const definition = agents.find(thread.agentKind)
    if (!definition) {
      const message = `${agents.label(thread.agentKind)} is not installed on this machine.`
      feed.record(thread.id, errorItem(thread.id, { message, reason: 'agent_not_installed' }))
      feed.update(thread.id, { status: 'error', attention: 'error', errorMessage: message })
      return undefined
    }
    const location = locationOf(thread)
    const session: ThreadSession = new ThreadSession({
      threadId: thread.id,
      definition,
      cwd: locationHostPath(location),
      config: launch.config,
      resume: thread.sessionRef?.providerSessionId,
      mcpServers: mcpServersOf(thread, launch),
      appVersion,
      feed,
      agents,
      transcript,
      nextInput() {
        const next = followUps.next(thread.id)
        if (next) recordMessage(thread.id, next)
        return next
      },
      onTurnEnded: () => signals.filesChanged(location),
      onFailed: () => holdQueue(thread.id),
      onTitle: (title) => adoptTitle(thread.id, title),
      onGone() {
        if (sessions.get(thread.id) === session) sessions.delete(thread.id)
      },
    })
    sessions.set(thread.id, session)
    return session
  }

  function mcpServersOf(thread: Thread, { config }: LaunchInput): McpServerConfig[] {
    const { mcpServers: entries = [] } = catalog.project(thread.projectId) ?? {}
    const mcpServers = entries.flatMap((entry) => McpServerConfigSchema.safeParse(entry).data ?? [])
    return resolveLaunchMcpServers(settings.read(), { mcpServers }, config.mcpServerOverrides).mcpServers
  }

  function locationOf({ projectId, worktreePath }: Thread): ProjectLocation {
    const project = catalog.project(projectId)
    if (!project)
      throw new HostError(404, 'project_not_found', 'The project of this thread no longer exists.')
    return worktreePath ? locationAtPath(project.location, worktreePath) : project.location
  }

  /** A name that the user or a client gave stays. */
  function adoptTitle(threadId: string, title: string): void {
    const thread = catalog.thread(threadId)
    if (!thread || thread.isTitleChosen || thread.title === title) return
    catalog.saveThread({ ...thread, title })
    host.events.publish({ type: 'remote-threads-changed' })
  }

  function holdQueue(threadId: string): void {
    if (followUps.queue(threadId)) followUps.pause(threadId)
  }

  function live(threadId: string): ThreadSession {
    const session = sessions.get(threadId)
    if (session) return session
    throw new HostError(409, NO_LIVE_SESSION_CODE, "The agent isn't running. Send a message to start it.")
  }

  function begin(thread: Thread, launch: LaunchInput, transcript: string): void {
    const earlier = sessions.get(thread.id)
    sessions.delete(thread.id)
    ignoreFailure(earlier?.close())
    const session = startSession(thread, launch, transcript)
    if (!session) return
    if (toMessageContent(launch).length > 0) session.send(launch)
    session.open().then(
      () => session.wake(),
      // The thread shows why.
      () => {
        if (sessions.get(thread.id) === session) sessions.delete(thread.id)
      },
    )
  }

  async function steerNow(threadId: string, input: ReturnType<typeof toWaitingInput>): Promise<void> {
    const session = live(threadId)
    followUps.steer(threadId, input)
    if (!session.isWorking) return session.wake()
    // Without steering the message waits for the end of the turn.
    if (!(await session.steer(input).catch(() => false))) return
    recordMessage(threadId, input)
    followUps.steer(threadId, null)
  }

  async function close(threadId: string): Promise<void> {
    const session = sessions.get(threadId)
    sessions.delete(threadId)
    const thread = catalog.thread(threadId)
    if (thread && (session || isTurnActiveStatus(thread.status))) {
      feed.update(threadId, { status: 'inactive', attention: 'none', sessionConfigOptions: null })
      host.events.publish({ type: 'thread-exited', threadId, exitCode: 0 })
    }
    await session?.close()
  }

  return {
    launch(thread, launch) {
      const running = launch.isHandoff ? undefined : sessions.get(thread.id)
      const hasInput = toMessageContent(launch).length > 0
      if (running && !hasInput) return
      // Fails here rather than once the command is noted as done.
      locationOf(thread)
      const transcript = transcriptOf(histories, thread.id)
      recordMessage(thread.id, launch)
      feed.update(thread.id, {
        status: hasInput ? 'working' : 'launching',
        attention: hasInput ? 'working' : 'none',
        config: launch.config,
        interruptedTurn: null,
      })
      // An agent that began with what could not be stored would do it twice when the client tries again.
      store.afterCommit(() => (running ? running.send(launch) : begin(thread, launch, transcript)))
    },
    send(input) {
      const session = live(input.threadId)
      recordMessage(input.threadId, input)
      store.afterCommit(() => session.send(input))
    },
    steer: (input) => steerNow(input.threadId, toWaitingInput(input)),
    steerQueued(threadId, id) {
      live(threadId)
      return steerNow(threadId, followUps.take(threadId, id))
    },
    isLive: (threadId) => sessions.has(threadId),
    wake: (threadId) => sessions.get(threadId)?.wake(),
    async interrupt(threadId) {
      // Whoever stops the agent does not want the next message sent at once.
      holdQueue(threadId)
      const session = sessions.get(threadId)
      await (session?.isOpen ? session.interrupt() : close(threadId))
    },
    close,
    answer(threadId, requestId, response) {
      if (sessions.get(threadId)?.answer(requestId, response)) return
      throw new HostError(404, 'request_not_found', 'The agent no longer waits for this answer.')
    },
    offers: (threadId) => sessions.get(threadId)?.offers ?? {},
    requestItems: (threadId) => sessions.get(threadId)?.requestItems ?? [],
    locationOf: (threadId) => locationOf(requireThread(host, threadId)),
    async closeAll() {
      const stopped = [...sessions].map(async ([threadId, session]) => {
        const startedAt = catalog.thread(threadId)?.activeTurnStartedAt
        const wasWorking = session.isWorking
        await session.close()
        if (!wasWorking) return
        feed.update(threadId, { interruptedTurn: { startedAt, reason: 'host_stopped' } })
      })
      await Promise.all(stopped)
      feed.flush()
    },
  }
}
