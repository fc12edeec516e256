import { randomUUID } from 'node:crypto'
import type { ContentBlock } from '@agentclientprotocol/sdk/unstable'
import type { Outcome, StoppedAs } from './turnOutcome.ts'

/** What the user says to an agent that only waits for its helpers. */
export type Interjection = { blocks: ContentBlock[]; onRead: () => void }

export type Phase =
  | { at: 'working' }
  | { at: 'awaiting helpers'; tell(message: Interjection): void }
  /** It was told to stop. What the agent still reports belongs to this turn. */
  | { at: 'stopping' }
  | { at: 'over' }

/** The message that is meant for the turn and that the agent has yet to read. */
export type Steering = { id: string; at: 'waiting' | 'being prepared' | 'offered' | 'taken' }

/** One piece of an agent's work. It ends once, and as it was stopped if it was, whatever the agent says of its end. */
export class Turn {
  readonly id: string
  /** False for what the agent does by itself: towards a goal, or when a helper reports back. */
  readonly isAsked: boolean
  /** Runs out when the agent has said nothing for a while. Nothing else tells the end of what nobody asked for. */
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
