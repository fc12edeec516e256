/** Runs functions in the next animation frames. Starting it again cancels the remaining ones. */
export class FrameChain {
  #frame: number | undefined

  get isPending(): boolean {
    return this.#frame !== undefined
  }

  /** Runs one step per frame. */
  start(...[step, ...later]: (() => void)[]): void {
    this.cancel()
    if (!step) return
    this.#frame = requestAnimationFrame(() => {
      this.start(...later)
      step()
    })
  }

  /** Runs `step` in the next frame, and only once, however often this is called until then. */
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
