import type { StoredImagePriority } from './imageResolutionCache.ts'

interface ImageLatch {
  priority: StoredImagePriority
  timer: ReturnType<typeof setTimeout>
}

/** Blocks evicted images for a while, so that they aren't fetched and evicted in a loop. */
export class ImageLatches {
  readonly #windowMs: number
  readonly #maxLatches: number
  readonly #onOpen: (key: string) => void
  readonly #latches = new Map<string, ImageLatch>()

  /** `onOpen` is called when an image may be requested again. */
  constructor(windowMs: number, maxLatches: number, onOpen: (key: string) => void) {
    this.#windowMs = windowMs
    this.#maxLatches = maxLatches
    this.#onOpen = onOpen
  }

  set(key: string, priority: StoredImagePriority): void {
    this.clear(key)
    const timer = setTimeout(() => {
      this.#latches.delete(key)
      this.#onOpen(key)
    }, this.#windowMs)
    this.#latches.set(key, { priority, timer })
    for (const oldest of this.#latches.keys()) {
      if (this.#latches.size <= this.#maxLatches) break
      this.clear(oldest)
    }
  }

  /**
   * Whether the image was evicted so recently that it must not be fetched again yet. If it was evicted while
   * off screen, it may be fetched as soon as it is on screen.
   */
  blocks(key: string, priority: StoredImagePriority): boolean {
    const latch = this.#latches.get(key)
    return latch !== undefined && (priority !== 'foreground' || latch.priority === 'foreground')
  }

  clear(key: string): void {
    clearTimeout(this.#latches.get(key)?.timer)
    this.#latches.delete(key)
  }

  clearAll(): void {
    for (const key of this.#latches.keys()) this.clear(key)
  }
}
