/** Work for the next animation frames. Starting it again cancels what was left of it. */
export class FrameChain {
  #frame: number | undefined

  get isPending(): boolean {
    return this.#frame !== undefined
  }

  /** One step in each frame. */
  start(...[step, ...later]: (() => void)[]): void {
    this.cancel()
    if (!step) return
    this.#frame = requestAnimationFrame(() => {
      this.start(...later)
      step()
    })
  }

  /** At most once in a frame, however often it is asked for. */
  coalesce(step: () => void): void {
    if (!this.isPending) this.start(step)
  }

  cancel(): void {
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame)
    this.#frame = undefined
  }
}

export function nextFrame(): Promise<void> {
  return new Promise((resolve) => requestAnimationFrame(() => resolve()))
}
