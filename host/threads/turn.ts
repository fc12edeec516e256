import { randomUUID } from 'node:crypto'
import type { ContentBlock } from '@agentclientprotocol/sdk/unstable'
import type { Outcome, StoppedAs } from './turnOutcome.ts'

/** A message from the user to an agent that only waits for tasks that it has delegated. */
export type Interjection = { blocks: ContentBlock[]; onRead: () => void }

export type Phase =
  /** The agent has a message, but its model hasn't begun to answer. */
  | { at: 'awaiting answer' }
  | { at: 'working' }
  | { at: 'awaiting helpers'; tell(message: Interjection): void }
  /** The agent was told to stop. What it still reports belongs to this turn. */
  | { at: 'stopping' }
  | { at: 'over' }

/** The message that the user has sent for this turn while it was running, until the agent has read it. */
export type Steering = { id: string; at: 'waiting' | 'being prepared' | 'offered' | 'taken' }

/**
 * A turn of an agent. It ends only once, and if it was stopped, it ends as
 * stopped, whatever the agent reports.
 */
export class Turn {
  readonly id: string
  /** Whether a message started this turn. If not, the agent works by itself, for instance towards a goal. */
  readonly isStartedByMessage: boolean
  /**
   * Fires after the agent has been silent for a while. Turns that no message started
   * may have no other sign of their end.
   */
  quiet: NodeJS.Timeout | undefined
  steering: Steering | undefined
  #phase: Phase
  #stoppedAs: StoppedAs | undefined

  constructor(isStartedByMessage: boolean, id: string = randomUUID()) {
    this.isStartedByMessage = isStartedByMessage
    this.id = id
    this.#phase = { at: isStartedByMessage ? 'awaiting answer' : 'working' }
  }

  get phase(): Phase {
    return this.#phase
  }

  get isOver(): boolean {
    return this.#phase.at === 'over'
  }

  /** Stays true after the turn's end. */
  get wasStopped(): boolean {
    return this.#stoppedAs !== undefined
  }

  enter(phase: Exclude<Phase, { at: 'stopping' | 'over' }>): void {
    if (!this.wasStopped && !this.isOver) this.#phase = phase
  }

  stop(as: StoppedAs): void {
    if (this.wasStopped || this.isOver) return
    this.#stoppedAs = as
    this.#phase = { at: 'stopping' }
  }

  /** Ends the turn. Returns its outcome, or undefined if it was already over. */
  end(outcome: Outcome): Outcome | undefined {
    if (this.isOver) return undefined
    clearTimeout(this.quiet)
    this.quiet = undefined
    this.#phase = { at: 'over' }
    return this.#stoppedAs ? { kind: this.#stoppedAs } : outcome
  }
}
