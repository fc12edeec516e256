/** Counts how long an agent works. Its waits for the user and the sleep of the computer are left out. */
export class TurnClock {
  #startedAt = 0
  /** Since the thread was last at rest: to the user, work that goes on by itself is one turn with what came before. */
  #waitedMs = 0
  /** How much of that was before the running turn. */
  #waitedBefore = 0
  #waitingSince: number | undefined
  #isAtRest = true

  get startedAt(): number {
    return this.#startedAt
  }

  get waitedMs(): number {
    return this.#waitedMs
  }

  /** Of the running turn alone. */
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

  /** The next turn is counted from zero. */
  rest(): void {
    this.#isAtRest = true
  }

  /** Says whether the agent waits for the user from now on. */
  wait(isWaiting: boolean): void {
    const now = Date.now()
    // Somebody may have set the clock back.
    this.#waitedMs += Math.max(0, now - (this.#waitingSince ?? now))
    this.#waitingSince = isWaiting ? now : undefined
  }

  /** Answers false where that time counts as a wait already, or was before the turn. */
  sleep(sleptMs: number): boolean {
    const hasBegunSince = Date.now() - this.#startedAt < sleptMs
    if (this.#waitingSince !== undefined || hasBegunSince) return false
    this.#waitedMs += sleptMs
    return true
  }
}
