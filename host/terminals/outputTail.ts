import { newestOutput, TerminalModes } from '../../renderer/contracts/wire/TerminalModes.ts'

/**
 * The newest output of a terminal. Positions ("cursors") count UTF-16 units from the very first output, and
 * stay valid when old text is dropped.
 */
export class OutputTail {
  readonly #limit: number
  #chunks: string[] = []
  #length = 0
  #end = 0
  /**
   * The terminal modes that were set in old output, which is no longer kept. Undefined until output is
   * dropped.
   */
  #modes: TerminalModes | undefined

  constructor(limit: number) {
    this.#limit = limit
  }

  get end(): number {
    return this.#end
  }

  /** The position of the oldest output that is still available. */
  get start(): number {
    return this.#end - Math.min(this.#length, this.#limit)
  }

  append(text: string): void {
    this.#chunks.push(text)
    this.#length += text.length
    this.#end += text.length
    // Cut only occasionally, since each cut copies the whole text.
    if (this.#length <= 2 * this.#limit) return
    const all = this.#chunks.join('')
    const kept = all.slice(-this.#limit)
    this.#modes = (this.#modes ?? new TerminalModes()).read(all.slice(0, -this.#limit))
    this.#chunks = [kept]
    this.#length = kept.length
  }

  /** Returns all available output from a position on. */
  read(from: number): string {
    let missing = this.#end - Math.max(from, this.start)
    const newestFirst: string[] = []
    for (let index = this.#chunks.length - 1; index >= 0 && missing > 0; index -= 1) {
      const chunk = this.#chunks[index]!
      newestFirst.push(missing < chunk.length ? chunk.slice(-missing) : chunk)
      missing -= chunk.length
    }
    return newestFirst.reverse().join('')
  }

  /**
   * Returns the initial output for a new viewer. If old output was dropped, it begins with the terminal's
   * modes, and then at the start of a line if there is one nearby.
   */
  readWholeLines(): { fromCursor: number; data: string } {
    const data = newestOutput(this.#chunks.join(''), this.#limit, this.#modes)
    return { fromCursor: this.#end - data.length, data }
  }
}
