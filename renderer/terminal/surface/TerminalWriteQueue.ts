import { type ParsingWidget, writeInPieces } from './writeInPieces.ts'

const BATCH_UNITS = 65_536
export const MAX_PENDING_OUTPUT = 1_000_000

/**
 * Passes output to the widget in batches, so that a flood neither blocks the window nor uses unlimited
 * memory.
 */
export class TerminalWriteQueue {
  readonly #widget: ParsingWidget
  #queued = ''
  #unitsInFlight = 0

  constructor(widget: ParsingWidget) {
    this.#widget = widget
  }

  get idle(): boolean {
    return this.#queued === '' && this.#unitsInFlight === 0
  }

  /** Returns false and drops the text if too much output is already waiting. */
  write(text: string): boolean {
    if (this.#queued.length + this.#unitsInFlight + text.length > MAX_PENDING_OUTPUT) return false
    this.#queued += text
    this.#pump()
    return true
  }

  flush(): void {
    while (this.#queued !== '') this.#submitBatch()
  }

  /** Drops the waiting output. The widget still parses what it has already received. */
  clear(): void {
    this.#queued = ''
  }

  #pump(): void {
    if (this.#unitsInFlight === 0 && this.#queued !== '') this.#submitBatch()
  }

  #submitBatch(): void {
    const batch = this.#queued.slice(0, BATCH_UNITS)
    this.#queued = this.#queued.slice(BATCH_UNITS)
    this.#unitsInFlight += batch.length
    writeInPieces(this.#widget, batch, () => {
      this.#unitsInFlight -= batch.length
      queueMicrotask(() => this.#pump())
    })
  }
}
