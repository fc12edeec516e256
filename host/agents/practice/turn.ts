import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import {
  methods,
  type AgentContext,
  type SessionUpdate,
  type ToolCallContent,
  type ToolKind,
} from '@agentclientprotocol/sdk'

/** The user stopped the turn. */
export class TurnCancelled extends Error {
  override name = 'TurnCancelled'
}

type Options = {
  client: AgentContext
  sessionId: string
  cwd: string
  signal: AbortSignal
  /** Between two words. */
  paceMs: number
  /** Edits and runs without asking. */
  isTrusted: boolean
}

/** One turn of the practice agent: what it can do, each step visible in the client. */
export class Turn {
  readonly #options: Options

  constructor(options: Options) {
    this.#options = options
  }

  get cwd(): string {
    return this.#options.cwd
  }

  async update(update: SessionUpdate): Promise<void> {
    if (this.#options.signal.aborted) throw new TurnCancelled()
    const { client, sessionId } = this.#options
    await client.notify(methods.client.session.update, { sessionId, update })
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

  /** Shows a call, does the work and shows what came of it. */
  async call<T>(
    call: { title: string; kind: ToolKind; path?: string; input?: unknown },
    work: (toolCallId: string) => Promise<{ result: T; output?: unknown; content?: ToolCallContent[] }>,
  ): Promise<T> {
    const toolCallId = randomUUID()
    await this.update({
      sessionUpdate: 'tool_call',
      toolCallId,
      title: call.title,
      kind: call.kind,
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

  /** Whether the user lets a step happen. */
  async ask(toolCallId: string, title: string, kind: ToolKind, input: unknown): Promise<boolean> {
    const { client, sessionId, isTrusted } = this.#options
    if (isTrusted) return true
    const { outcome } = await client.request(methods.client.session.requestPermission, {
      sessionId,
      toolCall: { toolCallId, title, kind, rawInput: input },
      options: [
        { optionId: 'allow', name: 'Allow', kind: 'allow_once' },
        { optionId: 'reject', name: 'Reject', kind: 'reject_once' },
      ],
    })
    if (outcome.outcome === 'cancelled') throw new TurnCancelled()
    return outcome.optionId === 'allow'
  }

  /** Runs a command where the client shows its output as it comes. */
  async run(command: string): Promise<void> {
    const { client, sessionId, cwd, signal } = this.#options
    await this.call({ title: command, kind: 'execute', input: { command } }, async (toolCallId) => {
      if (!(await this.ask(toolCallId, command, 'execute', { command }))) throw new Error('You said no.')
      const terminal = await client.createTerminal({ sessionId, command, cwd })
      await this.update({
        sessionUpdate: 'tool_call_update',
        toolCallId,
        content: [{ type: 'terminal', terminalId: terminal.id }],
      })
      const stop = () => void terminal.kill().catch(() => undefined)
      signal.addEventListener('abort', stop, { once: true })
      const { exitCode } = await terminal.waitForExit()
      signal.removeEventListener('abort', stop)
      await terminal.release()
      return { result: undefined, output: { exitCode } }
    })
  }
}
