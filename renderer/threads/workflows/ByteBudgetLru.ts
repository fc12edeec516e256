import { estimateValueBytes } from '../../runtime/history/estimateValueBytes.ts'

type Held<Source> = { source: Source; bytes: number }

/** Decides which entries of a store may stay once nobody shows them, oldest first to go. */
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

  /** Lets go of an entry, and tells where it came from. */
  take(itemId: string): Source | undefined {
    const held = this.#entries.get(itemId)
    if (!held) return undefined
    this.#entries.delete(itemId)
    this.#bytes -= held.bytes
    return held.source
  }

  /** Answers the ids whose entries have to go, which may be the given one. */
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
