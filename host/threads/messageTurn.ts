import type { ContentBlock, StopReason } from '@agentclientprotocol/sdk/unstable'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { AgentSession } from '../agents/agentSession.ts'
import type { AgentDefinition } from '../agents/agentTable.ts'
import type { Delegation } from '../crossagents/delegation.ts'
import type { AgentQuestions } from './agentQuestions.ts'
import type { WaitingInput } from './followUps.ts'
import type { LaunchInput } from './launchInput.ts'
import { arrangeCommand } from './promptInput.ts'
import type { PromptWriter } from './promptWriter.ts'
import { Turn } from './turn.ts'

/** What a turn needs from the session of its agent. */
type Parts = {
  agent: AgentSession
  definition: AgentDefinition
  delegation: Delegation | undefined
  questions: AgentQuestions
  writer: PromptWriter
  isEnding(): boolean
  /** Called right before each prompt. */
  onPrompt(prompt: readonly ContentBlock[]): void
  /** Called when the agent has answered a prompt, and gets another one in the same turn. */
  onAnswered(): void
  /** Returns the steering message, if one is waiting. */
  steering(): WaitingInput | undefined
  /** Called when the agent has read the steering message. */
  onSteered(input: WaitingInput): void
  /** Called when the agent was stopped before it had read a message that it got with a prompt. */
  onDropped(input: LaunchInput): void
}

type Phase =
  /** The model hasn't begun to answer. The agent may not even have the prompt yet. */
  | { at: 'before answer' }
  | { at: 'working' }
  /** The agent only waits for tasks that it has delegated. `tell` ends that wait with a message. */
  | { at: 'awaiting helpers'; tell(message: Interjection): void }

type Interjection = { input: WaitingInput; blocks: ContentBlock[] }

/**
 * A turn that a message started. While it runs, the user can send the agent another message, the steering
 * message. It waits in `followUps` until the agent's model has read it, because an agent that is stopped drops
 * what it hasn't read. `steer` only gives the agent a copy, as soon as the agent can take it.
 */
export class MessageTurn extends Turn {
  readonly #parts: Parts
  readonly #input: LaunchInput
  #phase: Phase = { at: 'before answer' }
  /** The id of the steering message that the agent has, but may not have read yet. */
  #idWithAgent: string | undefined

  constructor(parts: Parts, input: LaunchInput) {
    super(input.userMessageItemId)
    this.#parts = parts
    this.#input = input
  }

  /**
   * Prompts the agent, and resolves only when all work that it has delegated is done,
   * even if the agent doesn't wait for that.
   */
  async converse(message: ContentBlock[]): Promise<StopReason> {
    const { agent, definition, delegation, isEnding, onPrompt, onAnswered, onDropped } = this.#parts
    onPrompt(message)
    const onAnswerBegun = () => this.#noteAnswer()
    let reason = await agent.prompt(arrangeCommand(message, definition), {
      onAnswerBegun,
      onDropped: () => onDropped(this.#input),
    })
    while (reason === 'end_turn' && delegation?.hasUndeliveredResults) {
      const { results, said } = await this.#awaitNews(delegation)
      // The agent has ended, and can't take the results of its delegated tasks any more. The caller finds out
      // why it has ended, and reports that instead of this error.
      if (isEnding() && !this.wasStopped) throw new Error('The agent has ended.')
      if (results.length + said.length === 0 || this.wasStopped) break
      onAnswered()
      onPrompt([...results, ...said.flatMap(({ blocks }) => blocks)])
      const answered = agent.prompt(
        [...results, ...said.flatMap(({ blocks }) => arrangeCommand(blocks, definition))],
        { onAnswerBegun, onDropped: () => said.forEach(({ input }) => onDropped(input)) },
      )
      for (const { input } of said) this.#noteRead(input)
      reason = await answered
    }
    return reason
  }

  /**
   * Waits for results of delegated tasks or a steering message, whichever comes first. The tasks may take an
   * hour, and the agent has nothing else to do, so the user can talk to it.
   */
  async #awaitNews(delegation: Delegation): Promise<{ results: ContentBlock[]; said: Interjection[] }> {
    const said: Interjection[] = []
    const spoken = new Promise<void>((resolve) => {
      this.#phase = {
        at: 'awaiting helpers',
        tell(message) {
          said.push(message)
          resolve()
        },
      }
    })
    ignoreFailure(this.steer())
    try {
      return { results: await delegation.takeLateResults(spoken), said }
    } finally {
      this.#phase = { at: 'before answer' }
    }
  }

  /** Once the model has begun to answer, the agent can take a steering message. */
  #noteAnswer(): void {
    if (this.#phase.at !== 'before answer') return
    this.#phase = { at: 'working' }
    ignoreFailure(this.steer())
  }

  /** Gives the agent the steering message. If the agent can't take it yet, this runs again once it can. */
  async steer(): Promise<void> {
    const { steering, definition, questions, writer } = this.#parts
    const input = steering()
    if (!input) return
    const blocks = writer.write(input, await writer.findFiles(input))
    // Meanwhile, the user may have taken the message back, or the agent may have got it through another call.
    if (steering()?.id !== input.id || this.#idWithAgent === input.id) return
    // The model can't read the message before its first step is over anyway. And if Claude is stopped before
    // its first words, it still carries out the messages that it has accepted, and its adapter hides that.
    if (this.wasStopped || this.isOver || this.#phase.at === 'before answer') return
    const isDeaf = definition.isDeafWhileAsking && this.#phase.at !== 'awaiting helpers'
    const answers = isDeaf && questions.whenAnswered
    if (answers) return ignoreFailure(answers.then(() => this.steer()))
    this.#idWithAgent = input.id
    const isTaken = await this.#offer(input, blocks)
    if (isTaken || this.#idWithAgent !== input.id) return
    this.#idWithAgent = undefined
    // The agent took no messages during its work, but now it only waits for the tasks that it has delegated.
    if (this.#phase.at === 'awaiting helpers') await this.steer()
  }

  /**
   * Offers a message to the agent. Returns false if the agent can't take it now. Even if it does, it may drop
   * the message before reading it.
   */
  async #offer(input: WaitingInput, blocks: ContentBlock[]): Promise<boolean> {
    const { agent, definition, delegation } = this.#parts
    if (this.#phase.at === 'awaiting helpers') {
      this.#phase.tell({ input, blocks })
      return true
    }
    const isTaken = await agent.steer(arrangeCommand(blocks, definition), () => {
      delegation?.allowWaits()
      this.#noteRead(input)
    })
    if (isTaken) delegation?.endWaits()
    return isTaken
  }

  #noteRead(input: WaitingInput): void {
    this.#idWithAgent = undefined
    this.#parts.onSteered(input)
  }

  /** Whether the agent has this steering message, and may read it at any moment. */
  isWithAgent(id: string): boolean {
    return this.#idWithAgent === id
  }
}
