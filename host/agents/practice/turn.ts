import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import {
  methods,
  type AgentContext,
  type ContentBlock,
  type McpServer,
  type RequestPermissionResponse,
  type SessionUpdate,
  type ToolCallContent,
  type ToolKind,
} from '@agentclientprotocol/sdk/unstable'
import { CONTEXT_SIZE } from './settings.ts'

/** The user stopped the turn. */
export class TurnCancelled extends Error {
  override name = 'TurnCancelled'
}

/** The user did not allow a step. */
export class Refused extends Error {
  override name = 'Refused'
  override message = 'You said no.'
}

/** The state of a conversation with the practice agent. */
export type PracticeSession = {
  cwd: string
  model: string
  effort: string
  mode: string
  usedTokens: number
  /** What the user has sent during the turn. Only defined during work that accepts such messages. */
  heard?: string[]
  /** Whether the agent has reported anything since it got its latest message. */
  hasSpoken?: boolean
  isLost?: boolean
  mcpServers: readonly McpServer[]
}

type Options = {
  client: AgentContext
  sessionId: string
  session: PracticeSession
  /** The whole message to the agent, including attachments and background texts. */
  prompt: readonly ContentBlock[]
  signal: AbortSignal
  /** The pause between two words of the agent's answer. */
  paceMs: number
}

type Call = { title: string; kind: ToolKind; name?: string; path?: string; input?: unknown }
type Outcome<T> = { result: T; output?: unknown; content?: ToolCallContent[] }
type PermissionOptions = {
  optionId: string
  name: string
  kind: 'allow_once' | 'allow_always' | 'reject_once'
}[]

/** One turn of the practice agent, with everything that it can do. Clients show each step. */
export class Turn {
  readonly #options: Options

  constructor(options: Options) {
    this.#options = options
  }

  get cwd(): string {
    return this.session.cwd
  }

  get session(): PracticeSession {
    return this.#options.session
  }

  get prompt(): readonly ContentBlock[] {
    return this.#options.prompt
  }

  get signal(): AbortSignal {
    return this.#options.signal
  }

  async update(update: SessionUpdate): Promise<void> {
    if (this.#options.signal.aborted) throw new TurnCancelled()
    const { client, sessionId, session } = this.#options
    session.hasSpoken = true
    await client.notify(methods.client.session.update, { sessionId, update })
  }

  /** Reports the size of the conversation, as Codex does after each step. */
  reportUsage(): Promise<void> {
    return this.update({ sessionUpdate: 'usage_update', used: this.session.usedTokens, size: CONTEXT_SIZE })
  }

  async pause(milliseconds: number): Promise<void> {
    try {
      await wait(milliseconds, undefined, { signal: this.#options.signal })
    } catch {
      throw new TurnCancelled()
    }
  }

  say(text: string): Promise<void> {
    return this.#speak('agent_message_chunk', text)
  }

  think(text: string): Promise<void> {
    return this.#speak('agent_thought_chunk', text)
  }

  async #speak(sessionUpdate: 'agent_message_chunk' | 'agent_thought_chunk', text: string): Promise<void> {
    const { paceMs } = this.#options
    const pieces = paceMs > 0 ? (text.match(/\S+\s*|\s+/g) ?? []) : [text]
    for (const piece of pieces) {
      await this.update({ sessionUpdate, content: { type: 'text', text: piece } })
      if (paceMs > 0) await this.pause(paceMs)
    }
  }

  plan(steps: readonly string[], done: number): Promise<void> {
    const status = (index: number) =>
      index < done ? 'completed' : index === done ? 'in_progress' : 'pending'
    return this.update({
      sessionUpdate: 'plan',
      entries: steps.map((content, index) => ({ content, priority: 'medium', status: status(index) })),
    })
  }

  /** Shows a tool call in the conversation, does its work, and then shows the result. */
  async call<T>(call: Call, work: (toolCallId: string) => Promise<Outcome<T>>): Promise<T> {
    const toolCallId = randomUUID()
    await this.update({
      sessionUpdate: 'tool_call',
      toolCallId,
      title: call.title,
      kind: call.kind,
      name: call.name,
      status: 'in_progress',
      rawInput: call.input,
      ...(call.path && { locations: [{ path: call.path }] }),
    })
    try {
      const { result, output, content } = await work(toolCallId)
      await this.update({
        sessionUpdate: 'tool_call_update',
        toolCallId,
        status: 'completed',
        ...(output !== undefined && { rawOutput: output }),
        ...(content && { content }),
      })
      return result
    } catch (error) {
      if (!(error instanceof TurnCancelled)) {
        const message = error instanceof Error ? error.message : String(error)
        await this.update({
          sessionUpdate: 'tool_call_update',
          toolCallId,
          status: 'failed',
          rawOutput: message,
        })
      }
      throw error
    }
  }

  /** Shows a tool call in the conversation without doing any work. */
  show(call: Call, outcome: Omit<Outcome<void>, 'result'>, milliseconds = 0): Promise<void> {
    return this.call(call, async () => {
      if (milliseconds > 0) await this.pause(milliseconds)
      return { ...outcome, result: undefined }
    })
  }

  /** Asks for permission. Returns whether the user allows the step. */
  async ask(toolCallId: string, title: string, kind: ToolKind, input: unknown): Promise<boolean> {
    if (this.session.mode === 'bypass') return true
    const { optionId } = await this.offer({ toolCallId, title, kind, rawInput: input }, [
      { optionId: 'allow', name: 'Allow', kind: 'allow_once' },
      { optionId: 'reject', name: 'Reject', kind: 'reject_once' },
    ])
    return optionId === 'allow'
  }

  /** Offers the user some options. Returns the chosen one, with the answers if the call asked questions. */
  async offer(
    toolCall: { toolCallId: string; title: string; kind: ToolKind; rawInput: unknown },
    options: PermissionOptions,
  ): Promise<{ optionId: string; answers?: Record<string, string> }> {
    const { client, sessionId } = this.#options
    const { outcome, ...beside } = await client.request<RequestPermissionResponse>(
      methods.client.session.requestPermission,
      {
        sessionId,
        toolCall,
        options,
      },
    )
    if (outcome.outcome === 'cancelled') throw new TurnCancelled()
    return { ...beside, optionId: outcome.optionId }
  }

  /** Asks the user to fill in a form or visit a page. */
  elicit(request: object): Promise<{ action: string; content?: Record<string, unknown> | null }> {
    const { client, sessionId } = this.#options
    return client.request(methods.client.elicitation.create as string, { sessionId, ...request })
  }

  /** Runs a command, whose output the client shows as it comes. */
  run(command: string): Promise<void> {
    const { signal } = this.#options
    return this.#command(command, async (terminal) => {
      const stop = () => void terminal.kill().catch(() => undefined)
      signal.addEventListener('abort', stop, { once: true })
      const { exitCode } = await terminal.waitForExit()
      signal.removeEventListener('abort', stop)
      await terminal.release()
      return { exitCode }
    })
  }

  /** Starts a command that outlives the turn. */
  leaveRunning(command: string): Promise<void> {
    return this.#command(command, (terminal) => {
      terminal
        .waitForExit()
        .then(() => terminal.release())
        // Ignore the error: the client has disconnected, which also ends the command.
        .catch(() => undefined)
      return Promise.resolve(undefined)
    })
  }

  #command(
    command: string,
    follow: (terminal: Awaited<ReturnType<AgentContext['createTerminal']>>) => Promise<unknown>,
  ): Promise<void> {
    const { client, sessionId } = this.#options
    return this.call({ title: command, kind: 'execute', input: { command } }, async (toolCallId) => {
      if (!(await this.ask(toolCallId, command, 'execute', { command }))) throw new Refused()
      const terminal = await client.createTerminal({ sessionId, command, cwd: this.cwd })
      await this.update({
        sessionUpdate: 'tool_call_update',
        toolCallId,
        content: [{ type: 'terminal', terminalId: terminal.id }],
      })
      return { result: undefined, output: await follow(terminal) }
    })
  }

  /** Hands a task to a sub-agent, which reports in a separate session. */
  async delegate(title: string, task: string, work: (helper: Turn) => Promise<unknown>): Promise<void> {
    const sessionId = randomUUID()
    const helper = new Turn({ ...this.#options, sessionId })
    await this.update({ sessionUpdate: 'subagent_update', sessionId, title, state: { state: 'running' } })
    await helper.update({
      sessionUpdate: 'session_message',
      messageId: randomUUID(),
      recipientSessionId: sessionId,
      content: [{ type: 'text', text: task }],
    })
    await work(helper)
    const state = { state: 'idle', stopReason: 'end_turn' }
    await this.update({ sessionUpdate: 'subagent_update', sessionId, state })
  }
}
