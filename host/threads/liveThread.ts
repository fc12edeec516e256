import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { isModelBeforeSetup } from '../../renderer/contracts/records/agents/capabilities.ts'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { isHomeProjectId } from '../../renderer/contracts/records/projects/project.ts'
import { isTurnActiveStatus, type Thread } from '../../renderer/contracts/records/threads/thread.ts'
import {
  type ThreadConfig,
  type ThreadPermissions,
  withPermissions,
} from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { SteerInput } from '../../renderer/contracts/records/threads/threadInput.ts'
import { NO_LIVE_SESSION_CODE } from '../../renderer/contracts/wire/names.ts'
import type { ThreadAgents } from '../agents/agentRegistry.ts'
import type { GoalChange } from '../agents/goals/followGoal.ts'
import { sessionToResume } from '../agents/sessionToResume.ts'
import { errorItem } from '../agents/updateMapper.ts'
import type { UsageLog } from '../agents/usage/usageLog.ts'
import { isAttached } from '../agentTools/isAttached.ts'
import { AgentBrowser } from '../browser/agents/agentBrowser.ts'
import { AgentDevices } from '../devices/agentDevices.ts'
import { learnSelection } from '../crossagents/learnSelections.ts'
import type { FileCheckpoints } from '../git/fileCheckpoints.ts'
import { HostError } from '../http/hostError.ts'
import { showMcpApps } from '../mcp/threadServers.ts'
import type { Memories } from '../memory/memories.ts'
import type { ActivityLog } from '../profile/activityLog.ts'
import { createAgentContext } from './agentContext.ts'
import { adoptTitle, followAgent } from './agentChoices.ts'
import type { AgentStarter } from './agentStarter.ts'
import { toWaitingInput, type WaitingInput } from './followUps.ts'
import type { LaunchInput } from './launchInput.ts'
import type { MessageRecord } from './messageRecord.ts'
import { toMessageContent } from './promptInput.ts'
import { changedSetUp, hasChangedServersOrAccount } from './startAnew.ts'
import { switchOfWaiting } from './switchMarkers.ts'
import type { RuntimeChange } from './threadFeed.ts'
import type { ThreadParts } from './threadParts.ts'
import { ROW_ASLEEP } from './threadRow.ts'
import { ThreadSession } from './threadSession.ts'
import { turnCutByHost } from './turnCutByHost.ts'

/** The services that threads need to run their agents. */
export type SupervisorParts = Pick<ThreadParts, 'host' | 'histories' | 'feed' | 'followUps'> & {
  agents: ThreadAgents
  usage: UsageLog
  activity: ActivityLog
}

/** What all live threads share. */
export type LiveThreadParts = SupervisorParts & {
  starter: AgentStarter
  messages: MessageRecord
  checkpoints: FileCheckpoints
  memories: Memories
  /** The threads that have an agent. Each adds and removes itself. */
  live: Map<string, LiveThread>
  locationOf(thread: Thread): ProjectLocation
  /** Ends idle agents of other threads if there are too many. Throws if none is idle. */
  makeRoomForAgent(): void
  isHostEnding(): boolean
}

type Agent =
  | { at: 'none' }
  /** `message`: the one that waits until the agent is set up. It is in the history already. */
  | { at: 'running'; session: ThreadSession; message?: LaunchInput | undefined; isToldOfDelay?: boolean }
  /** No other agent starts until this one has ended and saved its session. `next` starts one then. */
  | { at: 'ending'; session: ThreadSession; ended: Promise<void>; next?: LaunchInput | undefined }

const hasContent = (input: LaunchInput | undefined): input is LaunchInput =>
  input !== undefined && toMessageContent(input).length > 0

/**
 * The agent of one thread, and the messages on their way to it. At most one agent works on a thread at a time.
 * Decides which message comes next, and whether the agent must start anew for it.
 */
export class LiveThread {
  readonly #id: string
  readonly #parts: LiveThreadParts
  #agent: Agent = { at: 'none' }

  constructor(id: string, parts: LiveThreadParts) {
    this.#id = id
    this.#parts = parts
  }

  /** Undefined while the former agent ends, even if another one will start. */
  get session(): ThreadSession | undefined {
    return this.#agent.at === 'running' ? this.#agent.session : undefined
  }

  /** Whether an agent runs or will start. */
  get isLive(): boolean {
    return this.#agent.at === 'running' || (this.#agent.at === 'ending' && this.#agent.next !== undefined)
  }

  get isIdle(): boolean {
    return this.session !== undefined && !this.#isBusy && !this.session.hasOpenCalls
  }

  /** Whether a further message has to wait for an earlier one. */
  get #isBusy(): boolean {
    const agent = this.#agent
    if (agent.at === 'running') return agent.session.isWorking || agent.message !== undefined
    return agent.at === 'ending' && hasContent(agent.next)
  }

  get #row(): Thread | undefined {
    return this.#parts.host.catalog.thread(this.#id)
  }

  requireSession(): ThreadSession {
    if (this.session) return this.session
    throw new HostError(409, NO_LIVE_SESSION_CODE, "The agent isn't running. Send a message to start it.")
  }

  launch(thread: Thread, asked: LaunchInput): void {
    const { messages, feed, host, locationOf, makeRoomForAgent } = this.#parts
    const launch = messages.toLaunch(this.#id, asked, this.isLive)
    if (this.isLive && !launch.isHandoff) {
      if (hasContent(launch)) messages.inOneWrite(() => this.#deliver(launch))
      return
    }
    // Throw now if the thread has no folder. The agent only starts after the client's command was recorded
    // as done, and the command can't fail any more then.
    locationOf(thread)
    if (!this.isLive) makeRoomForAgent()
    messages.inOneWrite(() => {
      messages.add(this.#id, launch)
      feed.updateNow(this.#id, {
        config: launch.config,
        // `interruptedTurn` stays as it is if there is no message, so that the user is still offered to
        // continue that turn.
        ...(hasContent(launch) ? beginsWith(launch) : { status: 'launching', attention: 'none' }),
      })
      host.store.afterCommit(() => this.#startWith(launch))
    })
  }

  send(input: LaunchInput): void {
    if (!this.isLive) this.requireSession()
    this.#parts.messages.inOneWrite(() => this.#deliver(input))
  }

  #deliver(input: LaunchInput): void {
    const { followUps, feed, messages, host } = this.#parts
    const queue = followUps.queue(this.#id)
    // The user has resumed the queue, but its messages wait until the agent has started. The new message must
    // wait behind them.
    const isAfterQueue = queue !== null && !queue.paused && queue.items.length > 0
    // Keep the message in the queue until its turn begins. There it stays
    // visible after a stop, a crash or a kill.
    if (this.#isBusy || isAfterQueue) {
      followUps.addSent({ ...input, threadId: this.#id })
      return host.store.afterCommit(() => this.wake())
    }
    const mustRestart = this.#mustRestartFor(input)
    messages.add(this.#id, input)
    feed.updateNow(this.#id, beginsWith(input))
    // The agent gets the message only once it is stored in the database. If storing it fails, the client
    // sends it again, and the agent would otherwise do the work twice.
    host.store.afterCommit(() => {
      if (mustRestart || this.#agent.at !== 'running') return this.#startWith(input)
      this.#agent.message = input
      this.wake()
    })
  }

  /** Gives the agent the next message, if it is free. */
  wake(): void {
    const agent = this.#agent
    if (agent.at !== 'running' || !agent.session.isFree) return
    try {
      const input = agent.message ?? this.#takeNext()
      agent.message = undefined
      if (input) agent.session.work(input)
    } catch (error) {
      agent.session.breakOff(error)
    }
  }

  /** Takes the next message from the queue. Returns undefined if the agent has to start anew for it. */
  #takeNext(): LaunchInput | undefined {
    const { followUps, feed, histories, messages, agents, host } = this.#parts
    // If no message is waiting, return without writing to the database, which would fail on a full disk.
    if (!followUps.queue(this.#id) && !followUps.steering(this.#id)) return undefined
    return messages.inOneWrite(() => {
      const waiting = followUps.next(this.#id)
      if (!waiting) return undefined
      const row = this.#row
      const agent = agents.report().windows.find(({ kind }) => kind === row?.agentKind)
      const models = agent?.capabilities.models
      // Before the agent is set up, the client doesn't know its models, so use the one that the agent has chosen.
      const next =
        row && isModelBeforeSetup(waiting.config.model, models) ? { ...waiting, config: row.config } : waiting
      const mustRestart = this.#mustRestartFor(next)
      const modelSwitchItemId = switchOfWaiting(histories, this.#id, next, models)
      messages.add(this.#id, { ...next, modelSwitchItemId })
      // Update the thread's status in the same write as the message. If the host is killed afterwards,
      // the message then shows as interrupted, not as answered.
      feed.updateNow(this.#id, beginsWith(next))
      if (!mustRestart) return next
      host.store.afterCommit(() => this.#startWith(next))
      return undefined
    })
  }

  async steer(input: SteerInput): Promise<void> {
    const { followUps } = this.#parts
    // The agent has ended before it read the queued messages, so add the new message behind them.
    if (!this.isLive && followUps.queue(this.#id)) return followUps.add(input)
    if (!this.isLive) this.requireSession()
    if (this.session?.isEnding) return this.send(input)
    if (followUps.steering(this.#id)) {
      // The agent hasn't taken an earlier message for the running turn yet, since many agents take none
      // during a turn. Queue the new message behind that one.
      followUps.addSent(input, { steers: true })
      return this.wake()
    }
    followUps.steer(this.#id, toWaitingInput(input))
    await this.session?.steer()
  }

  async steerQueued(id: string): Promise<void> {
    this.#parts.followUps.promote(this.#id, id)
    await this.session?.steer()
  }

  #steerNext(): void {
    const items = this.#parts.followUps.queue(this.#id)?.items as WaitingInput[] | undefined
    const next = items?.find(({ steers }) => steers)
    if (next) ignoreFailure(this.steerQueued(next.id))
  }

  withdrawSteer(meant: string | undefined): void {
    const { followUps } = this.#parts
    const id = followUps.steering(this.#id)?.id
    const isOther = meant !== undefined && id !== undefined && id !== meant
    // An agent that is ending may still read the message.
    const session = this.#agent.at === 'none' ? undefined : this.#agent.session
    // The agent may already have read the message that the user wants to withdraw (`meant`). The pending
    // message is then another one, perhaps by another user, and must stay.
    if (isOther || (id && session?.isWithAgent(id))) {
      const message = 'The agent already has this message. Stop the agent to take it back.'
      throw new HostError(409, 'steer_handed_over', message)
    }
    followUps.steer(this.#id, null)
    if (this.session) this.#steerNext()
  }

  #noteRead(session: ThreadSession, input: WaitingInput): void {
    const { followUps, messages, checkpoints } = this.#parts
    messages.inOneWrite(() => {
      followUps.forget(this.#id, input.id)
      messages.add(this.#id, input, { isDelivered: true })
    })
    const { userMessageItemId: itemId } = input
    const isAtHome = isHomeProjectId(this.#row?.projectId ?? '')
    // Ignore errors: without this checkpoint, a revert to the message restores no files, and says so.
    if (itemId && !isAtHome) ignoreFailure(checkpoints.createDuringTurn(session.cwd, this.#id, itemId))
    this.#steerNext()
  }

  setPermissions(permissions: ThreadPermissions): void {
    const permit = (input: LaunchInput | undefined) =>
      input && { ...input, config: withPermissions(input.config, permissions) }
    const agent = this.#agent
    if (agent.at === 'ending') agent.next = permit(agent.next)
    if (agent.at !== 'running') return
    agent.message = permit(agent.message)
    agent.session.setPermissions(permissions)
  }

  async changeGoal(change: GoalChange): Promise<void> {
    while (this.#agent.at === 'ending' && this.#agent.next) await this.#agent.ended
    await this.requireSession().changeGoal(change)
  }

  async interrupt(): Promise<void> {
    // A user who stops the agent doesn't want the next message to be sent at once.
    this.#parts.followUps.pauseIncludingSteering(this.#id)
    await (this.session?.isReady ? this.session.interrupt() : this.close())
  }

  async close(): Promise<void> {
    const { followUps, feed, host } = this.#parts
    const row = this.#row
    if (row && (this.isLive || isTurnActiveStatus(row.status))) {
      followUps.pauseIncludingSteering(this.#id)
      feed.update(this.#id, { status: 'inactive', attention: 'none', sessionConfigOptions: null })
      host.events.publish({ type: 'thread-exited', threadId: this.#id, exitCode: 0 })
    }
    const ended = this.#leave()
    // Do this at once, because another agent may start before this one has ended.
    if (row) this.#giveUpWaiting()
    await ended
  }

  /** Ends the agent. The thread's row stays as it is, so that an unread answer stays unread. */
  unload(): void {
    ignoreFailure(this.#leave())
  }

  /** Ends the agent, or keeps the next one from starting if the former one is still ending. */
  async #leave(): Promise<void> {
    if (this.session) ignoreFailure(this.#end(this.session))
    const agent = this.#agent
    if (agent.at !== 'ending') return
    agent.next = undefined
    await agent.ended
  }

  async closeWithHost(): Promise<void> {
    const agent = this.#agent
    if (agent.at === 'ending') {
      agent.next = undefined
      await agent.ended
    }
    if (agent.at !== 'running') return
    const row = this.#row
    const wasWorking = agent.session.isAtWork
    await agent.session.close('interrupted')
    if (wasWorking && row) this.#parts.feed.update(this.#id, { interruptedTurn: turnCutByHost(row) })
  }

  /** Starts an agent for this message. If one runs, it is ended first. */
  #startWith(input: LaunchInput): void {
    const agent = this.#agent
    if (agent.at === 'none') return this.#open(input)
    if (agent.at === 'ending') return void (agent.next = input)
    const { session } = agent
    // Warn the user if the restart ends what the agent has left running in the background, because the user
    // may not expect it, for instance after choosing a new context size. A handoff to another agent needs no
    // warning: the user ends the earlier agent on purpose.
    if (!input.isHandoff && this.#hasLeftRunning(session)) {
      const message = `${session.definition.label} had to restart, which stopped its work in the background.`
      this.#parts.feed.record(this.#id, errorItem(this.#id, { message, severity: 'warning' }))
    }
    ignoreFailure(this.#end(session, input))
  }

  #end(session: ThreadSession, next?: LaunchInput): Promise<void> {
    const ending = { at: 'ending' as const, session, ended: Promise.resolve(), next }
    // Change the state first, because the session reports its end while it closes.
    this.#agent = ending
    ending.ended = session.close().finally(() => {
      this.#rest()
      if (ending.next) this.#open(ending.next)
    })
    return ending.ended
  }

  #rest(): void {
    this.#agent = { at: 'none' }
    this.#parts.live.delete(this.#id)
  }

  #open(input: LaunchInput): void {
    try {
      const session = this.#createSession(input)
      this.#agent = { at: 'running', session, message: hasContent(input) ? input : undefined }
      this.#parts.live.set(this.#id, this)
      // Ignore the error, because the thread already shows it.
      session.open().catch(() => {
        if (this.session !== session) return
        this.#rest()
        this.#giveUpWaiting()
      })
    } catch (error) {
      const { message } = error as Error
      const reason =
        error instanceof HostError && error.code === 'agent_not_installed' ? error.code : undefined
      this.#parts.feed.record(this.#id, errorItem(this.#id, { message, ...(reason && { reason }) }))
      this.#parts.feed.update(this.#id, { status: 'error', attention: 'error', errorMessage: message })
      this.#parts.followUps.pauseIncludingSteering(this.#id)
      this.#giveUpWaiting()
    }
  }

  #createSession(launch: LaunchInput): ThreadSession {
    const { host, histories, feed, agents, followUps, starter, messages, checkpoints } = this.#parts
    const { settings, signals, catalog } = host
    const threadId = this.#id
    const thread = this.#row!
    const definition = agents.find(thread.agentKind, launch.config)
    if (!definition) throw new HostError(409, 'agent_not_installed', agents.whyMissing(thread.agentKind))
    let location = this.#parts.locationOf(thread)
    let movedTo: ProjectLocation | undefined
    const cwd = locationHostPath(location)
    /** False once the agent is ending. The thread's row shows that already, or belongs to another agent. */
    const isCurrent = () => this.session === session
    const session: ThreadSession = new ThreadSession({
      threadId,
      definition,
      cwd,
      projectFolder: locationHostPath(catalog.project(thread.projectId)!.location),
      config: launch.config,
      // The agent gets the transcript if it has no session to resume.
      resume: sessionToResume(definition, thread, cwd),
      context: createAgentContext(this.#parts, thread, launch),
      userMcpServers: starter.offerMcpServers(thread.projectId, launch.config),
      showApps: (events) => showMcpApps(host, threadId, events, (shown) => feed.record(threadId, shown)),
      appVersion: host.appVersion,
      feed,
      showRow: (change) => isCurrent() && feed.update(threadId, change),
      agents,
      usage: this.#parts.usage,
      activity: this.#parts.activity,
      settings,
      startAgent: starter.start,
      shownGoal: () => histories.items.latestOf(threadId, 'goal')?.item,
      browser: isAttached('browser', launch.config.browserMcp, settings.read())
        ? new AgentBrowser(host, threadId, () => session.cwd)
        : undefined,
      devices: starter.lendsDevices() ? new AgentDevices(host.devices, threadId) : undefined,
      onFree: () => isCurrent() && this.wake(),
      steering: () => (isCurrent() ? followUps.steering(threadId) : undefined),
      onSteered: (input) => this.#noteRead(session, input),
      onDropped: (input) => isCurrent() && messages.markDropped(threadId, input),
      async keepFiles({ userMessageItemId: itemId }) {
        if (itemId && !isHomeProjectId(thread.projectId))
          await checkpoints.createInTime(session.cwd, threadId, itemId)
      },
      onHandedOver: (withTranscript) => messages.markDelivered(threadId, withTranscript),
      onTurnEnded: (outcome, goesOn) => {
        if (isCurrent()) this.#giveUpWaiting()
        signals.filesChanged(location)
        if (movedTo) signals.filesChanged(movedTo)
        location = movedTo ?? location
        movedTo = undefined
        signals.turnEnded({ threadId, location, outcome, goesOn })
      },
      onFailed: () => isCurrent() && followUps.pauseIncludingSteering(threadId),
      onDelegated: (selection, wish) => learnSelection(host, selection, wish),
      onTitle: (title) => adoptTitle(this.#parts, threadId, title),
      onMoved(move) {
        const followed = followAgent(host, thread, move)
        if (followed) signals.turnMoved({ threadId, location: followed })
        movedTo = followed ?? movedTo
        session.cwd = locationHostPath(movedTo ?? location)
      },
      onGone: () => {
        if (!isCurrent()) return
        this.#rest()
        if (this.#parts.isHostEnding()) return
        // Keep the statuses `finished` and `error`, because the user may not have seen them yet.
        if (this.#row?.status === 'idle') feed.update(threadId, ROW_ASLEEP)
        // The user may have sent a message in the moment in which the agent ended.
        const next = this.#takeNext()
        if (next) this.#startWith(next)
      },
    })
    return session
  }

  /** Marks messages as unsent that no agent will get now. */
  #giveUpWaiting(reason?: string): void {
    // Don't mark messages as unsent while the host is ending, because its next start does that.
    if (!this.#parts.isHostEnding()) this.#parts.messages.giveUp(this.#id, reason)
  }

  /**
   * Whether the agent has to be restarted for this message. Keys, accounts, MCP servers and some options,
   * such as the context size, only take effect at its start, and it can't follow its thread or project to
   * another folder.
   */
  #mustRestartFor({ config }: { config: ThreadConfig }): boolean {
    const agent = this.#agent
    const row = this.#row
    if (agent.at !== 'running' || !row) return false
    const { session } = agent
    if (session.isEnding || changedSetUp(this.#parts, row, session, config)) return true
    if (!hasChangedServersOrAccount(this.#parts, row, session, config)) return false
    if (!this.#hasOwnWork(session)) return true
    if (agent.isToldOfDelay) return false
    // A restart would end other work of the agent, so only warn the user.
    const message = `${session.definition.label} keeps its earlier MCP servers and sign-ins until its work in the background ends and you send another message.`
    this.#parts.host.store.afterCommit(() => {
      agent.isToldOfDelay = true
      this.#parts.feed.record(this.#id, errorItem(this.#id, { message, severity: 'warning' }))
    })
    return false
  }

  /** Whether the agent does work, besides answering messages, that a restart would cut off. */
  #hasOwnWork(session: ThreadSession): boolean {
    const goal = this.#parts.histories.items.latestOf(this.#id, 'goal')?.item.payload
    const isPursued = goal?.status === 'active' && goal.action !== 'cleared'
    // If no message started the turn, it is the agent's own work. If the agent pursues a goal, even a turn
    // that a message started may continue with the goal.
    if (session.isAtWork && (isPursued || !session.isWorking)) return true
    return this.#hasLeftRunning(session)
  }

  #hasLeftRunning(session: ThreadSession): boolean {
    return session.hasOpenCalls || Boolean(this.#parts.histories.states.read(this.#id).backgroundTasks)
  }
}

/** Changes a thread's row for a turn that begins with this message. */
export const beginsWith = ({
  userMessageItemId: turnId,
}: Pick<LaunchInput, 'userMessageItemId'>): RuntimeChange => ({
  status: 'working',
  attention: 'working',
  interruptedTurn: null,
  turnId,
})
