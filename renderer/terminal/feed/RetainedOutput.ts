import { TerminalColumnHistory, validTerminalColumns } from '../../contracts/wire/columnHistory.ts'
import { newestOutput, TerminalModes } from '../../contracts/wire/TerminalModes.ts'
import type { TerminalSnapshot } from '../../contracts/wire/terminalWatch.ts'

export const RETAINED_UNITS = 200_000

/**
 * The latest output of one process, with the terminal widths at which it was printed. Output is appended to
 * the initial snapshot.
 */
export class RetainedOutput {
  readonly generation: number | null
  cursor: number
  processState: TerminalSnapshot['processState']
  terminalSize: TerminalSnapshot['terminalSize']
  #text: string
  /**
   * The terminal modes that were set by output which is no longer retained. Undefined while all output is
   * retained.
   */
  #modes: TerminalModes | undefined
  readonly #columns = new TerminalColumnHistory()

  constructor(snapshot: Omit<TerminalSnapshot, 'status' | 'fromCursor'>) {
    this.generation = snapshot.generation
    this.cursor = snapshot.toCursor
    this.processState = snapshot.processState
    this.terminalSize = snapshot.terminalSize
    this.#text = snapshot.data.slice(-RETAINED_UNITS)
    this.#columns.recordChanges(
      Math.max(0, this.cursor - this.#text.length),
      this.cursor,
      snapshot.columnChanges,
    )
  }

  append(data: string, columns: number | undefined): void {
    if (data === '') return
    this.#columns.record(this.cursor, this.cursor + data.length, validTerminalColumns(columns))
    this.cursor += data.length
    this.#text += data
    // Allow twice the limit before cutting, because cutting on each frame would copy the whole text.
    if (this.#text.length <= 2 * RETAINED_UNITS) return
    this.#modes = (this.#modes ?? new TerminalModes()).read(this.#text.slice(0, -RETAINED_UNITS))
    this.#text = this.#text.slice(-RETAINED_UNITS)
  }

  snapshot(): TerminalSnapshot {
    const { generation, cursor: toCursor, processState, terminalSize } = this
    const data = newestOutput(this.#text, RETAINED_UNITS, this.#modes)
    const fromCursor = Math.max(0, toCursor - data.length)
    const columnChanges = this.#columns.snapshot(fromCursor, toCursor)
    return {
      status: 'ready',
      generation,
      fromCursor,
      toCursor,
      data,
      processState,
      terminalSize,
      columnChanges,
    }
  }
}
