import { TerminalColumnHistory } from '../../contracts/wire/columnHistory.ts'
import type { ColumnChange } from '../../contracts/wire/terminalWatch.ts'

/**
 * Where a piece of output starts in the shell's whole output, and the terminal's width when it was printed.
 */
export type OutputPosition = { fromCursor: number; columns: number | null }

/** Stores the latest output of one shell up to a maximum length, in UTF-16 code units. */
export class TerminalOutputBuffer {
  readonly maxLength: number
  chunks: string[] = []
  totalLength = 0
  columnHistory: TerminalColumnHistory | undefined

  constructor(maxLength: number) {
    this.maxLength = maxLength
  }

  append(text: string, position?: OutputPosition): void {
    if (text === '') return
    if (position && (this.columnHistory || position.columns !== null)) {
      const { fromCursor, columns } = position
      this.columnHistory ??= new TerminalColumnHistory()
      this.columnHistory.record(fromCursor, fromCursor + text.length, columns)
    }
    this.chunks.push(text)
    this.totalLength += text.length
    this.#trim()
  }

  readTail(length: number): string {
    const tail: string[] = []
    let missing = length
    for (let index = this.chunks.length - 1; index >= 0 && missing > 0; index -= 1) {
      const chunk = this.chunks[index]!.slice(-missing)
      tail.push(chunk)
      missing -= chunk.length
    }
    return tail.reverse().join('')
  }

  /**
   * Returns where the terminal's width has changed within this part of the output. Undefined if the width was
   * never known.
   */
  readColumnChanges(fromCursor: number, toCursor: number): ColumnChange[] | undefined {
    const changes = this.columnHistory?.snapshot(fromCursor, toCursor)
    return changes?.some(({ columns }) => columns !== null) ? changes : undefined
  }

  #trim(): void {
    let excess = this.totalLength - this.maxLength
    if (excess <= 0) return
    this.totalLength = this.maxLength
    let dropped = 0
    while (excess > 0 && this.chunks[dropped]!.length <= excess) excess -= this.chunks[dropped++]!.length
    this.chunks.splice(0, dropped)
    if (excess > 0) this.chunks[0] = this.chunks[0]!.slice(excess)
  }
}
