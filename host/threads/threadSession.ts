import { setTimeout as wait } from 'node:timers/promises'
import type { ContentBlock, SessionUpdate } from '@agentclientprotocol/sdk/unstable'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { HostRuntimeItem, RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { SessionRef, Thread } from '../../renderer/contracts/records/threads/thread.ts'
import {
  type AgentSelection,
  type ThreadConfig,
  permissionsOf,
  type ThreadPermissions,
  withPermissions,
} from '../../renderer/contracts/records/threads/threadConfig.ts'
import { threadConfigsEqual } from '../../renderer/contracts/records/threads/threadConfigEquality.ts'
import { crewBindingFromConfig } from '../../renderer/contracts/records/agents/crewBinding.ts'
import type { ThreadAgents } from '../agents/agentRegistry.ts'
import type { AgentSession } from '../agents/agentSession.ts'
import type { AgentDefinition } from '../agents/agentTable.ts'
import { describeCommands } from '../agents/capabilities.ts'
import { configWithChoices, toThreadOptions } from '../agents/sessionOptions.ts'
import { isCodexAtWork, readCodexGoal } from '../agents/goals/codexGoal.ts'
import { followGoal, type FollowedGoal, type GoalChange } from '../agents/goals/followGoal.ts'
import { readClaudeMove, type SessionMove } from '../agents/claudeMoves.ts'
import { createUpdateMapper, errorItem } from '../agents/updateMapper.ts'
import { readCodexLimits, windowsOfQuota } from '../agents/usage/planLimits.ts'
import type { UsageLog } from '../agents/usage/usageLog.ts'
import { type ActivityLog, endedRuns } from '../profile/activityLog.ts'
import type { ToolOwners } from '../agentTools/agentTool.ts'
import type { AgentBrowser } from '../browser/agents/agentBrowser.ts'
import { Delegation, getsCrossagents } from '../crossagents/delegation.ts'
import { allowReading } from '../crossagents/readingTools.ts'
import type { AgentDevices } from '../devices/agentDevices.ts'
import type { Wish } from '../crossagents/routing.ts'
import { HostError } from '../http/hostError.ts'
import type { OfferedMcpServers } from '../mcp/offerServers.ts'
import type { SettingsStore } from '../settings/settingsStore.ts'
import type { ThreadAgentStart } from './agentStarter.ts'
import type { AgentContext } from './agentContext.ts'
import { AgentQuestions } from './agentQuestions.ts'
import { allowFreeEdit } from './freeEdits.ts'
import type { LaunchInput } from './launchInput.ts'
import { createOpenRequests, type OpenRequests } from './openRequests.ts'
import { isSlashCommand, type PromptInput } from './promptInput.ts'
import { type OpeningPrompt, PromptWriter } from './promptWriter.ts'
import type { WaitingInput } from './followUps.ts'
import type { RuntimeChange, ThreadFeed } from './threadFeed.ts'
import { titleOfAgent } from './titleOfAgent.ts'
import { PermissionNotices } from './permissionNotices.ts'
import { rowAfter, rowAtWork, ROW_ASLEEP } from './threadRow.ts'
import { MessageTurn } from './messageTurn.ts'
import { Turn } from './turn.ts'
import { TurnClock } from './turnClock.ts'
import { failureOf, outcomeOf } from './readOutcome.ts'
import { type Failure, type Outcome, stateOf, type StoppedAs } from './turnOutcome.ts'
import { VISUAL_FORMATS } from './visualFormats.ts'

type Options = {
  threadId: string
  definition: AgentDefinition
  cwd: string
  /** The project's own folder, even if the thread works in a worktree. */
  projectFolder: string
  config: ThreadConfig
  resume: string | undefined
  context: AgentContext
  userMcpServers: OfferedMcpServers
  /** Adds the MCP apps of tool calls that have just ended to the timeline. */
  showApps(events: readonly RuntimeEvent[]): void
  appVersion: string
  feed: ThreadFeed
  /** Updates the thread's row. No-op once the thread has given up this session. */
  showRow(change: RuntimeChange): void
  agents: ThreadAgents
  usage: UsageLog
  activity: ActivityLog
  settings: SettingsStore
  startAgent(start: ThreadAgentStart, tools: ToolOwners): Promise<AgentSession>
  /** The agent's goal, as the timeline shows it. */
  shownGoal(): HostRuntimeItem | undefined
  /** Undefined if the thread doesn't let its agent use the browser. */
  browser: AgentBrowser | undefined
  devices: AgentDevices | undefined
  /** Called when the agent can begin a turn. If a message is waiting, the listener calls `work`. */
  onFree(): void
  /** Returns the message that the user has sent for the running turn, if the agent hasn't read it yet. */
  steering(): WaitingInput | undefined
  /**
   * Called when the agent has read a message that was sent during its turn. Until then the message stays
   * pending, because an agent that is stopped drops what it hasn't read.
   */
  onSteered(input: WaitingInput): void
  /** Called when the agent was stopped before it had read a message that it got with a prompt. */
  onDropped(input: LaunchInput): void
  /** Creates a checkpoint of the files before the agent gets a message, so that the user can revert to it. */
  keepFiles(input: PromptInput): Promise<void>
  /**
   * Called right before the agent gets a message. `withTranscript`: whether it also gets the earlier
   * conversation.
   */
  onHandedOver(withTranscript: boolean): void
  /** `goesOn`: the agent continues by itself, towards its goal or once the user answers its question. */
  onTurnEnded(outcome: Outcome, goesOn: boolean): void
  onFailed(): void
  /** Called when the agent has named the conversation. */
  onTitle(title: string): void
  /** Called when the agent has moved to another folder. */
  onMoved(move: SessionMove): void
  /** Called when another agent has finished a task that this agent delegated to it. */
  onDelegated(selection: AgentSelection, wish: Wish): void
  /** Called when the agent's process has ended, and this session with it. */
  onGone(): void
}

const GOAL_LOOK_MS = 2000
const GOAL_REST_LIMIT_MS = 2000
/** How long an interrupted agent may take to stop before the host ends its process. */
const CANCEL_LIMIT_MS = 10_000
/** Work that no message started counts as finished after this much silence. */
const QUIET_MS = 10_000
/**
 * A stopped agent may still send updates. They belong to the stopped turn
 * until it has been silent for this long.
 */
const SETTLING_MS = 1000

/** The lifecycle of the agent's process. */
type Life =
  | { at: 'starting' }
  | { at: 'ready' }
  /** The host is ending the agent. */
  | { at: 'leaving'; as: StoppedAs }
  /** The process has exited by itself. The host may still be finding out why. */
  | { at: 'gone' }

/**
 * A live conversation with one agent, which handles its inputs one after the other. The thread's history and
 * status are stored as soon as they change, so nothing is lost when this object is discarded.
 */
export class ThreadSession {
  /** Where the agent works. Changes when the agent moves to another folder by itself. */
  cwd: string
  readonly #options: Options
  readonly #mapper
  readonly #requests: OpenRequests
  readonly #questions: AgentQuestions
  /** Defined if the agent was started with the tools to delegate work. */
  readonly #delegation: Delegation | undefined
  /** Ends the agent while it is still starting, even if it hangs. */
  readonly #starting = new AbortController()
  #life: Life = { at: 'starting' }
  #agent: AgentSession | undefined
  /** Defined once the agent has been started. */
  #writer: PromptWriter | undefined
  #goal: FollowedGoal | undefined
  #opening: Promise<void> | undefined
  /** The current turn, or one that was stopped a moment ago and may still get late updates. */
  #turn: Turn | undefined
  readonly #clock = new TurnClock()
  #config: ThreadConfig
  /**
   * The config that was last requested. `#config` may differ, because it also follows changes that the agent
   * makes.
   */
  #wanted: ThreadConfig
  readonly #notices: PermissionNotices
  /** Settles when the latest turn that a message started is over and its end is recorded. */
  #turnRecorded: Promise<void> | undefined
  /** Settles when the exit of the agent's process is recorded. */
  #exitRecorded: Promise<void> | undefined

  constructor(options: Options) {
    this.#options = options
    this.cwd = options.cwd
    this.#config = this.#wanted = options.config
    const { threadId, feed } = options
    this.#mapper = createUpdateMapper(threadId)
    this.#notices = new PermissionNotices(threadId, options.definition, (events) =>
      feed.record(threadId, events),
    )
    this.#requests = createOpenRequests({ threadId, cwd: () => this.cwd }, (events) => {
      feed.record(threadId, events)
      this.#showWaiting()
    })
    this.#questions = new AgentQuestions({
      mapper: this.#mapper,
      requests: this.#requests,
      report: (events) => this.#report(events),
      onAsk: () => this.#beginToAsk(),
      isStopped: () => this.#isStopped,
      isHostEnding: () => this.#life.at === 'leaving' && this.#life.as === 'interrupted',
      answerUnasked: async (request) =>
        (this.#delegation && allowReading(request)) ??
        (await allowFreeEdit(request, { cwd: this.cwd, freeEdits: this.#config.freeEdits })),
    })
    if (!getsCrossagents(options.config, options.settings.read())) return
    this.#delegation = new Delegation({
      ...options,
      cwd: () => this.cwd,
      agentKind: options.definition.kind,
      requests: this.#requests,
      config: () => this.#config,
      report: (events) => this.#report(events),
      learn: options.onDelegated,
    })
  }

  /** Whether the agent works on a message. */
  get isWorking(): boolean {
    return this.#messageTurn !== undefined
  }

  /** Whether the agent is working, be it on a message or by itself, for instance towards a goal. */
  get isAtWork(): boolean {
    return this.#turn?.isOver === false
  }

  /** The running turn, if a message started it. */
  get #messageTurn(): MessageTurn | undefined {
    return this.#turn instanceof MessageTurn && !this.#turn.isOver ? this.#turn : undefined
  }

  /** The running turn, if no message started it. */
  get #ownTurn(): Turn | undefined {
    return this.#turn instanceof MessageTurn || this.#turn?.isOver ? undefined : this.#turn
  }

  /** Whether the agent can take a message. It can while it works by itself. */
  get isFree(): boolean {
    return this.isReady && !this.isWorking
  }

  /** Whether sub-agents, commands or questions are still open. They can outlive their turn. */
  get hasOpenCalls(): boolean {
    return this.#hasRunningCalls || this.requestItems.length > 0
  }

  get #hasRunningCalls(): boolean {
    return this.#mapper.hasOpenCalls || this.#delegation?.isBusy === true
  }

  /** Whether the agent is set up. Before that it takes no messages, and can be ended but not interrupted. */
  get isReady(): boolean {
    return this.#life.at === 'ready'
  }

  /** Whether the agent is ending or has ended. The next message needs a new process. */
  get isEnding(): boolean {
    return this.#life.at === 'leaving' || this.#life.at === 'gone'
  }

  get requestItems(): HostRuntimeItem[] {
    return this.#requests.items()
  }

  /** The agent's definition at the time of its start. */
  get definition(): AgentDefinition {
    return this.#options.definition
  }

  get userMcpServers(): OfferedMcpServers {
    return this.#options.userMcpServers
  }

  /**
   * The config that the agent was started with. Tools that are enabled
   * later reach it only with its next start.
   */
  get launchConfig(): ThreadConfig {
    const { config, browser } = this.#options
    return { ...config, crossagentMcp: this.#delegation !== undefined, browserMcp: browser !== undefined }
  }

  /** Options and commands that the running agent offers in the composer. */
  get offers(): Pick<Thread, 'sessionConfigOptions' | 'slashCommands'> {
    const { choices = [], commands = [] } = this.#agent ?? {}
    return { sessionConfigOptions: toThreadOptions(choices), slashCommands: describeCommands(commands) }
  }

  /** Starts the agent and resumes its earlier session, if there is one. */
  open(): Promise<void> {
    this.#opening = this.#open()
    return this.#opening
  }

  async #open(): Promise<void> {
    const { threadId, definition, cwd, resume, userMcpServers, context, appVersion, feed, agents } =
      this.#options
    try {
      const start: ThreadAgentStart = {
        definition,
        cwd,
        resume,
        withheld: context.withheld,
        appVersion,
        signal: this.#starting.signal,
        mcpServers: [],
        userMcpServers,
        instructions: VISUAL_FORMATS,
        listener: {
          onUpdate: (update, subSessionId) => this.#onUpdate(update, subSessionId),
          onBackgroundTasks: (tasks) =>
            feed.record(threadId, [{ type: 'background_tasks.changed', threadId, tasks }]),
          onQuota: (quota) => this.#options.usage.recordLimits(definition.kind, windowsOfQuota(quota)),
          onRetry: (message) => this.#report(this.#mapper.retry(message)),
          onOwnFailure: (message) => this.#failOwnWork(new Error(message.trim())),
          onSpentLate: () => {
            if (!this.isAtWork && !this.isEnding) this.#recordSpent()
          },
          onWithheld: (texts) => context.keepWithheld(texts),
          onOptionsChanged: () => this.#tellOptions(),
          onPermission: (request, withdrawn) => this.#questions.permission(request, withdrawn),
          onElicitation: (request, withdrawn) => this.#questions.elicitation(request, withdrawn),
          onCommandOutput: (id, text) => feed.record(threadId, this.#mapper.terminalOutput(id, text)),
        },
      }
      const { browser, devices } = this.#options
      const tools = { crossagents: this.#delegation, browser, 'app-controls': devices }
      this.#agent = await this.#options.startAgent(start, tools)
      if (this.isEnding) return await this.#agent.close()
      this.#writer = new PromptWriter({
        agent: this.#agent,
        context,
        delegation: this.#delegation,
        cwd: () => this.cwd,
      })
      this.#warnOfIdleCrew(this.#agent)
      this.#warnOfWithheldServers()
      // Record what the agent offers and its default settings now, because `#configure` changes these.
      agents.noteSession(definition.kind, this.#agent, this.#options.projectFolder)
      this.#notices.start(this.#agent)
      await this.#configure(this.#agent)
      if (this.isEnding) return
    } catch (error) {
      const reason = this.#agent ? await this.#agent.explain(error) : error
      if (!this.isEnding) this.#fail(failureOf(this.definition, reason))
      await this.#closeTools()
      await this.#agent?.close()
      throw error
    }
    this.#life = { at: 'ready' }
    const agent = this.#agent
    this.#goal = this.#followGoal(agent)
    void this.#goal?.refresh()
    agent.exited.then(() => (this.#exitRecorded = this.#leave())).catch(() => undefined)
    const sessionRef: SessionRef = {
      providerSessionId: agent.id,
      discoveredAt: new Date().toISOString(),
      folder: this.cwd,
    }
    feed.record(threadId, [{ type: 'session.started', threadId }])
    this.#options.showRow({ sessionRef, launchConfig: this.launchConfig })
    this.#tellOptions()
    // Ask for the first message at once. If the agent died before it got that, the turn tells so.
    this.#options.onFree()
    if (!this.isAtWork) this.#options.showRow({ status: 'idle', attention: 'none' })
  }

  /** Begins a turn with a message. Call this only while `isFree`. */
  work(input: LaunchInput): void {
    this.#turnRecorded = this.#workOn(input).catch((error: unknown) => this.breakOff(error))
  }

  /** Ends the turn after a failure of the host itself, such as a full disk. */
  breakOff(error: unknown): void {
    const failure = failureOf(this.definition, error)
    if (this.#turn && this.isWorking) this.#finish(this.#turn, failure)
    else this.#fail(failure)
  }

  /** Gives the agent the message that the user has sent for the running turn. */
  async steer(): Promise<void> {
    // If the turn has just ended, the message begins the next one.
    await (this.#messageTurn ? this.#messageTurn.steer() : this.#options.onFree())
  }

  /** Whether the agent already has this steering message, and may read it at any moment. */
  isWithAgent(id: string): boolean {
    return this.#messageTurn?.isWithAgent(id) === true
  }

  /** Applies the permissions to the running turn. */
  setPermissions(permissions: ThreadPermissions): void {
    // Stay in plan mode. The agent leaves it when it gets the user's answer to its plan, which may not have
    // arrived yet.
    const isPlanning = this.isAtWork && this.#config.mode === 'plan'
    const allowed = isPlanning ? { ...permissions, mode: 'plan' as const } : permissions
    const earlier = this.#config
    this.#config = this.#wanted = withPermissions(earlier, allowed)
    const lateHelpers = this.#delegation?.applyPermissions() ?? []
    if (this.isAtWork && !threadConfigsEqual(earlier, this.#config))
      this.#notices.change(permissionsOf(this.#config), lateHelpers, this.isWorking ? 'message' : 'own')
    this.#configureSoon()
  }

  /** Restores the thread's usual config after a turn with other settings. */
  restoreConfig(usual: ThreadConfig): void {
    this.#config = this.#wanted = withPermissions(usual, this.#config)
    this.#configureSoon()
  }

  /**
   * Applies changed settings to the running agent. Failures are ignored, because the next turn applies the
   * settings again, and reports the error if that fails.
   */
  #configureSoon(): void {
    if (this.#agent && this.isReady) ignoreFailure(this.#configure(this.#agent))
  }

  /** Repeats until the agent has the latest config, as the user may change it in the meantime. */
  async #configure(session: AgentSession): Promise<void> {
    let taken: ThreadConfig
    do {
      taken = this.#wanted
      const hasChanged = await session.configure(taken)
      // Publish the changed options, unless the agent is still being set up: #open publishes them when it is
      // done.
      if (hasChanged && this.isReady) this.#tellOptions()
    } while (taken !== this.#wanted)
  }

  answer(requestId: string, response: unknown): boolean {
    const isOpen = this.#requests.answer(requestId, response)
    // If the user answers after the turn has ended, the agent continues, but may send nothing for a while.
    // Show it as working at once.
    if (isOpen && this.isReady) this.#beginOwnWork()
    return isOpen
  }

  /** Runs an action that a background task offers. Returns undefined while the agent is starting. */
  act(actionId: string, payload: Record<string, unknown> | undefined): Record<string, unknown> | undefined {
    return this.#agent?.act(actionId, payload)
  }

  async changeGoal(change: GoalChange): Promise<void> {
    await this.#opening
    if (!this.#goal) throw new HostError(409, 'thread_goal_unsupported', "This agent doesn't support goals.")
    await this.#goal.change(change)
    if (await this.#goal.isActive()) this.#beginOwnWork()
  }

  async cancelRun(runId: string): Promise<void> {
    await this.#delegation?.cancelById(runId)
  }

  async interrupt(): Promise<void> {
    const agent = this.#agent
    const turn = this.#turn
    if (!agent || !turn || turn.isOver) return
    // Some agents leave commands running that only stop when the agent's process ends, so end the process. If
    // a message started the turn, `#workOn` does that.
    if (!this.isWorking && this.definition.leavesCommandsRunning && this.#mapper.hasOpenCalls)
      return ignoreFailure(this.close())
    turn.stop('cancelled')
    this.#mapper.stopping('cancelled')
    const stopped = Promise.all([agent.cancel(), this.#delegation?.cancelAll()])
    this.#requests.cancelAll()
    // End the turn here, because no prompt is pending whose answer would end it.
    if (!this.isWorking) this.#finish(turn, { kind: 'cancelled' })
    await stopped
    void this.#goal?.rest()
    setTimeout(() => {
      // The agent hasn't stopped, or still sends updates.
      if (this.#turn === turn) agent.close().catch(() => undefined)
    }, CANCEL_LIMIT_MS).unref()
  }

  async close(as: StoppedAs = 'cancelled'): Promise<void> {
    const turn = this.#turn
    const isStopped = as === 'cancelled' && this.isAtWork
    this.#life = { at: 'leaving', as }
    turn?.stop(as)
    if (isStopped || as === 'interrupted') this.#mapper.stopping(as)
    this.#requests.cancelAll()
    if (this.#ownTurn) this.#finish(this.#ownTurn, { kind: as })
    if (!this.#agent) this.#starting.abort()
    if (isStopped) await this.#restGoal()
    await Promise.all([this.#agent?.close(), this.#closeTools()])
    await Promise.all([this.#turnRecorded, this.#exitRecorded])
  }

  /**
   * Pauses the agent's goal. Otherwise, the agent would resume it after the next message, perhaps days later.
   * Waits only for a limited time, so that an agent that hangs can still be ended.
   */
  async #restGoal(): Promise<void> {
    if (!this.#goal) return
    ignoreFailure(this.#agent!.cancel())
    await Promise.race([this.#goal.rest(), wait(GOAL_REST_LIMIT_MS, undefined, { ref: false })])
  }

  async #workOn(input: LaunchInput): Promise<void> {
    const { definition } = this.#options
    const agent = this.#agent!
    const turn = this.#begin(this.#createTurn(agent, input))
    this.#config = this.#wanted = input.config
    const outcome = await this.#ask(turn, agent, input)
    await this.#delegation?.cancelAll()
    const hasDone = () => !turn.wasStopped && (outcome.kind === 'completed' || outcome.kind === 'unfinished')
    // Cancel the agent's open questions, except those that the user can still answer after the turn.
    // Sub-agents, for instance, can outlive it.
    this.#requests.cancelAll(
      ({ sessionId, isForLater }) => hasDone() && (isForLater || this.#mapper.isSubAgentAtWork(sessionId)),
    )
    const isBrokenOff = turn.wasStopped || outcome.kind === 'cancelled'
    if (isBrokenOff && definition.leavesCommandsRunning && this.#mapper.hasOpenCalls) {
      // Commands that the agent has left running only stop when its process ends. The next
      // message resumes the session.
      await Promise.all([agent.close(), agent.exited])
    }
    const isPursued = hasDone() && (await this.#goal?.isActive()) === true
    if (!isPursued) this.#requests.defer()
    const goesOn = this.isReady && hasDone() && (isPursued || this.#requests.status !== undefined)
    this.#finish(turn, outcome, goesOn)
    if (definition.recordsLimits) ignoreFailure(this.#readLimits(agent))
    // Don't send the queued messages, because they would fail for the same reason.
    if (outcome.kind === 'failed' && !turn.wasStopped) return
    this.#options.onFree()
    // Begin the next turn at once. If the thread came to rest until the agent's next output, the user would
    // be notified that the agent has finished.
    if (goesOn) this.#beginOwnWork(turn.id)
  }

  /** Sends the agent a message, with everything that it doesn't know yet, and waits for the answer. */
  async #ask(turn: MessageTurn, agent: AgentSession, input: LaunchInput): Promise<Outcome> {
    const { agents, definition, keepFiles, onHandedOver } = this.#options
    const writer = this.#writer!
    let prompt: OpeningPrompt | undefined
    try {
      await this.#configure(agent)
      const [files] = await Promise.all([writer.findFiles(input), keepFiles(input)])
      // The user stopped the turn before the prompt was sent. Don't send it now, because the agent would work
      // on it.
      if (turn.wasStopped) return { kind: 'cancelled' }
      // Throw, so that the message is shown as unsent and the user can send it again.
      if (this.isEnding) throw new Error('The agent has ended.')
      prompt = writer.open(input, files)
      onHandedOver(prompt.withTranscript)
      // Poll for a goal that this message sets. It would otherwise show only with the agent's
      // first output, which may take minutes.
      const looking = setInterval(() => void this.#goal?.refresh(), GOAL_LOOK_MS)
      const reason = await turn.converse(prompt.blocks).finally(() => clearInterval(looking))
      agents.noteSignIn(definition.kind, 'authenticated')
      return outcomeOf(reason)
    } catch (error) {
      const failure = failureOf(definition, await agent.explain(error))
      prompt?.noteFailure(failure)
      return failure
    }
  }

  #createTurn(agent: AgentSession, input: LaunchInput): MessageTurn {
    const { threadId, definition, feed, steering, onSteered, onDropped } = this.#options
    const parts = {
      agent,
      definition,
      delegation: this.#delegation,
      questions: this.#questions,
      writer: this.#writer!,
      isEnding: () => this.isEnding,
      onPrompt: (prompt: readonly ContentBlock[]) => this.#notePermissionsOf(agent, prompt),
      onAnswered: () => {
        this.#recordSpent()
        this.#report(this.#mapper.endTurn({ kind: 'completed' }))
      },
      steering,
      onSteered: (input: WaitingInput) => {
        // What the agent says from now on belongs below this message.
        feed.record(threadId, this.#mapper.endMessage())
        onSteered(input)
      },
      onDropped,
    }
    return new MessageTurn(parts, input)
  }

  #followGoal(session: AgentSession): FollowedGoal | undefined {
    const { threadId, feed, definition, shownGoal, activity } = this.#options
    if (!definition.keepsGoals) return undefined
    return followGoal({
      threadId,
      read: () => readCodexGoal(definition, session.id),
      isAtWork: () => isCodexAtWork(definition, session.id),
      shown: shownGoal,
      tell: (change) => session.changeGoal(change),
      record(events) {
        feed.recordNow(threadId, events)
        activity.noteRuns(threadId, definition.kind, endedRuns(events))
      },
    })
  }

  async #readLimits({ id }: AgentSession): Promise<void> {
    const { definition, usage } = this.#options
    const windows = await readCodexLimits(definition, id, this.#clock.startedAt)
    if (windows.length > 0) usage.recordLimits(definition.kind, windows)
  }

  #warnOfIdleCrew({ about }: AgentSession): void {
    const { threadId, feed, definition } = this.#options
    const canLead = this.#delegation && about.agentCapabilities?.mcpCapabilities?.http
    if (canLead || !crewBindingFromConfig(this.#config)) return
    const { label } = definition
    const message = this.#delegation
      ? `${label} works without its crew: it cannot use MCP servers over HTTP.`
      : `${label} works without its crew: crossagents are turned off.`
    feed.record(threadId, errorItem(threadId, { message, severity: 'warning' }))
  }

  #warnOfWithheldServers(): void {
    const { threadId, feed, userMcpServers } = this.#options
    for (const name of userMcpServers.withheld) {
      const message = `The agent works without the MCP server "${name}": its hidden values can't be read. Unlock your system's key store, or enter them again in the settings.`
      feed.record(threadId, errorItem(threadId, { message, severity: 'warning' }))
    }
  }

  /** Whether the agent was told to stop. Its further questions don't reach the user. */
  get #isStopped(): boolean {
    return this.#turn?.wasStopped === true || this.#life.at === 'leaving'
  }

  /**
   * Begins a turn if the agent asks a question while none is running, because the user is only notified of
   * questions during a turn.
   */
  #beginToAsk(): void {
    if (this.isReady && !this.#isStopped) this.#beginOwnWork()
  }

  /**
   * Updates the warnings about agents that still have earlier permissions. Call this before sending a message
   * to the agent. Unless it is a slash command, the message applies the current permissions to the agent, but
   * not to all agents that work for it.
   */
  #notePermissionsOf(session: AgentSession, message: readonly ContentBlock[]): void {
    if (isSlashCommand(message)) return isGoal(message) ? this.#notices.goOn(session) : undefined
    const late = this.#delegation?.applyPermissions() ?? []
    this.#notices.apply(session, permissionsOf(this.#config), late, this.isWorking ? 'message' : 'own')
  }

  #onUpdate(update: SessionUpdate, subSessionId: string | undefined): void {
    if (update.sessionUpdate === 'session_info_update') {
      const title = titleOfAgent(update.title ?? '')
      if (title && !subSessionId) this.#options.onTitle(title)
      return
    }
    const events = this.#mapper.map(update, subSessionId)
    this.#report(events)
    const move = subSessionId ? undefined : readClaudeMove(update._meta)
    if (move) this.#options.onMoved(move)
    if (update.sessionUpdate === 'usage_update' || events.some(isWork)) void this.#goal?.refresh()
    // When the agent works without a message, a reported cost means that it has finished, because agents only
    // report the cost at the end.
    const isEnd = update.sessionUpdate === 'usage_update' && update.cost && !this.#requests.status
    if (isEnd && this.#ownTurn && !this.#delegation?.hasUndeliveredResults)
      this.#finish(this.#ownTurn, { kind: 'completed' })
  }

  /**
   * Records events of the agent. Outside of a turn they begin one, for
   * instance when a sub-agent reports back.
   */
  #report(events: RuntimeEvent[]): void {
    const { threadId, feed, definition, activity } = this.#options
    activity.noteRuns(threadId, definition.kind, endedRuns(events))
    if (!this.#turn && events.some(isWork)) this.#beginOwnWork()
    if (events.length > 0) this.#turn?.quiet?.refresh()
    feed.record(threadId, events)
    this.#options.showApps(events)
  }

  /** All turns begin here, so that an earlier one that is still running is always ended first. */
  #begin<T extends Turn>(turn: T): T {
    const { threadId, feed, showRow } = this.#options
    const earlier = this.#turn
    if (earlier?.isOver) this.#letGo(earlier)
    else if (earlier) {
      // A message has arrived while the agent works by itself. That work continues in the new turn, so record
      // the time that it has taken so far.
      this.#recordSpent(this.#clock.workedMs)
      earlier.end({ kind: 'completed' })
      feed.record(threadId, this.#mapper.endMessage())
    }
    this.#turn = turn
    this.#clock.begin()
    // A sub-agent's question from an earlier turn may still be open. If so, show that the thread waits for
    // the user.
    const asks = this.#requests.status
    this.#clock.wait(asks !== undefined)
    feed.record(threadId, [{ type: 'turn.started', threadId }])
    showRow({ ...rowAtWork(asks), turnId: turn.id, interruptedTurn: null })
    return turn
  }

  /**
   * Ends a turn. Only a turn whose work continues in the next one ends elsewhere, in `#begin`. This must stay
   * synchronous, because another turn could begin during an await.
   */
  #finish(turn: Turn, told: Outcome, goesOn = false): void {
    const outcome = turn.end(told)
    if (!outcome) return
    const { threadId, feed, showRow, onTurnEnded } = this.#options
    this.#turn = undefined
    this.#recordSpent(this.#clock.workedMs)
    const ended = { type: 'turn.completed' as const, threadId, state: stateOf(outcome) }
    feed.record(threadId, [...this.#mapper.endTurn(outcome), ...this.#notices.hide(), ended])
    if (outcome.kind === 'failed') this.#fail(outcome)
    else {
      if (outcome.kind === 'unfinished') {
        const { message, reason } = outcome
        feed.record(threadId, errorItem(threadId, { message, reason }))
      }
      if (!goesOn) {
        this.#clock.rest()
        showRow(this.#life.at === 'leaving' ? ROW_ASLEEP : rowAfter(outcome))
      }
    }
    onTurnEnded(outcome, goesOn)
    void this.#goal?.refresh()
    if (!turn.wasStopped || !this.isReady) return
    // Keep the stopped turn for a moment, so that late updates don't begin a new one.
    this.#turn = turn
    this.#mapper.stopping('cancelled')
    turn.quiet = setTimeout(() => this.#letGo(turn), SETTLING_MS).unref()
  }

  #letGo(stopped: Turn): void {
    clearTimeout(stopped.quiet)
    this.#turn = undefined
    this.#options.feed.record(this.#options.threadId, this.#mapper.endLastWords())
  }

  /** Begins a turn that no message started. `id`: the turn that it continues, so that "Stop" ends both. */
  #beginOwnWork(id?: string): void {
    if (this.isAtWork || this.isEnding) return
    const turn = this.#begin(new Turn(id))
    turn.quiet = setTimeout(() => void this.#checkOwnWork(turn), QUIET_MS).unref()
    this.#notices.goOn(this.#agent)
  }

  async #checkOwnWork(turn: Turn): Promise<void> {
    const isBusy =
      this.#life.at === 'starting' || this.#hasRunningCalls || (await this.#goal?.isPursued()) === true
    // During the checks above, a message may have arrived, or the agent may have ended.
    if (turn.isOver || this.isEnding) return
    if (!isBusy) this.#requests.defer()
    if (isBusy || this.#requests.status !== undefined) return void turn.quiet?.refresh()
    // The agent has delegated these tasks while it worked by itself, so no prompt is waiting for their
    // results. Collect the results here, and send them to the agent.
    const results = this.#delegation?.takeResults()
    if (results) this.work({ prompt: results, config: this.#config })
    else this.#finish(turn, { kind: 'completed' })
  }

  #failOwnWork(failure: Error): void {
    if (this.#ownTurn) this.#finish(this.#ownTurn, failureOf(this.definition, failure))
  }

  /**
   * Records the tokens used since the last record. A turn may do this several times, but only the record at
   * its end has a duration.
   */
  #recordSpent(durationMs?: number): void {
    const { threadId, definition, usage } = this.#options
    const session = this.#agent
    if (!session) return
    usage.recordTurn({
      ...session.takeSpent(),
      threadId,
      sessionId: session.id,
      isResumed: session.isResumed,
      provider: definition.kind,
      model: this.#config.model,
      durationMs,
    })
  }

  /** Shows in the thread's row whether the agent works or waits for the user. */
  #showWaiting(): void {
    if (!this.#turn || this.#turn.isOver) return
    // Restart the silence timer, so that the agent has the full time to continue after an answer.
    this.#turn.quiet?.refresh()
    this.#clock.wait(this.#requests.status !== undefined)
    // The agent was stopped while it asked. Showing it as working again would reopen a
    // thread that the user has marked as done.
    if (this.#life.at === 'leaving' && this.#life.as === 'cancelled') return
    this.#options.showRow({ ...rowAtWork(this.#requests.status), turnWaitedMs: this.#clock.waitedMs })
  }

  /** Call after the computer has slept, so that this time doesn't count as the agent's work. */
  noteSleep(sleptMs: number): void {
    if (!this.isAtWork || !this.#clock.sleep(sleptMs)) return
    this.#options.showRow({ turnWaitedMs: this.#clock.waitedMs })
  }

  #tellOptions(): void {
    const { showRow, agents, definition, projectFolder } = this.#options
    const session = this.#agent
    if (!session) return
    this.#config = configWithChoices(this.#config, session.choices)
    showRow({ config: this.#config, ...this.offers })
    agents.noteSession(definition.kind, session, projectFolder)
  }

  #fail(failure: Failure): void {
    const { threadId, feed, agents, definition, showRow, onFailed } = this.#options
    const { message, isSignedOut } = failure
    if (isSignedOut) agents.noteSignIn(definition.kind, 'missing')
    feed.record(
      threadId,
      errorItem(threadId, { message, ...(isSignedOut && { reason: 'authentication_required' }) }),
    )
    this.#clock.rest()
    showRow(rowAfter(failure))
    onFailed()
  }

  /** Called when the agent's program has ended. */
  async #leave(): Promise<void> {
    const { threadId, feed, onGone } = this.#options
    if (this.isReady) this.#life = { at: 'gone' }
    const turn = this.#ownTurn
    if (turn) {
      // Finding out the reason takes a moment. If the computer is shutting down, the host is told to end in
      // the meantime, and the turn ends as interrupted, not as failed.
      const reason = await this.#agent!.explain(undefined)
      this.#finish(turn, failureOf(this.definition, reason))
    }
    this.#requests.cancelAll()
    void this.#closeTools()
    // If a message started the turn, wait until the end of that turn is recorded.
    await this.#turnRecorded
    // Sub-agents in the background end with their agent, so record them as failed.
    const left = this.#mapper.endTurn({ kind: 'failed', message: '' })
    feed.record(threadId, [...left, { type: 'session.exited', threadId }])
    onGone()
  }

  async #closeTools(): Promise<void> {
    this.#options.browser?.close()
    this.#options.devices?.close()
    await this.#delegation?.close()
  }
}

const isGoal = ([first]: readonly ContentBlock[]) => first?.type === 'text' && /^\/goal\b/.test(first.text)

/** Whether the event shows that the agent works. Notices don't. */
function isWork(event: RuntimeEvent): boolean {
  return event.type === 'item.started' && event.itemType !== 'error'
}
