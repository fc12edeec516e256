import type { IFunctionIdentifier, Terminal } from '@xterm/xterm'
import type { ReplayPiece } from './splitReplayByColumns.ts'
import { writeInPieces } from './writeInPieces.ts'

export type ReplayWidget = Pick<
  Terminal,
  'write' | 'reset' | 'resize' | 'cols' | 'rows' | 'parser' | 'buffer' | 'options'
>

/**
 * The control sequences to which a terminal replies. These replies are suppressed when old output is drawn
 * again.
 */
const CSI_QUERIES: IFunctionIdentifier[] = [
  ...['c', 'n', 't'].map((final) => ({ final })),
  ...['c', 'q'].map((final) => ({ prefix: '>', final })),
  ...['n', 'S', 'u', 'h', 'l'].map((final) => ({ prefix: '?', final })),
  { prefix: '=', final: 'c' },
  { intermediates: '$', final: 'p' },
  { prefix: '?', intermediates: '$', final: 'p' },
]
const COLOUR_QUERIES = [4, 10, 11, 12]
/**
 * The sequences for the clipboard and for a program's status. Ignored when old output is drawn again, because
 * both are outdated by then.
 */
const SWALLOWED = [52, 7501]
const GRAPHICS_ACKNOWLEDGEMENT = /^\x1b_Gi=\d+(?:,p=\d+)?;(?:OK|E[A-Z]+:[^\x1b]*)\x1b\\$/

/**
 * Draws old output again. Suppresses the replies to queries in it, because these were answered long ago and a
 * second reply would be typed into the shell.
 */
export class TerminalReplaySession {
  readonly #widget: ReplayWidget
  #current: symbol | undefined
  #isParsing = false
  #isAnswering = false
  /** Replays run one after another, because each temporarily changes the widget's width. */
  #turn = Promise.resolve()

  constructor(widget: ReplayWidget) {
    this.#widget = widget
    const { parser } = widget
    const noteQuery = () => {
      this.#isAnswering = true
      queueMicrotask(() => (this.#isAnswering = false))
      return false
    }
    for (const id of CSI_QUERIES) parser.registerCsiHandler(id, noteQuery)
    for (const code of COLOUR_QUERIES) parser.registerOscHandler(code, noteQuery)
    for (const code of SWALLOWED) parser.registerOscHandler(code, () => this.#isParsing)
    parser.registerDcsHandler({ intermediates: '$', final: 'q' }, noteQuery)
    parser.registerApcHandler({ final: 'G' }, noteQuery)
  }

  /** Whether the widget temporarily has the recorded width instead of its pane's. */
  get replayingAtRecordedColumns(): boolean {
    return this.#isParsing
  }

  shouldDropReply(data: string): boolean {
    return this.#isParsing && (this.#isAnswering || GRAPHICS_ACKNOWLEDGEMENT.test(data))
  }

  /**
   * Clears the widget and draws old output, as soon as the widget has processed everything written before. If
   * this is called again in the meantime, only the latest call counts.
   */
  begin(pieces: readonly ReplayPiece[], onComplete: () => void): void {
    const replay = (this.#current = Symbol('replay'))
    this.#turn = this.#turn.then(() => this.#play(replay, pieces, onComplete))
  }

  cancel(): void {
    this.#current = undefined
  }

  async #play(replay: symbol, pieces: readonly ReplayPiece[], onComplete: () => void): Promise<void> {
    const widget = this.#widget
    const parse = (text: string) => new Promise<void>((resolve) => writeInPieces(widget, text, resolve))
    if (this.#current === replay) await parse('')
    if (this.#current !== replay) return
    const { cols } = widget
    this.#isParsing = true
    widget.reset()
    for (const { data, columns = cols } of pieces) {
      if (this.#current !== replay) break
      widget.resize(columns, widget.rows)
      await parse(data)
    }
    widget.resize(cols, widget.rows)
    this.#isParsing = false
    if (this.#current === replay) onComplete()
  }
}
