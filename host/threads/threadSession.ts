import { setTimeout as wait } from 'node:timers/promises'
import type {
  ContentBlock,
  RequestPermissionRequest,
  RequestPermissionResponse,
  SessionUpdate,
  StopReason,
} from '@agentclientprotocol/sdk/unstable'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { isSameData } from '../../renderer/contracts/helpers/isSameData.ts'
import type { MemoryEntry } from '../../renderer/contracts/records/extensions/memory.ts'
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
import type { AgentRegistry } from '../agents/agentRegistry.ts'
import type { AgentSession, SessionStart } from '../agents/agentSession.ts'
import type { AgentDefinition } from '../agents/agentTable.ts'
import { describeCommands } from '../agents/capabilities.ts'
import { configWithChoices, toThreadOptions } from '../agents/sessionOptions.ts'
import { isCodexAtWork, readCodexGoal } from '../agents/goals/codexGoal.ts'
import { followGoal, type FollowedGoal, type GoalChange } from '../agents/goals/followGoal.ts'
import { everyPlace } from '../agents/everyPlace.ts'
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
import { memoryBriefing } from '../memory/memoryBriefing.ts'
import type { SettingsStore } from '../settings/settingsStore.ts'
import { allowFreeEdit } from './freeEdits.ts'
import { createOpenRequests, isAllowed, type OpenRequests } from './openRequests.ts'
import { findNamedFiles, type NamedFiles } from './namedFiles.ts'
import { arrangeCommand, isSlashCommand, toPromptBlocks, type PromptInput } from './promptInput.ts'
import type { WaitingInput } from './followUps.ts'
import type { RuntimeChange, ThreadFeed } from './threadFeed.ts'
import { titleOfAgent } from './titleOfAgent.ts'
import { rowAfter, rowAtWork, ROW_ASLEEP } from './threadRow.ts'
import { type Interjection, type Steering, Turn } from './turn.ts'
import { TurnClock } from './turnClock.ts'
import { failureOf, outcomeOf } from './readOutcome.ts'
import { type Failure, type Outcome, stateOf, type StoppedAs } from './turnOutcome.ts'
import { VISUAL_FORMATS } from './visualFormats.ts'

type Options = {
  threadId: string
  definition: AgentDefinition
  cwd: string
  /** Not that of a worktree. */
  projectFolder: string
  config: ThreadConfig
  resume: string | undefined
  /** What that session had yet to be told. */
  withheld: readonly string[] | undefined
  onWithheld(texts: string[]): void
  userMcpServers: OfferedMcpServers
  /** Adds the apps of tools that have just ended to the timeline. */
  showApps(events: readonly RuntimeEvent[]): void
  /** What those apps have to tell the agent. */
  takeAppContext(): string | undefined
  appVersion: string
  feed: ThreadFeed
  /** Changes what the thread's row says, unless another agent has taken the thread over. */
  showRow(change: RuntimeChange): void
  agents: AgentRegistry
  usage: UsageLog
  activity: ActivityLog
  settings: SettingsStore
  /** What was said before, for an agent that does not remember it. */
  transcript: string
  /** What was said in another one. */
  readThread(threadId: string): string
  /** What the user wants every new session to know, the most important first. */
  memories(): readonly MemoryEntry[]
  startAgent(start: SessionStart, tools: ToolOwners): Promise<AgentSession>
  /** What the agent works towards, as the thread shows it. */
  shownGoal(): HostRuntimeItem | undefined
  /** Only for a thread that lets its agent use the browser. */
  browser: AgentBrowser | undefined
  devices: AgentDevices | undefined
  /** What waits for its turn, taken when the agent is free. */
  nextInput(): PromptInput | undefined
  /** The message that is meant for the running turn. */
  steering(): WaitingInput | undefined
  /** The agent has read it. Until then it stands as waiting: one that is stopped forgets what it was handed. */
  onSteered(input: WaitingInput): void
  /** Notes the files as they are before the agent gets a message, so that its changes can be taken back. */
  keepFiles(input: PromptInput): Promise<void>
  /** The agent is about to get the message, and perhaps all that was said before it. */
  onHandedOver(withTranscript: boolean): void
  /** `goesOn`: with work of the agent's own, or with the answer that it waits for. */
  onTurnEnded(outcome: Outcome, goesOn: boolean): void
  onFailed(): void
  /** The agent found a name for the conversation. */
  onTitle(title: string): void
  /** The agent went to work in another folder. */
  onMoved(move: SessionMove): void
  /** Another agent has done what this one gave it. */
  onDelegated(selection: AgentSelection, wish: Wish): void
  /** The agent is gone, and this session with it. */
  onGone(): void
}

const GOAL_LOOK_MS = 2000
const GOAL_REST_LIMIT_MS = 2000
/** How long an interrupted agent may take to stop by itself. */
const CANCEL_LIMIT_MS = 10_000
/** An answer must have reached the agent before it listens again. */
const ANSWER_WAY_MS = 100
/** An agent that works by itself and says nothing for so long has finished. */
const QUIET_MS = 10_000
/** An agent that was stopped may still report. It has obeyed once it says nothing for so long. */
const SETTLING_MS = 1000

/** What has become of the agent. */
type Life =
  | { at: 'starting' }
  | { at: 'ready' }
  /** The host ends the agent. */
  | { at: 'leaving'; as: StoppedAs }
  /** The agent's program has ended by itself. To find out why takes a moment longer. */
  | { at: 'gone' }

/**
 * A live conversation: one agent, and the inputs it works off one after the other. What was said and what the
 * thread is doing goes to the feed; nothing of value is kept here.
 */
export class ThreadSession {
  /** Where the agent works: it was started there, or has moved there by itself. */
  cwd: string
  readonly #options: Options
  readonly #mapper
  readonly #requests: OpenRequests
  /** Only for an agent that is started with the tools to hand work on. */
  readonly #delegation: Delegation | undefined
  readonly #inputs: PromptInput[] = []
  /** An agent that hangs while it starts must end too. */
  readonly #starting = new AbortController()
  #life: Life = { at: 'starting' }
  #agent: AgentSession | undefined
  #goal: FollowedGoal | undefined
  #opening: Promise<void> | undefined
  /** What the agent works on, or what it was stopped in a moment ago: it may still report of that. */
  #turn: Turn | undefined
  readonly #clock = new TurnClock()
  #config: ThreadConfig
  /** The same before the agent has told what it made of it. */
  #wanted: ThreadConfig
  /** The mode that the agent had when it last took over what it may do. */
  #modeInForce: string | undefined
  /** What the thread allowed at that time. */
  #permitted: ThreadPermissions | undefined
  /** Settles when the latest turn that a message began is over and its end was told. */
  #told: Promise<void> | undefined
  /** Settles when the end of the agent's program was told. */
  #left: Promise<void> | undefined
  /** What the agent asks, each until it has its answer. */
  readonly #asked = new Set<Promise<void>>()
  #isFirstTurn = true
  /** Tell of permissions that don't hold yet. */
  readonly #lateWarnings: RuntimeEvent[] = []

  constructor(options: Options) {
    this.#options = options
    this.cwd = options.cwd
    this.#config = this.#wanted = options.config
    const { threadId, feed } = options
    this.#mapper = createUpdateMapper(threadId)
    this.#requests = createOpenRequests({ threadId, cwd: () => this.cwd }, (events) => {
      feed.record(threadId, events)
      this.#showWaiting()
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
    return this.isAtWork && this.#turn?.isAsked === true
  }

  /** Whether the agent works at all. It also does so by itself, towards a goal for instance. */
  get isAtWork(): boolean {
    return this.#turn?.isOver === false
  }

  /** Whether a further message would have to wait. */
  get isBusy(): boolean {
    return this.isWorking || this.#inputs.length > 0
  }

  /** Helpers and commands may go on after their turn, and questions stay open. */
  get hasOpenCalls(): boolean {
    return this.#hasRunningCalls || this.requestItems.length > 0
  }

  get #hasRunningCalls(): boolean {
    return this.#mapper.hasOpenCalls || this.#delegation?.isBusy === true
  }

  /** Until the agent is set up, it takes no message, and can be ended but not interrupted. */
  get isReady(): boolean {
    return this.#life.at === 'ready'
  }

  /** Whether the agent ends or has ended. The next message needs another one. */
  get isEnding(): boolean {
    return this.#life.at === 'leaving' || this.#life.at === 'gone'
  }

  get requestItems(): HostRuntimeItem[] {
    return this.#requests.items()
  }

  /** The agent as it was set up when it started. */
  get definition(): AgentDefinition {
    return this.#options.definition
  }

  get userMcpServers(): OfferedMcpServers {
    return this.#options.userMcpServers
  }

  /** What the agent was started with. It gets tools only then, whatever is switched on since. */
  get launchConfig(): ThreadConfig {
    const { config, browser } = this.#options
    return { ...config, crossagentMcp: this.#delegation !== undefined, browserMcp: browser !== undefined }
  }

  /** What the composer can offer while the agent runs. */
  get offers(): Pick<Thread, 'sessionConfigOptions' | 'slashCommands'> {
    const { choices = [], commands = [] } = this.#agent ?? {}
    return { sessionConfigOptions: toThreadOptions(choices), slashCommands: describeCommands(commands) }
  }

  /** Starts the agent, with its earlier session when there was one. */
  open(): Promise<void> {
    this.#opening = this.#open()
    return this.#opening
  }

  async #open(): Promise<void> {
    const { threadId, definition, cwd, resume, userMcpServers, appVersion, feed, agents } = this.#options
    try {
      const start: SessionStart = {
        definition,
        cwd,
        resume,
        withheld: this.#options.withheld,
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
          onWithheld: (texts) => this.#options.onWithheld(texts),
          onOptionsChanged: () => this.#tellOptions(),
          onPermission: (request, withdrawn) => this.#noteAsked(this.#askPermission(request, withdrawn)),
          onElicitation: (request, withdrawn) => {
            this.#beginToAsk()
            if (this.#isStopped) return Promise.resolve({ action: 'cancel' })
            return this.#noteAsked(this.#requests.elicitation(request, withdrawn))
          },
          onCommandOutput: (id, text) => feed.record(threadId, this.#mapper.terminalOutput(id, text)),
        },
      }
      const { browser, devices } = this.#options
      const tools = { crossagents: this.#delegation, browser, 'app-controls': devices }
      this.#agent = await this.#options.startAgent(start, tools)
      if (this.isEnding) return await this.#agent.close()
      this.#warnOfIdleCrew(this.#agent)
      this.#warnOfWithheldServers()
      // Before it is set up for this thread, a new session shows what the agent offers by itself.
      agents.noteSession(definition.kind, this.#agent, this.#options.projectFolder)
      this.#modeInForce = modeOf(this.#agent)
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
    agent.exited.then(() => (this.#left = this.#leave())).catch(() => undefined)
    const sessionRef: SessionRef = {
      providerSessionId: agent.id,
      discoveredAt: new Date().toISOString(),
      folder: this.cwd,
    }
    feed.record(threadId, [{ type: 'session.started', threadId }])
    this.#options.showRow({
      sessionRef,
      launchConfig: this.launchConfig,
      ...(!this.isBusy && !this.isAtWork && { status: 'idle', attention: 'none' }),
    })
    this.#tellOptions()
  }

  send(input: PromptInput): void {
    this.#inputs.push(input)
    this.wake()
  }

  /** Begins with what waits, unless the agent is at work on something else that was asked for. */
  wake(): void {
    if (this.isWorking || !this.isReady) return
    try {
      const input = this.#inputs.shift() ?? this.#options.nextInput()
      if (input) this.#told = this.#workOn(input).catch((error: unknown) => this.#breakOff(error))
    } catch (error) {
      this.#breakOff(error)
    }
  }

  /** For failures of the host, such as a full disk. */
  #breakOff(error: unknown): void {
    const failure = failureOf(this.definition, error)
    if (this.#turn && this.isWorking) this.#finish(this.#turn, failure)
    else this.#fail(failure)
  }

  #noteAsked<T>(answer: Promise<T>): Promise<T> {
    const heard = answer.then(
      () => wait(ANSWER_WAY_MS),
      () => undefined,
    )
    this.#asked.add(heard)
    void heard.then(() => this.#asked.delete(heard))
    return answer
  }

  /** Hands the running turn the message that is meant for it, or begins with that where no turn runs. */
  async steer(): Promise<void> {
    const turn = this.#turn
    const input = this.#options.steering()
    if (!turn || !input || !this.isWorking) return this.wake()
    // An agent that comes to rest meanwhile asks for it, too, and would get it twice.
    if (turn.steering?.id === input.id && turn.steering.at !== 'waiting') return
    const steering: Steering = { id: input.id, at: 'being prepared' }
    turn.steering = steering
    try {
      const files = await this.findFiles(input)
      if (turn.isOver) return await this.steer()
      const isTakenBack = this.#options.steering()?.id !== input.id
      if (isTakenBack || turn.wasStopped) return
      const isDeaf = this.definition.isDeafWhileAsking && turn.phase.at !== 'awaiting helpers'
      if (isDeaf && this.#asked.size > 0) {
        return ignoreFailure(Promise.all(this.#asked).then(() => this.steer()))
      }
      steering.at = 'offered'
      const onRead = () => {
        turn.steering = undefined
        this.#options.onSteered(input)
      }
      // Without steering, the message waits for the end of the turn.
      const isTaken = await this.#offer(turn, this.#toBlocks(input, files), onRead).catch(() => false)
      if (isTaken) steering.at = 'taken'
      // It came to rest in that moment, and now hears what it is told.
      else if (turn.phase.at === 'awaiting helpers') {
        steering.at = 'waiting'
        return await this.steer()
      }
    } finally {
      if (steering.at !== 'taken') steering.at = 'waiting'
    }
  }

  /** False when the agent takes nothing now. What it has taken it may still forget, until it has read it. */
  async #offer({ phase }: Turn, blocks: ContentBlock[], onRead: () => void): Promise<boolean> {
    if (phase.at === 'awaiting helpers') {
      phase.tell({ blocks, onRead })
      return true
    }
    const isTaken = await this.#agent!.steer(this.#arrange(blocks), () => {
      this.#delegation?.allowWaits()
      onRead()
    })
    if (isTaken) this.#delegation?.endWaits()
    return isTaken
  }

  /** Whether the running turn may read the message at any moment. */
  hasTaken(id: string): boolean {
    const { steering } = this.#turn ?? {}
    return this.isWorking && steering?.id === id && (steering.at === 'offered' || steering.at === 'taken')
  }

  /** Holds for the running turn and for what waits here until the agent is ready. */
  permit(permissions: ThreadPermissions): void {
    const { threadId, feed } = this.#options
    for (const [at, input] of this.#inputs.entries())
      this.#inputs[at] = { ...input, config: withPermissions(input.config, permissions) }
    // The answer to its plan takes an agent out of planning, and may still be on its way.
    const isPlanning = this.isAtWork && this.#config.mode === 'plan'
    const allowed = isPlanning ? { ...permissions, mode: 'plan' as const } : permissions
    const earlier = this.#config
    this.#config = this.#wanted = withPermissions(earlier, allowed)
    const lateHelpers = this.#delegation?.permit() ?? []
    if (this.isAtWork && !threadConfigsEqual(earlier, this.#config)) {
      feed.record(threadId, this.#takeWarningsBack())
      // Who takes a choice back at once has changed nothing for the agent. A helper may have begun in between.
      const isBack = this.#permitted && isSameData(permissionsOf(this.#config), this.#permitted)
      this.#warnOfLatePermissions([...(isBack ? [] : this.#lateSelf), ...lateHelpers])
    }
    this.#configureSoon()
  }

  /** For the turns after one with settings of its own. */
  restoreConfig(usual: ThreadConfig): void {
    this.#config = this.#wanted = withPermissions(usual, this.#config)
    this.#configureSoon()
  }

  /** The next turn tries again, and says why it can't begin. */
  #configureSoon(): void {
    if (this.#agent && this.isReady) ignoreFailure(this.#configure(this.#agent))
  }

  /** The user may choose anew while the agent still takes what was chosen before. */
  async #configure(session: AgentSession): Promise<void> {
    let taken: ThreadConfig
    do {
      taken = this.#wanted
      const hasChanged = await session.configure(taken)
      // An agent that is being set up tells of them once it is ready.
      if (hasChanged && this.isReady) this.#tellOptions()
    } while (taken !== this.#wanted)
  }

  answer(requestId: string, response: unknown): boolean {
    const isOpen = this.#requests.answer(requestId, response)
    // After its turn, the agent goes on with the answer, and may think for a while before it says so.
    if (isOpen && this.isReady) this.#beginOwnWork()
    return isOpen
  }

  /** Does what a background task offers. Nothing while the agent starts. */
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
    // Only its end ends these commands. A turn that was asked for sees to that when it is over.
    if (!turn.isAsked && this.definition.leavesCommandsRunning && this.#mapper.hasOpenCalls)
      return ignoreFailure(this.close())
    turn.stop('cancelled')
    this.#mapper.stopping('cancelled')
    const stopped = Promise.all([agent.cancel(), this.#delegation?.cancelAll()])
    this.#requests.cancelAll()
    // Nothing answers for what nobody has asked for.
    if (!turn.isAsked) this.#finish(turn, { kind: 'cancelled' })
    await stopped
    void this.#goal?.rest()
    setTimeout(() => {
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
    if (turn && !turn.isAsked) this.#finish(turn, { kind: as })
    if (!this.#agent) this.#starting.abort()
    if (isStopped) await this.#restGoal()
    await Promise.all([this.#agent?.close(), this.#closeTools()])
    await Promise.all([this.#told, this.#left])
  }

  /** The agent would go on with it after the next message, perhaps days later. One that hangs must end all the same. */
  async #restGoal(): Promise<void> {
    if (!this.#goal) return
    ignoreFailure(this.#agent!.cancel())
    await Promise.race([this.#goal.rest(), wait(GOAL_REST_LIMIT_MS, undefined, { ref: false })])
  }

  async #workOn(input: PromptInput): Promise<void> {
    const { agents, definition } = this.#options
    const agent = this.#agent!
    const isNew = this.#isFirstTurn && !agent.isResumed
    const transcript = isNew ? this.#options.transcript : undefined
    const told = isNew
      ? [memoryBriefing(this.#options.memories()), agent.hasInstructions ? undefined : VISUAL_FORMATS]
      : []
    const turn = this.#begin(new Turn(true, input.userMessageItemId))
    this.#config = this.#wanted = input.config
    let outcome: Outcome
    try {
      await this.#configure(agent)
      const [files] = await Promise.all([this.findFiles(input), this.#options.keepFiles(input)])
      // Stopped by now, it would begin all the same: it was told to stop before it had anything to do.
      if (turn.wasStopped) outcome = { kind: 'cancelled' }
      // The message stays unsent, and the user can send it again.
      else if (this.isEnding) throw new Error('The agent is gone.')
      else {
        this.#isFirstTurn = false
        const appContext = this.#options.takeAppContext()
        const message = this.#toBlocks({ ...input, transcript, appContext }, files)
        this.#options.onHandedOver(Boolean(transcript))
        // One that the message itself sets would show only with the agent's first word, which may take minutes.
        const looking = setInterval(() => void this.#goal?.refresh(), GOAL_LOOK_MS)
        const talk = this.#converse(turn, agent, message, told)
        outcome = outcomeOf(await talk.finally(() => clearInterval(looking)))
        agents.noteSignIn(definition.kind, 'authenticated')
      }
    } catch (error) {
      outcome = failureOf(this.definition, await agent.explain(error))
      // No model has read it. Once the user has signed in, the agent must be told all of it again.
      if (outcome.isSignedOut) {
        this.#isFirstTurn ||= isNew
        this.#delegation?.forgetBriefing()
      }
    }
    await this.#delegation?.cancelAll()
    const hasDone = () => !turn.wasStopped && (outcome.kind === 'completed' || outcome.kind === 'unfinished')
    // Sub-agents may outlive the turn, and their questions with them.
    this.#requests.cancelAll(
      ({ sessionId, isForLater }) => hasDone() && (isForLater || this.#mapper.isSubAgentAtWork(sessionId)),
    )
    const isBrokenOff = turn.wasStopped || outcome.kind === 'cancelled'
    if (isBrokenOff && definition.leavesCommandsRunning && this.#mapper.hasOpenCalls) {
      // Only its end ends them. The next message takes the session up again.
      await Promise.all([agent.close(), agent.exited])
    }
    const isPursued = hasDone() && (await this.#goal?.isActive()) === true
    if (!isPursued) this.#requests.defer()
    const goesOn = this.isReady && hasDone() && (isPursued || this.#requests.status !== undefined)
    this.#finish(turn, outcome, goesOn)
    if (definition.recordsLimits) ignoreFailure(this.#readLimits(agent))
    // What failed once would fail for every message that waits.
    if (outcome.kind === 'failed' && !turn.wasStopped) return
    this.wake()
    // A thread that goes on by itself has not finished, not even for a moment: the user would be told.
    if (goesOn) this.#beginOwnWork(turn.id)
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

  /** A turn lasts as long as the work that was handed out in it, also when the agent does not wait for that. */
  async #converse(
    turn: Turn,
    session: AgentSession,
    message: ContentBlock[],
    told: readonly (string | undefined)[],
  ): Promise<StopReason> {
    const delegation = this.#delegation
    const briefing = delegation?.takeBriefing() ?? []
    const known = told.flatMap((text) =>
      text ? { type: 'text' as const, text, _meta: { background: true } } : [],
    )
    this.#notePermissionsOf(session, message)
    // Some agents name the conversation after its first words.
    let reason = await session.prompt(
      isSlashCommand(message)
        ? this.#arrange([...message, ...known, ...briefing])
        : [...briefing, ...message, ...known],
    )
    while (reason === 'end_turn' && delegation?.isOwed) {
      const { results, said } = await this.#awaitNews(turn, delegation)
      // Nobody is left to go on with them. Whoever explains the failure knows how the agent has ended.
      if (this.isEnding && !turn.wasStopped) throw new Error('The agent is gone.')
      if (results.length + said.length === 0 || turn.wasStopped) break
      this.#recordSpent()
      this.#report(this.#mapper.endTurn({ kind: 'completed' }))
      this.#notePermissionsOf(session, [...results, ...said.flatMap(({ blocks }) => blocks)])
      const answered = session.prompt([...results, ...said.flatMap(({ blocks }) => this.#arrange(blocks))])
      for (const { onRead } of said) onRead()
      reason = await answered
    }
    return reason
  }

  /** Helpers may take an hour, and their lead has nothing to do meanwhile: the user need not wait for them, too. */
  async #awaitNews(
    turn: Turn,
    delegation: Delegation,
  ): Promise<{ results: ContentBlock[]; said: Interjection[] }> {
    const said: Interjection[] = []
    try {
      const spoken = new Promise<void>((resolve) =>
        turn.enter({
          at: 'awaiting helpers',
          tell(message) {
            said.push(message)
            resolve()
          },
        }),
      )
      // What was meant to steer the agent can reach it now.
      ignoreFailure(this.steer())
      return { results: await delegation.takeLateResults(spoken), said }
    } finally {
      turn.enter({ at: 'working' })
    }
  }

  #warnOfIdleCrew({ about }: AgentSession): void {
    const { threadId, feed, definition } = this.#options
    const canLead = this.#delegation && about.agentCapabilities?.mcpCapabilities?.http
    if (canLead || !crewBindingFromConfig(this.#config)) return
    const { label } = definition
    const message = this.#delegation
      ? `${label} works without its crew: it cannot use MCP servers over HTTP.`
      : `${label} works without its crew: crossagents are switched off.`
    feed.record(threadId, errorItem(threadId, { message, severity: 'warning' }))
  }

  #warnOfWithheldServers(): void {
    const { threadId, feed, userMcpServers } = this.#options
    for (const name of userMcpServers.withheld) {
      const message = `The agent works without the MCP server "${name}": its hidden values can't be read. Unlock your system's key store, or enter them again in the settings.`
      feed.record(threadId, errorItem(threadId, { message, severity: 'warning' }))
    }
  }

  /** Whether the agent was told to stop. Its user is then asked nothing more for it. */
  get #isStopped(): boolean {
    return this.#turn?.wasStopped === true || this.#life.at === 'leaving'
  }

  /** It may ask outside a turn. Only a thread at work can wait for an answer, which is what notifies the user. */
  #beginToAsk(): void {
    if (this.isReady && !this.#isStopped) this.#beginOwnWork()
  }

  /** The composer shows what was chosen, and nothing else says that it doesn't hold yet. */
  #warnOfLatePermissions(labels: readonly string[], isForGoal = !this.isWorking): void {
    const { threadId, feed } = this.#options
    for (const label of new Set(labels)) {
      const message = isForGoal
        ? `${label} keeps the earlier permissions until your next message. Stop it if it must not.`
        : `${label} keeps the earlier permissions until it has finished. Stop it if it must not.`
      const warning = errorItem(threadId, { message, severity: 'warning' })
      feed.record(threadId, warning)
      this.#lateWarnings.push(...warning)
    }
  }

  /** An ordinary message brings an agent the permissions that were chosen before it. Its helpers may still have others. */
  #notePermissionsOf(session: AgentSession, message: readonly ContentBlock[]): void {
    if (isSlashCommand(message)) return isGoal(message) ? this.#warnOfEarlierMode() : undefined
    this.#modeInForce = modeOf(session)
    this.#permitted = permissionsOf(this.#config)
    this.#options.feed.record(this.#options.threadId, this.#takeWarningsBack())
    this.#warnOfLatePermissions(this.#delegation?.permit() ?? [])
  }

  /** A goal doesn't, and the agent may go on with that all night. */
  #warnOfEarlierMode(): void {
    const isLate = this.#agent && modeOf(this.#agent) !== this.#modeInForce
    if (isLate && this.#options.definition.keepsGoals && this.#lateWarnings.length === 0)
      this.#warnOfLatePermissions(this.#lateSelf, true)
  }

  get #lateSelf(): string[] {
    const { permitsByTurn, label } = this.#options.definition
    return permitsByTurn ? [label] : []
  }

  /** Nobody works with the earlier permissions any more. A notice without words is none. */
  #takeWarningsBack(): RuntimeEvent[] {
    return this.#lateWarnings
      .splice(0)
      .flatMap((event) => (event.type === 'item.completed' ? { ...event, payload: { message: '' } } : []))
  }

  async #askPermission(
    asked: RequestPermissionRequest,
    withdrawn?: AbortSignal,
  ): Promise<RequestPermissionResponse> {
    this.#beginToAsk()
    this.#report(this.#mapper.mapQuestion(asked.toolCall, asked.sessionId))
    const content = await everyPlace(this.#mapper.withKnown(asked.toolCall))
    if (content && !withdrawn?.aborted)
      this.#report(this.#mapper.mapQuestion({ ...asked.toolCall, content }, asked.sessionId))
    const request = { ...asked, toolCall: this.#mapper.withKnown(asked.toolCall) }
    const unasked = this.#isStopped
      ? undefined
      : ((this.#delegation && allowReading(request)) ??
        (await allowFreeEdit(request, { cwd: this.cwd, freeEdits: this.#config.freeEdits })))
    const answer: RequestPermissionResponse = this.#isStopped
      ? { outcome: { outcome: 'cancelled' } }
      : (unasked ??
        (await this.#requests.permission(
          request,
          withdrawn,
          this.#mapper.itemOf(request.toolCall.toolCallId),
        )))
    const isCutOff = this.#life.at === 'leaving' && this.#life.as === 'interrupted'
    const isUsersAnswer = !isCutOff && !withdrawn?.aborted
    if (isUsersAnswer && !isAllowed(request, answer)) this.#mapper.refuse(request.toolCall.toolCallId)
    return answer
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
    // Agents that count what a turn cost do so at its end.
    const isEnd = update.sessionUpdate === 'usage_update' && update.cost && !this.#requests.status
    const turn = this.#turn
    if (isEnd && turn && !turn.isAsked && !this.#delegation?.isOwed) this.#finish(turn, { kind: 'completed' })
  }

  /** Agents also begin by themselves: when a helper that they sent off reports back, for instance. */
  #report(events: RuntimeEvent[]): void {
    const { threadId, feed, definition, activity } = this.#options
    activity.noteRuns(threadId, definition.kind, endedRuns(events))
    if (!this.#turn && events.some(isWork)) this.#beginOwnWork()
    if (events.length > 0) this.#turn?.quiet?.refresh()
    feed.record(threadId, events)
    this.#options.showApps(events)
  }

  /** The only place where a turn begins. */
  #begin(turn: Turn): Turn {
    const { threadId, feed, showRow } = this.#options
    const earlier = this.#turn
    if (earlier?.isOver) this.#letGo(earlier)
    else if (earlier) {
      // Somebody writes to an agent that works by itself. That work goes on with the message, and its time counts.
      this.#recordSpent(this.#clock.workedMs)
      earlier.end({ kind: 'completed' })
      feed.record(threadId, this.#mapper.endMessage())
    }
    this.#turn = turn
    this.#clock.begin()
    // A sub-agent may have asked in an earlier one.
    const asks = this.#requests.status
    this.#clock.wait(asks !== undefined)
    feed.record(threadId, [{ type: 'turn.started', threadId }])
    showRow({ ...rowAtWork(asks), turnId: turn.id, interruptedTurn: null })
    return turn
  }

  /** The only place where a turn ends. It waits for nothing: meanwhile, another one could begin. */
  #finish(turn: Turn, told: Outcome, goesOn = false): void {
    const outcome = turn.end(told)
    if (!outcome) return
    const { threadId, feed, showRow, onTurnEnded } = this.#options
    this.#turn = undefined
    this.#recordSpent(this.#clock.workedMs)
    const ended = { type: 'turn.completed' as const, threadId, state: stateOf(outcome) }
    feed.record(threadId, [...this.#mapper.endTurn(outcome), ...this.#takeWarningsBack(), ended])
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
    // What the agent still reports must not begin new work.
    this.#turn = turn
    this.#mapper.stopping('cancelled')
    turn.quiet = setTimeout(() => this.#letGo(turn), SETTLING_MS).unref()
  }

  #letGo(stopped: Turn): void {
    clearTimeout(stopped.quiet)
    this.#turn = undefined
    this.#options.feed.record(this.#options.threadId, this.#mapper.endLastWords())
  }

  /** `id`: that of the turn with which the agent goes on, so that "Stop" means both. */
  #beginOwnWork(id?: string): void {
    if (this.isAtWork || this.isEnding) return
    const turn = this.#begin(new Turn(false, id))
    turn.quiet = setTimeout(() => void this.#checkOwnWork(turn), QUIET_MS).unref()
    this.#warnOfEarlierMode()
  }

  async #checkOwnWork(turn: Turn): Promise<void> {
    const isBusy =
      this.#life.at === 'starting' || this.#hasRunningCalls || (await this.#goal?.isPursued()) === true
    // Meanwhile a message may have come, or the agent has gone.
    if (turn.isOver || this.isEnding) return
    if (!isBusy) this.#requests.defer()
    if (isBusy || this.#requests.status !== undefined) return void turn.quiet?.refresh()
    // It has handed work on without having been asked, so no turn has waited for that.
    const results = this.#delegation?.takeResults()
    if (results) this.send({ prompt: results, config: this.#config })
    else this.#finish(turn, { kind: 'completed' })
  }

  #failOwnWork(failure: Error): void {
    if (this.#turn && !this.#turn.isAsked) this.#finish(this.#turn, failureOf(this.definition, failure))
  }

  /** A turn may spend several times; it is over when it tells how long it took. */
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

  /** The thread's row says whether the agent works or waits for the user. */
  #showWaiting(): void {
    if (!this.#turn || this.#turn.isOver) return
    // With its answer, the agent has its whole time to go on.
    this.#turn.quiet?.refresh()
    this.#clock.wait(this.#requests.status !== undefined)
    // It was stopped while it asked. To say that it works again would take the thread back from those that are done.
    if (this.#life.at === 'leaving' && this.#life.as === 'cancelled') return
    this.#options.showRow({ ...rowAtWork(this.#requests.status), turnWaitedMs: this.#clock.waitedMs })
  }

  /** An agent does nothing while its computer sleeps. */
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
    // It has died before anybody woke it. As a turn, the message fails in sight and stays unsent.
    if (this.#inputs.length > 0) this.wake()
    if (this.isReady) this.#life = { at: 'gone' }
    const turn = this.#turn
    if (turn && !turn.isAsked && !turn.isOver) {
      // That takes a moment. When the computer shuts down, the host hears meanwhile that it is to end, too.
      const reason = await this.#agent!.explain(undefined)
      this.#finish(turn, failureOf(this.definition, reason))
    }
    this.#requests.cancelAll()
    void this.#closeTools()
    // What was asked for tells its own end.
    await this.#told
    // Sub-agents in the background end with their agent.
    const left = this.#mapper.endTurn({ kind: 'failed', message: '' })
    feed.record(threadId, [...left, { type: 'session.exited', threadId }])
    onGone()
  }

  async #closeTools(): Promise<void> {
    this.#options.browser?.close()
    this.#options.devices?.close()
    await this.#delegation?.close()
  }

  findFiles(input: PromptInput): Promise<NamedFiles> {
    return findNamedFiles(input, this.cwd, this.#agent?.about.agentCapabilities?.promptCapabilities)
  }

  #toBlocks(input: PromptInput, files: NamedFiles): ContentBlock[] {
    const { readThread } = this.#options
    return toPromptBlocks({ ...input, readThread }, this.cwd, files)
  }

  #arrange(message: ContentBlock[]): ContentBlock[] {
    return isSlashCommand(message) ? arrangeCommand(message, this.#options.definition) : message
  }
}

const modeOf = ({ choices }: AgentSession) => choices.find(({ role }) => role === 'mode')?.current

const isGoal = ([first]: readonly ContentBlock[]) => first?.type === 'text' && /^\/goal\b/.test(first.text)

/** A notice is none. */
function isWork(event: RuntimeEvent): boolean {
  return event.type === 'item.started' && event.itemType !== 'error'
}
