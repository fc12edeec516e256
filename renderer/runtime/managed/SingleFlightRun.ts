/** At most one run at a time; who comes meanwhile joins it. */
export class SingleFlightRun {
  #generation = 0
  #pending: Promise<void> | undefined

  /** Never rejects: the task deals with its own failures. */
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

  /** The next run begins afresh, while the one under way sees that it no longer counts. */
  invalidate(): void {
    this.#generation++
    this.#pending = undefined
  }
}
