import type { DesktopFrame } from '../../../contracts/wire/desktopFrames.ts'
import { captureRendererException } from '../../../frame/telemetry/crashReporting.ts'
import { yieldToOtherWork } from '../../yieldToOtherWork.ts'

const SLICE_MS = 8
const COMPACT_AFTER = 512

/** Processes batches of frames in short slices, so that a flood of them doesn't freeze the page. */
export class FrameBacklog {
  readonly #route: (frame: DesktopFrame) => void
  /**
   * The pending frames. After the last frame of each batch comes the function that acknowledges the batch.
   */
  #entries: (DesktopFrame | (() => void))[] = []
  #next = 0
  #isDraining = false

  constructor(route: (frame: DesktopFrame) => void) {
    this.#route = route
  }

  add(frames: readonly DesktopFrame[], acknowledge: () => void): void {
    for (const frame of frames) {
      // Handle pongs immediately, or a busy page would consider its host dead.
      if (frame.kind === 'pong') this.#route(frame)
      else this.#entries.push(frame)
    }
    this.#entries.push(acknowledge)
    if (!this.#isDraining) void this.#drain()
  }

  /**
   * Drops the pending frames, but still acknowledges their batches, since the worker would otherwise count
   * them as unprocessed forever.
   */
  clear(): void {
    for (const entry of this.#entries.slice(this.#next))
      if (typeof entry === 'function') queueMicrotask(entry)
    this.#entries = []
    this.#next = 0
  }

  async #drain(): Promise<void> {
    this.#isDraining = true
    let startedAt = performance.now()
    while (this.#next < this.#entries.length) {
      const entry = this.#entries[this.#next++]!
      try {
        if (typeof entry === 'function') entry()
        else this.#route(entry)
      } catch (error) {
        captureRendererException(error, { featureArea: 'host-events' })
      }
      if (performance.now() - startedAt < SLICE_MS) continue
      if (this.#next >= COMPACT_AFTER) {
        this.#entries.splice(0, this.#next)
        this.#next = 0
      }
      await yieldToOtherWork()
      startedAt = performance.now()
    }
    this.#entries = []
    this.#next = 0
    this.#isDraining = false
  }
}
