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
import { inOneOrder } from './inOneOrder.ts'
import { countOpenCodeTurns, type CountedTurn, startFolderServices, tellOpenCode } from './openCodePort.ts'
import { readFailureOfPi } from './own/piRecord.ts'
import { trackPrinted } from './printedPieces.ts'
import { replaceCodexServers, type ReplacedServers } from './setup/codexServers.ts'
import { answerSubAgents } from './subAgentQuestions.ts'
import { trackSteeredMessages, type SteeredMessages } from './steeredMessages.ts'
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
  /** The session is named when it is that of a sub-agent. */
  onUpdate(update: SessionUpdate, subSessionId?: string): void
  /** With this, an earlier session is asked to repeat what was said in it, by its sub-agents too. */
  onReplay?(update: SessionUpdate, subSessionId?: string): void
  /** Models, modes or commands are others than before. */
  onOptionsChanged(): void
  /** The signal: the agent takes its question back. */
  onPermission(request: RequestPermissionRequest, signal?: AbortSignal): Promise<RequestPermissionResponse>
  onElicitation(request: CreateElicitationRequest, signal?: AbortSignal): Promise<CreateElicitationResponse>
  onCommandOutput(terminalId: string, text: string): void
  onBackgroundTasks?(tasks: BackgroundTask[]): void
  /** What the account's plan allows, in the protocol's words. */
  onQuota?(quota: unknown): void
  /** The model's service fails, and the agent asks it again. */
  onRetry?(message: string): void
  /** What it did by itself has failed. */
  onOwnFailure?(message: string): void
  /** A sub-agent has outlived the turn that began it, and used something up since. */
  onSpentLate?(): void
  /** What it has yet to be told, since its messages were commands. */
  onWithheld?(texts: string[]): void
}

export type SessionStart = {
  definition: AgentDefinition
  cwd: string
  /** Those that come with the host. */
  mcpServers: McpServer[]
  userMcpServers?: OfferedMcpServers
  /** What it is to know besides its own instructions. */
  instructions?: string
  /** An earlier session to take up again, and what that had yet to be told. */
  resume?: string
  withheld?: readonly string[]
  /** The host runs nothing for this agent, whatever it asks. */
  runsNoCommands?: boolean
  appVersion: string
  listener: SessionListener
  /** Ends the agent at any time, also while it starts. */
  signal?: AbortSignal
  /** Opens it in the process of this session, which hears nothing of it, or which it replaces. */
  within?: { session: AgentSession; replaces: boolean }
}

/** One conversation with an agent. */
export type AgentSession = {
  readonly id: string
  readonly program: AgentProgram
  readonly about: InitializeResponse
  readonly choices: readonly SessionChoice[]
  readonly commands: readonly AvailableCommand[]
  /** The agent remembers what was said before. */
  readonly isResumed: boolean
  /** Agents that take no instructions have to be told with a message. */
  readonly hasInstructions: boolean
  /** The choices stand as the agent makes them for every new session. */
  readonly isAsOffered: boolean
  /** Whether the agent has an account to work with, from those that say so. */
  readonly signIn: 'authenticated' | 'missing' | undefined
  readonly exited: Promise<number | null>
  explain: AgentProcess['explain']
  /** Does what a background task offers. */
  act: BackgroundCommands['act']
  /** Sets the session up as wanted, as far as it can be. False when nothing had to change. */
  configure(config: ThreadConfig): Promise<boolean>
  prompt(prompt: ContentBlock[]): Promise<StopReason>
  /** What was used up since this was last asked. */
  takeSpent(): Spent
  /**
   * Hands a message to the running turn. False when the agent cannot take one now. `onRead` is called when its model reads
   * it, which never happens when the turn is stopped before.
   */
  steer(prompt: ContentBlock[], onRead?: () => void): Promise<boolean>
  /** Answers when the turn has ended that this may start. */
  changeGoal(change: { action: string; objective?: string }): Promise<unknown>
  cancel(): Promise<void>
  close(): Promise<void>
}

/** What agents may send and ask. They keep back, or put into plain words, what is not named here. */
const CAPABILITIES: ClientCapabilities = {
  subagents: {},
  elicitation: { form: {}, url: {} },
  auth: { terminal: true },
  session: { notices: {}, configOptions: { boolean: {} } },
  _meta: {
    // How agents told of a login in a terminal before the protocol could.
    'terminal-auth': true,
    // What a command prints comes while it runs, not with its end.
    terminal_output_delta: true,
  },
}

/** The protocol's code for "sign in first". */
const AUTH_REQUIRED = -32000
const REQUEST_CANCELLED = -32800
/** How long a turn that has ended may wait for the fate of a message that was meant for it. */
const STEER_LIMIT_MS = 5000
/** The agent's program has ended, and its adapter knows the session no more. */
const SESSION_LOST = -32002
/** The program of Codex has ended. Its adapter starts it again. */
const CODEX_ENDED = 1001
const REACH_AGAIN_MS = 1000
const COMMANDS_LIMIT_MS = 2000
const COMMANDS_LOOK_MS = 20

/**
 * Codex takes up a conversation whose file is gone, as after a clean-up, and knows nothing of it at the next message.
 * Those are begun anew.
 */
const emptySessions = new Set<string>()

/** Another program of Codex works with the conversation. */
const isInUse = (error: unknown) =>
  error instanceof RequestError && valueAtPath(error.data, ['reason']) === 'thread_active_writer'

const hasCodexEnded = (error: unknown) => error instanceof RequestError && error.code === CODEX_ENDED

/** Claude's program has ended, and its adapter keeps the session without it. */
const isLeftByClaude = (error: unknown) =>
  agentErrorMessage(error)?.startsWith('The Claude Agent session has ended.') === true

const isUnknownToCodex = (error: unknown) =>
  agentErrorMessage(error)?.startsWith('thread not found:') === true

/** The agent runs but opens no session before someone signs in. It has told how. */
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
  const listener = inOneOrder(start.listener)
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
    sayLastWords() {
      const words = state.lastWords
      state.lastWords = undefined
      if (words) listener.onUpdate(words)
    },
    // Told once, for the whole process.
    signIn: within?.session.signIn,
  }
  let isReplaying = false
  let models: SessionAnswer['models']

  /** Whether it was a remark of the program. One that sounds like a failure is kept until the turn's end tells. */
  function hearRemark(update: SessionUpdate, speaker: keyof typeof REMARKS): boolean {
    const remark = REMARKS[speaker](update)
    if (remark || (update.sessionUpdate !== 'usage_update' && update.sessionUpdate !== 'session_info_update'))
      state.sayLastWords()
    if (remark?.kind === 'retry') listener.onRetry?.(remark.message)
    if (remark?.kind === 'failure') state.lastWords = update
    return remark !== undefined
  }

  const countSubAgent = definition.recordsSubAgents && countCodexSubAgents(definition)
  const asPieces = definition.retellsOutput ? undefined : trackPrinted()

  function readUpdate({ update: told, sessionId }: SessionNotification): void {
    const update = asPieces?.(told) ?? told
    if (update.sessionUpdate === 'subagent_update') subSessionIds.add(update.sessionId)
    const subSessionId = subSessionIds.has(sessionId) ? sessionId : undefined
    // A loaded session repeats its whole history, which the host has already. Its commands are those of now.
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
    // Its model, mode and title are not those of the thread.
    if (subSessionId) return listener.onUpdate(update, subSessionId)
    if (definition.speaksAsModel && hearRemark(update, definition.speaksAsModel)) return
    const trouble = troubleOfUpdate(update)
    if (trouble?.kind === 'retry') listener.onRetry?.(trouble.message)
    else if (trouble) state.hasFailed = trouble.kind === 'failure'
    if (state.hasFailed && update.sessionUpdate === 'agent_message_chunk' && !update.messageId) {
      if (update.content.type !== 'text') return
      if (state.turns > 0) state.failure += update.content.text
      else listener.onOwnFailure?.(update.content.text)
      return
    }
    state.steered.note(update)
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
    // Half of the wanted changes would look like a choice of the agent's.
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
      // It has forgotten what was said. Whoever starts it anew tells it.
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

/** The end of the agent aborts its requests as well, and takes no question back. */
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
  /** Of the turn that has just ended, where the agent's answer doesn't count all. */
  countTurn?: () => Promise<CountedTurn | undefined>
  /** By the agent's own records, which takes a moment to read. */
  subAgentsCounted?: Promise<void>
  steered: SteeredMessages
  /** What a command took no notice of, and the next message brings where the agent can't be told apart from one. */
  withheld: ContentBlock[]
  /** Tells the agent something without a turn of its own. */
  tellApart?: (texts: string[]) => Promise<void>
  tellWithheld(): void
  /** Those that were asked for and go on. */
  turns: number
  /** The running turn has failed, as far as the agent tells, with what it says of it. */
  hasFailed: boolean
  failure: string
  /** They tell why the turn has failed, unless it hasn't. */
  lastWords?: SessionUpdate | undefined
  sayLastWords(): void
  /** Once the session is open. */
  stopWorkflows?: () => void
  signIn?: AgentSession['signIn']
}

/** An extension by which agents tell whose account they use. */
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
        // Its former program may still be ending.
        await wait(REACH_AGAIN_MS)
        return takeUp()
      })
      return { id: resume, answer: answer as SessionAnswer, isResumed: true, hasInstructions }
    } catch (error) {
      // The agent forgot that session, or ends each time that it reads it. A new one is better than none.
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

/** Where sub-agents ask. A session that takes over a process takes over their questions, too. */
const questionPorts = new WeakMap<AgentProgram, { port: number; taken: AbortController }>()

/** What servers are called in a process that has others under their names. */
const serverAliases = new WeakMap<AgentProgram, ReplacedServers['aliases']>()

/** Agents open no session at all with a server of a type that they don't know. */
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
  { countsByModel, dropsUnknownCommands, recordsFailures }: AgentDefinition,
  state: SessionState,
  background: BackgroundCommands,
  reopen: () => Promise<void>,
): AgentSession {
  let wanted: ThreadConfig | undefined
  /** Messages for the running turn of which the agent has yet to say whether it takes them. */
  const unanswered = new Set<Promise<void>>()
  let stops = 0

  async function configure(config: ThreadConfig): Promise<boolean> {
    const changed = new Set<OptionRole>()
    state.isChanging = true
    try {
      while (true) {
        // Looked up anew each time: another model may come with other efforts.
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

  /** An agent whose program has crashed is opened again, and asked once more. */
  async function revived<T>(ask: () => Promise<T>): Promise<T> {
    try {
      return await ask()
    } catch (error) {
      if (isUnknownToCodex(error)) emptySessions.add(id)
      // It would be given out again as it is.
      else if (isLeftByClaude(error)) await agent.request(methods.agent.session.close, { sessionId: id })
      else if (!(error instanceof RequestError) || error.code !== SESSION_LOST) throw error
      await reopen()
      if (wanted) await configure(wanted)
      return ask()
    }
  }

  // Between turns, there is nothing else to cancel.
  state.stopWorkflows = () => {
    if (state.turns > 0) throw new HostError(409, 'agent_at_work', STOP_ALL)
    // One that has just ended took them along.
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
    async prompt(prompt) {
      const { steered } = state
      if (dropsUnknownCommands && isUnknownCommand(prompt, state.commands)) {
        const stopsBefore = stops
        // It lists them a moment after it has opened the session.
        const limit = Date.now() + COMMANDS_LIMIT_MS
        while (state.commands.length === 0 && stops === stopsBefore && Date.now() < limit)
          await wait(COMMANDS_LOOK_MS)
        if (stops !== stopsBefore) return 'cancelled'
      }
      const withheldBefore = state.withheld.length
      const message = dropsUnknownCommands ? asMeant(prompt, state) : prompt
      // A schedule, for one, may have no next message.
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
          steered.begin()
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
        // A turn that went well tells what it used up.
        if (usage) state.sayLastWords()
        const lastWords = valueAtPath(state.lastWords, ['content', 'text'])
        if (typeof lastWords === 'string') throw new Error(lastWords.replace(/^Error: /, ''))
        wasCutOff = false
        return stopReason
      } finally {
        state.turns -= 1
        state.hasFailed = false
        state.lastWords = undefined
        // One that came too late for the turn is the next one.
        if (!wasCutOff && unanswered.size > 0) {
          const limit = new Promise((resolve) => setTimeout(resolve, STEER_LIMIT_MS).unref())
          await Promise.race([Promise.all(unanswered), limit])
        }
        steered.end(wasCutOff)
        program.noteTurnEnd()
      }
    },
    takeSpent: state.meter.take,
    async steer(prompt, onRead) {
      const { steering } = (about._meta ?? {}) as { steering?: { supported?: boolean } }
      if (!steering?.supported) return false
      const handed = state.steered.hand(onRead)
      const isTaken = agent
        .request<{ outcome?: string }>('_session/steering', {
          sessionId: id,
          prompt: wellFormedPrompt(prompt),
          _meta: { steering: { idleBehavior: 'promptRequired' } },
        })
        .then(({ outcome }) => outcome === 'injected')
      const noted = isTaken.catch(() => false).then((answer) => state.steered.answer(handed, answer))
      unanswered.add(noted)
      await noted
      unanswered.delete(noted)
      return isTaken
    },
    changeGoal: (change) => agent.request('_session/goal', { sessionId: id, ...change }),
    cancel() {
      stops += 1
      state.steered.stop()
      return agent.notify(methods.agent.session.cancel, { sessionId: id })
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

/** Only its model reads this. */
const INTRODUCTION: ContentBlock = {
  type: 'text',
  text: 'The user says:\n\n',
  annotations: { audience: ['assistant'] },
}

const textsOf = (blocks: readonly ContentBlock[]) =>
  blocks.flatMap((block) => (block.type === 'text' ? block.text : []))
const asBackground = (text: string): ContentBlock => ({ type: 'text', text, _meta: { background: true } })

/**
 * For agents to which all is a command that begins with a slash. Each text beside one becomes words of it, and commands may
 * hand their words to a shell: only the user's own go there, and never the title of a web page. Memories and the like wait for
 * the next message.
 */
function asMeant(prompt: ContentBlock[], { commands, withheld }: SessionState): ContentBlock[] {
  if (isUnknownCommand(prompt, commands)) return [INTRODUCTION, ...prompt, ...withheld.splice(0)]
  if (commandIn(prompt) === undefined) return [...prompt, ...withheld.splice(0)]
  withheld.push(...prompt.filter(({ _meta }) => _meta?.background === true))
  return prompt.filter(({ _meta }) => !_meta?.background)
}

/** A path or a comment in code, more likely. OpenCode has one command that it doesn't list. */
function isUnknownCommand(prompt: readonly ContentBlock[], commands: readonly AvailableCommand[]): boolean {
  const name = commandIn(prompt)
  return name !== undefined && name !== 'compact' && !commands.some((command) => command.name === name)
}

function commandIn(prompt: readonly ContentBlock[]): string | undefined {
  const said = prompt.map((block) => (block.type === 'text' ? block.text : '')).join('')
  return /^\s*\/(\S+)/.exec(said)?.[1]
}

const STOP_ALL = 'The agent is at work. Stop it, and the workflow ends as well.'

/** Answers every choice as it stands afterwards, when the agent tells: one may change another. */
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
