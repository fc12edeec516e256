import { randomUUID } from 'node:crypto'
import type { Outcome, StoppedAs } from './turnOutcome.ts'

/**
 * A turn of an agent. It ends only once, and if it was stopped, it ends as stopped, whatever the agent reports.
 * Turns that a message started are a `MessageTurn`. In all others, the agent works by itself, for instance
 * towards a goal.
 */
export class Turn {
  readonly id: string
  /**
   * Fires after the agent has been silent for a while. Turns that no message started may have no other sign of
   * their end. After a stopped turn, late updates of the agent belong to that turn until then.
   */
  quiet: NodeJS.Timeout | undefined
  #isOver = false
  #stoppedAs: StoppedAs | undefined

  constructor(id: string = randomUUID()) {
    this.id = id
  }

  get isOver(): boolean {
    return this.#isOver
  }

  /** Stays true after the turn's end. */
  get wasStopped(): boolean {
    return this.#stoppedAs !== undefined
  }

  stop(as: StoppedAs): void {
    if (!this.#isOver) this.#stoppedAs ??= as
  }

  /** Ends the turn. Returns its outcome, or undefined if it was already over. */
  end(outcome: Outcome): Outcome | undefined {
    if (this.#isOver) return undefined
    clearTimeout(this.quiet)
    this.quiet = undefined
    this.#isOver = true
    return this.#stoppedAs ? { kind: this.#stoppedAs } : outcome
  }
}
