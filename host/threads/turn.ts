import { randomUUID } from 'node:crypto'
import type { ContentBlock } from '@agentclientprotocol/sdk/unstable'
import type { Outcome, StoppedAs } from './turnOutcome.ts'

/** What the user says to an agent that only waits for its helpers. */
export type Interjection = { blocks: ContentBlock[]; onRead: () => void }

export type Phase =
  | { at: 'working' }
  | { at: 'awaiting helpers'; tell(message: Interjection): void }
  /** The agent was told to stop. What it still reports belongs to this turn. */
  | { at: 'stopping' }
  | { at: 'over' }

/** The message that is meant for the turn and that the agent has yet to read. */
export type Steering = { id: string; at: 'waiting' | 'being prepared' | 'offered' | 'taken' }

/** One piece of an agent's work. It ends once. If it was stopped, that is how it ends, whatever the agent reports. */
export class Turn {
  readonly id: string
  /** False for what the agent does by itself: towards a goal, or when a helper reports back. */
  readonly isAsked: boolean
  /** Fires when the agent has said nothing for a while: nothing else tells the end of work that no message began. */
  quiet: NodeJS.Timeout | undefined
  steering: Steering | undefined
  #phase: Phase = { at: 'working' }
  #stoppedAs: StoppedAs | undefined

  constructor(isAsked: boolean, id: string = randomUUID()) {
    this.isAsked = isAsked
    this.id = id
  }

  get phase(): Phase {
    return this.#phase
  }

  get isOver(): boolean {
    return this.#phase.at === 'over'
  }

  /** Also when it is over by now. */
  get wasStopped(): boolean {
    return this.#stoppedAs !== undefined
  }

  enter(phase: Extract<Phase, { at: 'working' | 'awaiting helpers' }>): void {
    if (!this.wasStopped && !this.isOver) this.#phase = phase
  }

  stop(as: StoppedAs): void {
    if (this.wasStopped || this.isOver) return
    this.#stoppedAs = as
    this.#phase = { at: 'stopping' }
  }

  /** Answers how it ended, or nothing if it was over already. */
  end(outcome: Outcome): Outcome | undefined {
    if (this.isOver) return undefined
    clearTimeout(this.quiet)
    this.quiet = undefined
    this.#phase = { at: 'over' }
    return this.#stoppedAs ? { kind: this.#stoppedAs } : outcome
  }
}
