import { setTimeout as wait } from 'node:timers/promises'
import {
  methods,
  RequestError,
  type AvailableCommand,
  type ClientCapabilities,
  type ClientContext,
  type ContentBlock,
  type CreateElicitationRequest,
  type CreateElicitationResponse,
  type InitializeResponse,
  type McpServer,
  type RequestPermissionRequest,
  type RequestPermissionResponse,
  type SessionNotification,
  type SessionUpdate,
  type StopReason,
} from '@agentclientprotocol/sdk/unstable'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import type { BackgroundTask } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { HostError } from '../http/hostError.ts'
import type { OfferedMcpServers } from '../mcp/offerServers.ts'
import { freePort } from '../ports/freePort.ts'
import { AgentCommands } from '../terminals/agentCommands.ts'
import type { Place } from '../trust/trustedPlace.ts'
import { agentErrorMessage } from './agentErrorMessage.ts'
import type { AgentHandlers } from './agentHandlers.ts'
import { ConversationLostError, type AgentProcess } from './agentProcess.ts'
import { startAgentProgram, type AgentProgram, type JoinedProgram } from './agentProgram.ts'
import type { AgentDefinition } from './agentTable.ts'
import { withSkillMarks } from './capabilities.ts'
import { answerCursor } from './cursorRequests.ts'
import { readClaudeTasks, readTaskUsage } from './claudeTasks.ts'
import { CLAUDE_MESSAGES, failureOfClaude, REMARKS, retryOfClaude, troubleOfUpdate } from './modelTrouble.ts'
import { trackBackgroundCommands, type BackgroundCommands } from './backgroundCommands.ts'
import {
  contextLimit,
  readSessionChoices,
  wantedChanges,
  type OptionRole,
  type SessionAnswer,
  type SessionChoice,
} from './sessionOptions.ts'
import { withSortedOptions } from './withSortedOptions.ts'
import { countOpenCodeTurns, type CountedTurn, startFolderServices, tellOpenCode } from './openCodePort.ts'
import { hasCodexRead } from './own/codexRecord.ts'
import { readFailureOfPi } from './own/piRecord.ts'
import { trackPrinted } from './printedPieces.ts'
import { replaceCodexServers, type ReplacedServers } from './setup/codexServers.ts'
import { answerSubAgents } from './subAgentQuestions.ts'
import { type PromptReports, trackSteeredMessages, type SteeredMessages } from './steeredMessages.ts'
import { countCodexSubAgents } from './usage/codexSubAgents.ts'
import {
  createTurnMeter,
  type Spent,
  type TurnMeter,
  usageOfAllModels,
  usageOfModelCall,
} from './usage/turnMeter.ts'
import { wellFormedPrompt } from './wellFormed.ts'

/** What an agent reports and asks while it works. */
export type SessionListener = {
  /** `subSessionId` is only set for updates of a sub-agent. */
  onUpdate(update: SessionUpdate, subSessionId?: string): void
  /** If defined, a resumed session repeats its history here, including that of its sub-agents. */
  onReplay?(update: SessionUpdate, subSessionId?: string): void
  /**
   * Called when models, modes or commands have changed, or the agent has reported whether the user is signed
   * in.
   */
  onOptionsChanged(): void
  /** The signal aborts when the agent withdraws its question. */
  onPermission(request: RequestPermissionRequest, signal?: AbortSignal): Promise<RequestPermissionResponse>
  onElicitation(request: CreateElicitationRequest, signal?: AbortSignal): Promise<CreateElicitationResponse>
  onCommandOutput(terminalId: string, text: string): void
  onBackgroundTasks?(tasks: BackgroundTask[]): void
  /** Called with the limits of the account's plan, in the protocol's format. */
  onQuota?(quota: unknown): void
  /** Called when the model's service has failed and the agent tries again. */
  onRetry?(message: string): void
  /** Called when work has failed that the agent had started by itself, outside of a turn. */
  onOwnFailure?(message: string): void
  /** Called when a sub-agent has used tokens after the end of the turn that started it. */
  onSpentLate?(): void
  /**
   * Called with the background texts, such as memories, that the agent hasn't received yet. The host holds
   * them back while the user sends commands, because the agent would take them for arguments of the command.
   */
  onWithheld?(texts: string[]): void
}

export type SessionStart = {
  definition: AgentDefinition
  cwd: Place
  /** The host's own MCP servers. */
  mcpServers: McpServer[]
  userMcpServers?: OfferedMcpServers
  /** Added to the agent's own instructions. */
  instructions?: string
  /** The id of an earlier session to resume. */
  resume?: string
  /** Background texts, such as memories, that the resumed session hasn't received yet. */
  withheld?: readonly string[]
  /** The host refuses to run commands for this agent. */
  runsNoCommands?: boolean
  appVersion: string
  listener: SessionListener
  /** Aborting this ends the agent, even while it starts. */
  signal?: AbortSignal
  /** Opens the session in the process of another session, either beside that session or in its place. */
  within?: { session: AgentSession; replaces: boolean }
}

/** One conversation with an agent. */
export type AgentSession = {
  readonly id: string
  readonly program: AgentProgram
  readonly about: InitializeResponse
  readonly choices: readonly SessionChoice[]
  readonly commands: readonly AvailableCommand[]
  /** Whether the agent remembers the earlier conversation. */
  readonly isResumed: boolean
  /**
   * Whether the agent got the host's instructions when the session was opened. Otherwise, they have to be
   * sent with a message.
   */
  readonly hasInstructions: boolean
  /** Whether the model, the mode and the like are still the agent's defaults for new sessions. */
  readonly isAsOffered: boolean
  /** Whether the user is signed in. Undefined if the agent doesn't report that. */
  readonly signIn: 'authenticated' | 'missing' | undefined
  readonly exited: Promise<number | null>
  explain: AgentProcess['explain']
  /** Runs an action that a background task offers. */
  act: BackgroundCommands['act']
  /** Applies the config, as far as the session supports it. Returns false if nothing had to change. */
  configure(config: ThreadConfig): Promise<boolean>
  prompt(prompt: ContentBlock[], reports?: PromptReports): Promise<StopReason>
  /** Returns the tokens used since the last call, and what the whole session has cost so far. */
  takeSpent(): Spent
  /**
   * Hands a message to the running turn. Returns false if the agent can't take one now. `onRead` is called
   * when the model reads the message, so never if the turn is stopped before.
   */
  steer(prompt: ContentBlock[], onRead?: () => void): Promise<boolean>
  /** Changes the agent's goal. If the change starts a turn, this only resolves after that turn. */
  changeGoal(change: { action: string; objective?: string }): Promise<unknown>
  cancel(): Promise<void>
  close(): Promise<void>
}

/** What this client supports. Agents leave out everything else, or send it as plain text. */
const CAPABILITIES: ClientCapabilities = {
  subagents: {},
  elicitation: { form: {}, url: {} },
  auth: { terminal: true },
  session: { notices: {}, configOptions: { boolean: {} } },
  _meta: {
    // Tells older agents that the user can sign in through a terminal. Newer agents read `auth.terminal`
    // above.
    'terminal-auth': true,
    // Makes agents send a command's output while it runs, and not only at its end.
    terminal_output_delta: true,
  },
}

/** The protocol's code for "sign in first". */
const AUTH_REQUIRED = -32000
const REQUEST_CANCELLED = -32800
/**
 * The error code that an adapter, the program that connects an agent to the host, sends after the agent has
 * ended and its session is lost.
 */
const SESSION_LOST = -32002
/** The error code of Codex's adapter if Codex itself has ended. The adapter then starts Codex again. */
const CODEX_ENDED = 1001
const REACH_AGAIN_MS = 1000
const COMMANDS_LIMIT_MS = 2000
const COMMANDS_LOOK_MS = 20

/**
 * Sessions of Codex that must not be resumed, because their files are missing. Codex would seem to resume
 * such a session, but then fail at the next message.
 */
const emptySessions = new Set<string>()

/** Whether another process of Codex is using the conversation. */
const isInUse = (error: unknown) =>
  error instanceof RequestError && valueAtPath(error.data, ['reason']) === 'thread_active_writer'

const hasCodexEnded = (error: unknown) => error instanceof RequestError && error.code === CODEX_ENDED

/** Whether Claude has ended, while its adapter, which connects it to the host, still has the session. */
const isLeftByClaude = (error: unknown) =>
  agentErrorMessage(error)?.startsWith('The Claude Agent session has ended.') === true

const isUnknownToCodex = (error: unknown) =>
  agentErrorMessage(error)?.startsWith('thread not found:') === true

/** Thrown if the agent needs a sign-in before it opens a session. `about` has the ways to sign in. */
export class SignInMissingError extends Error {
  override name = 'SignInMissingError'
  readonly about: InitializeResponse

  constructor(about: InitializeResponse, cause: RequestError) {
    super(cause.message, { cause })
    this.about = about
  }
}

export function isSignInMissing(error: unknown): boolean {
  return (
    error instanceof SignInMissingError || (error instanceof RequestError && error.code === AUTH_REQUIRED)
  )
}

export async function startAgentSession(start: SessionStart): Promise<AgentSession> {
  const { definition, cwd, appVersion, signal, within } = start
  const listener = withSortedOptions(start.listener)
  const commands = new AgentCommands({ cwd, onOutput: (id, text) => listener.onCommandOutput(id, text) })
  const background = trackBackgroundCommands(
    commands,
    (tasks) => listener.onBackgroundTasks?.(tasks),
    () => state.stopWorkflows?.(),
  )
  const subSessionIds = new Set<string>()
  const state: SessionState = {
    choices: [],
    commands: [],
    isAsOffered: start.resume === undefined,
    isChanging: false,
    meter: createTurnMeter(definition),
    steered: trackSteeredMessages(),
    withheld: [],
    tellWithheld: () => listener.onWithheld?.(textsOf(state.withheld)),
    turns: 0,
    hasFailed: false,
    failure: '',
    passOnHeldRemark() {
      const words = state.heldRemark
      state.heldRemark = undefined
      if (words) listener.onUpdate(words)
    },
    // Agents report only once per process whether the user is signed in, so copy that from the session that
    // already uses the process.
    signIn: within?.session.signIn,
  }
  let isReplaying = false
  let models: SessionAnswer['models']

  /**
   * Handles an update in which the agent's own program reports something, such as a retry. Some agents send
   * such remarks as if the model had written them. Returns whether the update was such a remark. A remark
   * that may explain a failure is held back until the agent sends more or the turn ends, because it only
   * counts if it's the last message of the turn.
   */
  function handleRemark(update: SessionUpdate, speaker: keyof typeof REMARKS): boolean {
    const remark = REMARKS[speaker](update)
    if (remark || (update.sessionUpdate !== 'usage_update' && update.sessionUpdate !== 'session_info_update'))
      state.passOnHeldRemark()
    if (remark?.kind === 'retry') listener.onRetry?.(remark.message)
    if (remark?.kind === 'failure') state.heldRemark = update
    return remark !== undefined
  }

  const countSubAgent = definition.recordsSubAgents && countCodexSubAgents(definition)
  const asPieces = definition.retellsOutput ? undefined : trackPrinted()

  function readUpdate({ update: told, sessionId }: SessionNotification): void {
    const update = asPieces?.(told) ?? told
    if (update.sessionUpdate === 'subagent_update') subSessionIds.add(update.sessionId)
    const subSessionId = subSessionIds.has(sessionId) ? sessionId : undefined
    // A loaded session first repeats its whole history. That is nothing new, so only pass it to `onReplay`.
    // The commands are current.
    if (isReplaying && update.sessionUpdate !== 'available_commands_update')
      return listener.onReplay?.(update, subSessionId)
    if (update.sessionUpdate === 'subagent_update') {
      const counted = countSubAgent?.(update.sessionId, update.state?.state === 'idle')
      state.subAgentsCounted = Promise.all([state.subAgentsCounted, counted])
        .then(([, usage]) => {
          if (!usage) return
          state.meter.noteSubAgent(usage)
          if (state.turns === 0) listener.onSpentLate?.()
        })
        .catch(() => undefined)
    }
    // A sub-agent's model, mode and title aren't those of the thread, so only pass on its updates.
    if (subSessionId) return listener.onUpdate(update, subSessionId)
    if (definition.speaksAsModel && handleRemark(update, definition.speaksAsModel)) return
    const trouble = troubleOfUpdate(update)
    if (trouble?.kind === 'retry') listener.onRetry?.(trouble.message)
    else if (trouble) state.hasFailed = trouble.kind === 'failure'
    if (state.hasFailed && update.sessionUpdate === 'agent_message_chunk' && !update.messageId) {
      if (update.content.type !== 'text') return
      if (state.turns > 0) state.failure += update.content.text
      else listener.onOwnFailure?.(update.content.text)
      return
    }
    state.steered.noteUpdate(update)
    state.meter.note(update)
    const counted = usageOfModelCall(update)
    if (counted) {
      const size = contextLimit(models, state.choices)
      listener.onUpdate({
        sessionUpdate: 'usage_update',
        used: counted.totalTokens,
        size,
        _meta: update._meta,
      })
    }
    if (update.sessionUpdate === 'available_commands_update') state.commands = withSkillMarks(update)
    else if (update.sessionUpdate === 'config_option_update') state.choices = readSessionChoices(update)
    else if (update.sessionUpdate === 'current_mode_update') {
      state.choices = withCurrent(state.choices, 'mode', update.currentModeId)
    } else return listener.onUpdate(update)
    // Don't report changes while `configure` is running. It changes one option after another, and a
    // half-applied config would look like the agent's own choice.
    if (!state.isChanging) listener.onOptionsChanged()
  }

  const handlers: AgentHandlers = (app) => {
    answerCursor(app, listener, whenTakenBack)
    app
      .onNotification(methods.client.session.update, ({ params }) => readUpdate(params))
      .onNotification(ACCOUNT_TOLD, readAccountKind, ({ params: kind }) => {
        state.signIn = kind === 'none' ? 'missing' : 'authenticated'
        listener.onOptionsChanged()
      })
      .onNotification(
        QUOTA_TOLD,
        (quota: unknown) => quota,
        ({ params: quota }) => listener.onQuota?.(quota),
      )
      .onNotification(CLAUDE_MESSAGES.method, readClaudeMessage, ({ params: message }) => {
        const { type, command_uuid: messageId, state: fate } = message
        if (type === 'command_lifecycle') state.steered.noteFate(String(messageId), String(fate))
        const retry = retryOfClaude(message)
        if (retry) listener.onRetry?.(retry)
        const failure = state.turns === 0 && failureOfClaude(message)
        if (failure) listener.onOwnFailure?.(failure)
        const tasks = readClaudeTasks(message)
        if (tasks) background.noteOwn(tasks)
        const spent = readTaskUsage(message)
        if (spent && subSessionIds.has(spent.taskId))
          listener.onUpdate({ sessionUpdate: 'usage_update', used: spent.tokens, size: 0 }, spent.taskId)
      })
      .onRequest(methods.client.session.requestPermission, ({ params, signal }) =>
        listener.onPermission(params, whenTakenBack(signal)),
      )
      .onRequest(methods.client.elicitation.create, ({ params, signal }) =>
        listener.onElicitation(params, whenTakenBack(signal)),
      )
      .onRequest(methods.client.terminal.create, ({ params }) => {
        if (start.runsNoCommands) throw RequestError.methodNotFound(methods.client.terminal.create)
        return background.create(params)
      })
      .onRequest(methods.client.terminal.output, ({ params }) => commands.output(params.terminalId))
      .onRequest(methods.client.terminal.waitForExit, ({ params }) => commands.waitForExit(params.terminalId))
      .onRequest(methods.client.terminal.kill, ({ params }) => commands.kill(params.terminalId))
      .onRequest(methods.client.terminal.release, ({ params }) => commands.release(params.terminalId))
  }

  const port = definition.asksOnPort && !within && !start.runsNoCommands ? await freePort() : undefined
  const replaced =
    definition.prefersOwnServers && !within
      ? await replaceCodexServers(definition, cwd, {
          ofUser: start.userMcpServers?.names ?? [],
          builtIn: start.mcpServers.map(({ name }) => name),
        })
      : undefined
  const process = within
    ? within.session.program.join(handlers, { isOwner: within.replaces })
    : await startAgentProgram({
        definition: await prepared(start, { port, env: replaced?.env }),
        cwd,
        appVersion,
        signal,
        capabilities: { ...CAPABILITIES, terminal: !start.runsNoCommands },
        handlers,
      })
  process.exited.then(() => commands.releaseAll()).catch(() => undefined)
  if (replaced) serverAliases.set(process.program, replaced.aliases)
  if (port) questionPorts.set(process.program, { port, taken: new AbortController() })

  async function open(resume: string | undefined): Promise<Opened> {
    isReplaying = resume !== undefined
    try {
      const opened = await openSession(process, { ...start, resume })
      process.named(opened.id)
      state.choices = readSessionChoices(opened.answer)
      models = opened.answer.models
      return opened
    } finally {
      isReplaying = false
    }
  }

  try {
    const opened = await open(start.resume)
    if (opened.isResumed) state.withheld = (start.withheld ?? []).map(asBackground)
    else if (start.withheld) state.tellWithheld()
    const questions = questionPorts.get(process.program)
    if (questions && (!within || within.replaces)) {
      questions.taken.abort()
      questions.taken = new AbortController()
      const { port, taken } = questions
      answerSubAgents(port, { sessionId: opened.id, listener }, taken.signal)
      const counted = { sessionId: opened.id, directory: cwd }
      state.countTurn = countOpenCodeTurns(port, counted, taken.signal)
      state.tellApart = (texts) => tellOpenCode(port, counted, texts, taken.signal)
      startFolderServices(port, cwd, taken.signal)
    }
    return describeSession(process, opened, definition, state, background, async () => {
      if ((await open(opened.id)).isResumed) return
      // The agent has forgotten the conversation, so stop it. When it's started again, it gets the
      // transcript.
      await process.stop()
      throw new ConversationLostError(
        `${definition.label} has lost this conversation. Send your message again.`,
      )
    })
  } catch (error) {
    const needsSignIn = error instanceof RequestError && isSignInMissing(error)
    const reason = needsSignIn ? new SignInMissingError(process.about, error) : await process.explain(error)
    process.leave()
    await process.stop()
    throw reason
  }
}

/**
 * Returns a signal that aborts only when the agent withdraws its question. The given `signal` also aborts
 * when the agent ends.
 */
function whenTakenBack(signal: AbortSignal): AbortSignal {
  const takenBack = new AbortController()
  signal.addEventListener('abort', () => {
    if (signal.reason instanceof RequestError && signal.reason.code === REQUEST_CANCELLED) takenBack.abort()
  })
  return takenBack.signal
}

type SessionState = {
  choices: SessionChoice[]
  commands: AvailableCommand[]
  isAsOffered: boolean
  isChanging: boolean
  meter: TurnMeter
  /** Counts the tokens that the latest turn has used, if the agent's answer doesn't include all of them. */
  countTurn?: () => Promise<CountedTurn | undefined>
  /** Settles when the usage of sub-agents was read from the agent's records, which takes a moment. */
  subAgentsCounted?: Promise<void>
  steered: SteeredMessages
  /**
   * Background texts, such as memories, that were held back because the user's message was a command. The
   * next message includes them, unless `tellApart` can deliver them before.
   */
  withheld: ContentBlock[]
  /** Sends texts to the agent without starting a turn. */
  tellApart?: (texts: string[]) => Promise<void>
  tellWithheld(): void
  /** The number of running prompts. */
  turns: number
  /** Whether the agent has reported that the running turn failed, and its explanation. */
  hasFailed: boolean
  failure: string
  /**
   * A message that is held back until the agent sends more or the turn ends. If a failed turn ends with it,
   * it's a remark of the agent's program that explains why. Otherwise, it's an ordinary message of the model.
   */
  heldRemark?: SessionUpdate | undefined
  passOnHeldRemark(): void
  /** Stops the workflows that the agent runs in the background. Defined once the session is open. */
  stopWorkflows?: () => void
  signIn?: AgentSession['signIn']
}

/** An extension of the protocol, with which agents report their account. */
const ACCOUNT_TOLD = '_auth/status_update'

const QUOTA_TOLD = 'quota/status_update'

function readAccountKind(params: unknown): unknown {
  return (params as { authStatus?: { kind?: unknown } } | undefined)?.authStatus?.kind
}

function readClaudeMessage(params: unknown): Record<string, unknown> {
  const { message } = (params ?? {}) as { message?: Record<string, unknown> }
  return message ?? {}
}

type Opened = { id: string; answer: SessionAnswer; isResumed: boolean; hasInstructions: boolean }

async function openSession({ agent, about, program }: JoinedProgram, start: SessionStart): Promise<Opened> {
  const { cwd, resume } = start
  const _meta = start.definition.sessionMeta
  const { loadSession, sessionCapabilities } = about.agentCapabilities ?? {}
  const mcpServers = await usableMcpServers(about, start, serverAliases.get(program))
  const text = sessionCapabilities?.systemPrompt ? start.instructions : undefined
  const systemPrompt = text
    ? { mode: 'append' as const, content: [{ type: 'text' as const, text }] }
    : undefined
  const hasInstructions = systemPrompt !== undefined
  const common = { cwd, mcpServers, _meta, ...(systemPrompt && { systemPrompt }) }
  if (resume !== undefined && !emptySessions.has(resume) && (sessionCapabilities?.resume || loadSession)) {
    const isLoaded = !sessionCapabilities?.resume || (loadSession && start.listener.onReplay !== undefined)
    const method = isLoaded ? methods.agent.session.load : methods.agent.session.resume
    const takeUp = () => inTime(agent.request(method, { sessionId: resume, ...common }), start)
    try {
      const answer = await takeUp().catch(async (error: unknown) => {
        if (!isInUse(error) && !hasCodexEnded(error)) throw error
        // The agent's former process may still be ending, so try again after a moment.
        await wait(REACH_AGAIN_MS)
        return takeUp()
      })
      return { id: resume, answer: answer as SessionAnswer, isResumed: true, hasInstructions }
    } catch (error) {
      // The session can still be resumed after some errors, for instance if a sign-in is missing, so pass
      // these on. After any other error, open a new session: the agent has lost the old one, or crashes when
      // it reads it.
      if (!(error instanceof RequestError) || isSignInMissing(error) || isInUse(error)) throw error
    }
  }
  const opening = agent.request<SessionAnswer & { sessionId: string }>(
    methods.agent.session.new as string,
    common,
  )
  const answer = await inTime(opening, start)
  return { id: answer.sessionId, answer, isResumed: false, hasInstructions }
}

async function inTime<Answer>(
  opening: Promise<Answer>,
  { definition: { label, opensWithinMs }, userMcpServers }: SessionStart,
): Promise<Answer> {
  if (!opensWithinMs || userMcpServers?.names.length) return opening
  opening.catch(() => undefined)
  const limit = wait(opensWithinMs, undefined, { ref: false }).then(() => {
    throw new Error(`${label} started, but didn't answer. Update it and Node.js, then try again.`)
  })
  return Promise.race([opening, limit])
}

async function prepared(
  { definition, userMcpServers }: SessionStart,
  { port, env }: { port: number | undefined; env: Record<string, string> | undefined },
): Promise<AgentDefinition> {
  const { loadsMcpModule, args, secretEnv } = definition
  const environment = loadsMcpModule && (await userMcpServers?.moduleEnvironment())
  return {
    ...definition,
    ...((environment || env) && { secretEnv: { ...secretEnv, ...environment, ...env } }),
    ...(port && { args: [...args, '--port', String(port)] }),
  }
}

/**
 * The port on which the sub-agents of each agent process ask for permission. When another session takes over
 * the process, `taken` makes the previous session stop answering on that port.
 */
const questionPorts = new WeakMap<AgentProgram, { port: number; taken: AbortController }>()

/** The new names of MCP servers whose own names were already taken in their agent process. */
const serverAliases = new WeakMap<AgentProgram, ReplacedServers['aliases']>()

/**
 * Returns the MCP servers that the agent supports. If it got any other, it wouldn't open a session at all.
 */
async function usableMcpServers(
  { agentCapabilities }: InitializeResponse,
  { mcpServers, userMcpServers }: SessionStart,
  aliases?: ReplacedServers['aliases'],
): Promise<McpServer[]> {
  const abilities = agentCapabilities?.mcpCapabilities
  const usable = mcpServers.filter((server) => !('type' in server) || abilities?.[server.type])
  const ofUser = (await userMcpServers?.entriesFor(abilities)) ?? []
  return [...ofUser, ...usable].map((server) => ({
    ...server,
    name: aliases?.get(server.name) ?? server.name,
  }))
}

function describeSession(
  { agent, about, exited, explain, stop, program }: JoinedProgram,
  { id, isResumed, hasInstructions }: Opened,
  definition: AgentDefinition,
  state: SessionState,
  background: BackgroundCommands,
  reopen: () => Promise<void>,
): AgentSession {
  const { countsByModel, dropsUnknownCommands, recordsFailures, recordsMessages } = definition
  let wanted: ThreadConfig | undefined
  let stops = 0

  async function configure(config: ThreadConfig): Promise<boolean> {
    const changed = new Set<OptionRole>()
    state.isChanging = true
    try {
      while (true) {
        // After each change, compare all options again, because another model may offer other levels of
        // effort.
        const change = wantedChanges(state.choices, config).find(({ choice }) => !changed.has(choice.role))
        if (!change) break
        const { choice, value } = change
        changed.add(choice.role)
        state.isAsOffered = false
        const answered = await changeChoice(agent, id, choice, value)
        state.choices = answered ?? withCurrent(state.choices, choice.role, value)
      }
    } finally {
      state.isChanging = false
    }
    return changed.size > 0
  }

  /** Sends a request. If the agent's program has crashed, reopens the session and sends it once more. */
  async function revived<T>(ask: () => Promise<T>): Promise<T> {
    try {
      return await ask()
    } catch (error) {
      if (isUnknownToCodex(error)) emptySessions.add(id)
      // Claude has ended, but its adapter, which connects it to the host, still has the session. Close the
      // session first, or the adapter would return it without starting Claude again.
      else if (isLeftByClaude(error)) await agent.request(methods.agent.session.close, { sessionId: id })
      else if (!(error instanceof RequestError) || error.code !== SESSION_LOST) throw error
      await reopen()
      if (wanted) await configure(wanted)
      return ask()
    }
  }

  // Stops the workflows that the agent runs in the background, by cancelling the whole session. This would
  // also end a running turn, so it's only possible between turns.
  state.stopWorkflows = () => {
    if (state.turns > 0) throw new HostError(409, 'agent_at_work', STOP_ALL)
    // Ignore a failure: the agent has then ended, and its workflows have ended with it.
    ignoreFailure(agent.notify(methods.agent.session.cancel, { sessionId: id }))
  }

  return {
    id,
    program,
    about,
    isResumed,
    hasInstructions,
    exited,
    explain,
    act: background.act,
    get choices() {
      return state.choices
    },
    get commands() {
      return state.commands
    },
    get isAsOffered() {
      return state.isAsOffered
    },
    get signIn() {
      return state.signIn
    },
    configure(config) {
      wanted = config
      return revived(() => configure(config))
    },
    async prompt(prompt, reports) {
      const { steered } = state
      if (dropsUnknownCommands && isUnknownCommand(prompt, state.commands)) {
        const stopsBefore = stops
        // Wait for the list of commands, which the agent sends a moment after it has opened the session.
        const limit = Date.now() + COMMANDS_LIMIT_MS
        while (state.commands.length === 0 && stops === stopsBefore && Date.now() < limit)
          await wait(COMMANDS_LOOK_MS)
        if (stops !== stopsBefore) return 'cancelled'
      }
      const withheldBefore = state.withheld.length
      const message = dropsUnknownCommands ? arrangeForCommands(prompt, state) : prompt
      // If the message is a command, background texts such as memories are held back. Deliver them separately
      // if the agent supports that, because there may be no next message, for instance in a scheduled run.
      if (state.withheld.length > 0 && state.tellApart) {
        const told = await state.tellApart(textsOf(state.withheld)).then(
          () => true,
          () => false,
        )
        if (told) state.withheld = []
      }
      if (state.withheld.length !== withheldBefore) state.tellWithheld()
      let wasCutOff = true
      const since = Date.now()
      state.turns += 1
      Object.assign(state, { hasFailed: false, failure: '' })
      try {
        const { stopReason, usage, _meta } = await revived(() => {
          steered.begin(reports)
          return agent.request(methods.agent.session.prompt, {
            sessionId: id,
            prompt: wellFormedPrompt(message),
          })
        })
        await state.subAgentsCounted
        if (usage) {
          const counted = await state.countTurn?.()
          const ofAll = countsByModel ? usageOfAllModels(_meta) : counted?.usage
          state.meter.noteAnswer(ofAll ?? usage, counted?.helpersCostUsd)
        }
        if (stopReason === 'cancelled') return stopReason
        background.endTurn()
        if (state.hasFailed) throw new Error(state.failure.trim())
        const failure = recordsFailures && (await readFailureOfPi(id, since))
        if (failure) throw new Error(failure)
        // A turn that reports its usage was successful, so the message that was held back as a possible error
        // was an ordinary one. Show it now.
        if (usage) state.passOnHeldRemark()
        const heldRemark = valueAtPath(state.heldRemark, ['content', 'text'])
        if (typeof heldRemark === 'string') throw new Error(heldRemark.replace(/^Error: /, ''))
        wasCutOff = false
        return stopReason
      } finally {
        state.turns -= 1
        state.hasFailed = false
        state.heldRemark = undefined
        await steered.end(wasCutOff)
        program.noteTurnEnd()
      }
    },
    takeSpent: state.meter.take,
    async steer(prompt, onRead) {
      const { steering } = (about._meta ?? {}) as { steering?: { supported?: boolean } }
      if (!steering?.supported) return false
      const message = wellFormedPrompt(prompt)
      const sentAt = Date.now()
      const isRecorded = recordsMessages && (() => hasCodexRead(definition, id, message, sentAt))
      const isAccepted = agent
        .request<{ outcome?: string }>('_session/steering', {
          sessionId: id,
          prompt: message,
          _meta: { steering: { idleBehavior: 'promptRequired' } },
        })
        .then(
          ({ outcome }) => outcome === 'injected',
          () => false,
        )
      state.steered.steer({ onRead, isRecorded }, isAccepted)
      return isAccepted
    },
    changeGoal: (change) => agent.request('_session/goal', { sessionId: id, ...change }),
    cancel() {
      stops += 1
      const stop = () => agent.notify(methods.agent.session.cancel, { sessionId: id })
      state.steered.stop(() => ignoreFailure(stop()))
      return stop()
    },
    async close() {
      if (about.agentCapabilities?.sessionCapabilities?.close) {
        const closed = agent.request(methods.agent.session.close, { sessionId: id }).catch(() => undefined)
        await Promise.race([closed, new Promise((resolve) => setTimeout(resolve, 1000).unref())])
      }
      await stop()
    },
  }
}

/** A text before messages that the agent would otherwise take for a command. Only the model reads it. */
const INTRODUCTION: ContentBlock = {
  type: 'text',
  text: 'The user says:\n\n',
  annotations: { audience: ['assistant'] },
}

const textsOf = (blocks: readonly ContentBlock[]) =>
  blocks.flatMap((block) => (block.type === 'text' ? block.text : []))
const asBackground = (text: string): ContentBlock => ({ type: 'text', text, _meta: { background: true } })

/**
 * Prepares a prompt for agents that take every message with a slash at its start for a command. They use all
 * other texts in the message as arguments of the command, which may reach a shell. So a command is only sent
 * with the user's own words, and never with untrusted ones such as the title of a web page. Memories and the
 * like wait for the next message.
 */
function arrangeForCommands(prompt: ContentBlock[], { commands, withheld }: SessionState): ContentBlock[] {
  if (isUnknownCommand(prompt, commands)) return [INTRODUCTION, ...prompt, ...withheld.splice(0)]
  if (commandIn(prompt) === undefined) return [...prompt, ...withheld.splice(0)]
  withheld.push(...prompt.filter(({ _meta }) => _meta?.background === true))
  return prompt.filter(({ _meta }) => !_meta?.background)
}

/**
 * Whether the prompt begins like a command that the agent doesn't have. It's more likely a path or a comment
 * in code. `compact` always counts as a command, because OpenCode has it, but doesn't list it.
 */
function isUnknownCommand(prompt: readonly ContentBlock[], commands: readonly AvailableCommand[]): boolean {
  const name = commandIn(prompt)
  return name !== undefined && name !== 'compact' && !commands.some((command) => command.name === name)
}

function commandIn(prompt: readonly ContentBlock[]): string | undefined {
  const said = prompt.map((block) => (block.type === 'text' ? block.text : '')).join('')
  return /^\s*\/(\S+)/.exec(said)?.[1]
}

const STOP_ALL = 'The agent is working. If you stop it, the workflow stops as well.'

/**
 * Changes an option of the session, such as its model. Returns all options afterwards, if the agent reports
 * them, because changing one option may change others.
 */
async function changeChoice(
  agent: ClientContext,
  sessionId: string,
  { via, id }: SessionChoice,
  value: string,
): Promise<SessionChoice[] | undefined> {
  if (via === 'mode') {
    await agent.request(methods.agent.session.setMode, { sessionId, modeId: value })
    return undefined
  }
  if (via === 'model') {
    await agent.request('session/set_model', { sessionId, modelId: value })
    return undefined
  }
  const isSwitch = value === 'true' || value === 'false'
  const answer = await agent.request(methods.agent.session.setConfigOption, {
    sessionId,
    configId: id,
    ...(isSwitch ? { type: 'boolean', value: value === 'true' } : { value }),
  })
  return readSessionChoices(answer)
}

function withCurrent(choices: readonly SessionChoice[], role: SessionChoice['role'], current: string) {
  return choices.map((choice) => (choice.role === role ? { ...choice, current } : choice))
}
