/** Runs one task at a time. Concurrent callers join the running one. */
export class SingleFlightRun {
  #generation = 0
  #pending: Promise<void> | undefined

  /** Runs the task, or joins the running one. Never rejects, so the task has to handle its own errors. */
  run(task: (isCurrent: () => boolean) => Promise<void>): Promise<void> {
    const generation = this.#generation
    const isCurrent = () => generation === this.#generation
    return (this.#pending ??= Promise.resolve(isCurrent)
      .then(task)
      .catch(() => undefined)
      .finally(() => {
        if (isCurrent()) this.#pending = undefined
      }))
  }

  /**
   * Makes the next call start a new run instead of joining the current one. The current task sees that its
   * `isCurrent` returns false.
   */
  invalidate(): void {
    this.#generation++
    this.#pending = undefined
  }
}
