import { TerminalColumnHistory } from '../../contracts/wire/columnHistory.ts'
import type { ColumnChange } from '../../contracts/wire/terminalWatch.ts'

/** Where the output stands in the shell's whole output, and how wide the terminal was. */
export type OutputPosition = { fromCursor: number; columns: number | null }

/** The newest output of one shell, however much it prints. Lengths count UTF-16 code units. */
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

  /** None while nothing is known of the terminal's width. */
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
