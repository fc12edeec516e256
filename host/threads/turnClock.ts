/** Measures how long an agent works, without waits for the user and the time that the computer sleeps. */
export class TurnClock {
  #startedAt = 0
  /**
   * How long the agent has waited for the user, or the computer has slept, since the thread was last at rest.
   * This may include several turns: if the agent continues by itself after a turn, the user sees both as one.
   */
  #waitedMs = 0
  /** How much of `#waitedMs` had already passed when the running turn began. */
  #waitedBefore = 0
  #waitingSince: number | undefined
  #isAtRest = true

  get startedAt(): number {
    return this.#startedAt
  }

  get waitedMs(): number {
    return this.#waitedMs
  }

  /** The working time of the running turn alone. */
  get workedMs(): number {
    return Date.now() - this.#startedAt - (this.#waitedMs - this.#waitedBefore)
  }

  begin(): void {
    if (this.#isAtRest) this.#waitedMs = 0
    this.#isAtRest = false
    this.#waitedBefore = this.#waitedMs
    this.#waitingSince = undefined
    this.#startedAt = Date.now()
  }

  /**
   * Call when the agent has nothing more to do. The waiting time of the next turn is then counted from zero,
   * instead of being added to that of the previous turn.
   */
  rest(): void {
    this.#isAtRest = true
  }

  /** Sets whether the agent waits for the user from now on. That time doesn't count as work. */
  wait(isWaiting: boolean): void {
    const now = Date.now()
    // The system clock may have been set back.
    this.#waitedMs += Math.max(0, now - (this.#waitingSince ?? now))
    this.#waitingSince = isWaiting ? now : undefined
  }

  /**
   * Excludes the time for which the computer slept from the agent's working time. Returns false if that time
   * already counts as waiting, or was before the turn.
   */
  sleep(sleptMs: number): boolean {
    const hasBegunSince = Date.now() - this.#startedAt < sleptMs
    if (this.#waitingSince !== undefined || hasBegunSince) return false
    this.#waitedMs += sleptMs
    return true
  }
}
