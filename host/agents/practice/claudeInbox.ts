import { randomUUID } from 'node:crypto'
import type { AgentContext, ContentBlock, PromptResponse } from '@agentclientprotocol/sdk/unstable'

type Message = { id: string; prompt: ContentBlock[] }

/** Long enough for the client to receive the answer to its request. */
const ANSWER_WAY_MS = 10

/**
 * The messages of one turn, treated as Claude treats them: it accepts them at any time, answers them one after
 * another, and reports what happens to each. If it is stopped, it drops those that it hasn't read. But if it is
 * stopped before its first words, it answers them all the same.
 */
export class ClaudeInbox {
  readonly #client: AgentContext
  readonly #unread: Message[] = []

  constructor(client: AgentContext) {
    this.#client = client
  }

  accept(prompt: ContentBlock[]): void {
    const message = { id: randomUUID(), prompt }
    this.#unread.push(message)
    this.#report(message, 'queued')
  }

  /** Accepts a message that the agent reads at once. */
  acceptRead(prompt: ContentBlock[]): void {
    const message = { id: randomUUID(), prompt }
    this.#report(message, 'queued')
    setTimeout(() => this.#report(message, 'started'), ANSWER_WAY_MS)
  }

  /** Answers all messages. Resolves at the end of the turn, after which the agent may go on. */
  async workThrough(
    answer: (prompt: ContentBlock[]) => Promise<PromptResponse>,
    hasSpoken: () => boolean,
  ): Promise<PromptResponse> {
    const message = this.#unread.shift()!
    this.#report(message, 'started')
    const response = await answer(message.prompt)
    this.#report(message, 'completed')
    const isStopped = response.stopReason === 'cancelled'
    if (isStopped && hasSpoken())
      for (const dropped of this.#unread.splice(0)) this.#report(dropped, 'cancelled')
    if (this.#unread.length === 0) return response
    const goOn = () => this.workThrough(answer, hasSpoken)
    if (!isStopped) return goOn()
    setTimeout(() => void goOn().catch(() => undefined), ANSWER_WAY_MS)
    return response
  }

  #report({ id }: Message, state: 'queued' | 'started' | 'completed' | 'cancelled'): void {
    const message = { type: 'command_lifecycle', command_uuid: id, state }
    void this.#client.notify('_claude/sdkMessage', { message }).catch(() => undefined)
  }
}
