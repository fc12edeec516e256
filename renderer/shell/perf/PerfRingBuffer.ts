/** Keeps the newest records, and counts those that were dropped. */
export class PerfRingBuffer<Item> {
  readonly #capacity: number
  #records: Item[] = []
  #oldest = 0
  #dropped = 0

  constructor(capacity: number) {
    if (!Number.isSafeInteger(capacity) || capacity < 1)
      throw new Error('PerfRingBuffer capacity must be a positive integer.')
    this.#capacity = capacity
  }

  get size(): number {
    return this.#records.length
  }

  get droppedCount(): number {
    return this.#dropped
  }

  push(record: Item): void {
    if (this.size < this.#capacity) return void this.#records.push(record)
    this.#records[this.#oldest] = record
    // Once the buffer is full, the new record takes the oldest one's slot and the index moves on.
    // With a capacity of 3, the fourth push replaces index 0 and makes index 1 the oldest.
    this.#oldest = (this.#oldest + 1) % this.#capacity
    this.#dropped += 1
  }

  /** Oldest first. */
  toArray(): Item[] {
    return [...this.#records.slice(this.#oldest), ...this.#records.slice(0, this.#oldest)]
  }

  clear(): void {
    this.#records = []
    // The index must return to 0 too, as push appends again from here and toArray would split the
    // new list in the wrong place.
    this.#oldest = 0
  }
}
