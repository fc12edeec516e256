import { newestOutput, TerminalModes } from '../../renderer/contracts/wire/TerminalModes.ts'

/**
 * The newest output of a terminal. Positions ("cursors") count UTF-16 units from its first character on, and stay
 * what they are when old text is dropped.
 */
export class OutputTail {
  readonly #limit: number
  #chunks: string[] = []
  #length = 0
  #end = 0
  /** What the dropped text has set. Absent while nothing was dropped. */
  #modes: TerminalModes | undefined

  constructor(limit: number) {
    this.#limit = limit
  }

  get end(): number {
    return this.#end
  }

  /** The oldest position that can still be read. */
  get start(): number {
    return this.#end - Math.min(this.#length, this.#limit)
  }

  append(text: string): void {
    this.#chunks.push(text)
    this.#length += text.length
    this.#end += text.length
    // Cutting at every append would copy the whole text for each few characters.
    if (this.#length <= 2 * this.#limit) return
    const all = this.#chunks.join('')
    const kept = all.slice(-this.#limit)
    this.#modes = (this.#modes ?? new TerminalModes()).read(all.slice(0, -this.#limit))
    this.#chunks = [kept]
    this.#length = kept.length
  }

  /** Everything from a position on that is still kept. */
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

  /** What a new viewer is shown: all that is kept, from the start of a line on where something was dropped. */
  readWholeLines(): { fromCursor: number; data: string } {
    const data = newestOutput(this.#chunks.join(''), this.#limit, this.#modes)
    return { fromCursor: this.#end - data.length, data }
  }
}
