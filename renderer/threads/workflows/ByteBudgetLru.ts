import { estimateValueBytes } from '../../runtime/history/estimateValueBytes.ts'

type Held<Source> = { source: Source; bytes: number }

/**
 * Decides which entries of a store stay in memory when no view uses them. If there are too many, the oldest
 * are dropped first.
 */
export class ByteBudgetLru<Source> {
  readonly #entries = new Map<string, Held<Source>>()
  readonly #limits: { maxEntries: number; maxBytes: number }
  #bytes = 0

  constructor(limits: { maxEntries: number; maxBytes: number }) {
    this.#limits = limits
  }

  get estimatedBytes(): number {
    return this.#bytes
  }

  /** Removes an entry. Returns the `source` that was passed to `retain` for it. */
  take(itemId: string): Source | undefined {
    const held = this.#entries.get(itemId)
    if (!held) return undefined
    this.#entries.delete(itemId)
    this.#bytes -= held.bytes
    return held.source
  }

  /**
   * Keeps an entry that no view uses any more. Returns the ids of the entries to drop, which may include this
   * one.
   */
  retain(itemId: string, source: Source, entry: unknown): string[] {
    this.take(itemId)
    const bytes = estimateValueBytes(entry) + estimateValueBytes({ itemId, source })
    const { maxEntries, maxBytes } = this.#limits
    if (bytes > maxBytes) return [itemId]
    this.#entries.set(itemId, { source, bytes })
    this.#bytes += bytes
    const dropped: string[] = []
    for (const oldest of this.#entries.keys()) {
      if (this.#entries.size <= maxEntries && this.#bytes <= maxBytes) break
      this.take(oldest)
      dropped.push(oldest)
    }
    return dropped
  }
}
