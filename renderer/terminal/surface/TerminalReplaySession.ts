import type { IFunctionIdentifier, Terminal } from '@xterm/xterm'
import type { ReplayPiece } from './splitReplayByColumns.ts'
import { writeInPieces } from './writeInPieces.ts'

export type ReplayWidget = Pick<
  Terminal,
  'write' | 'reset' | 'resize' | 'cols' | 'rows' | 'parser' | 'buffer' | 'options'
>

/** Sequences that a terminal answers. */
const CSI_QUERIES: IFunctionIdentifier[] = [
  ...['c', 'n', 't'].map((final) => ({ final })),
  ...['c', 'q'].map((final) => ({ prefix: '>', final })),
  ...['n', 'S', 'u', 'h', 'l'].map((final) => ({ prefix: '?', final })),
  { prefix: '=', final: 'c' },
  { intermediates: '$', final: 'p' },
  { prefix: '?', intermediates: '$', final: 'p' },
]
const COLOUR_QUERIES = [4, 10, 11, 12]
/** The clipboard and the program's status: what they said back then is not true now. */
const SWALLOWED = [52, 7501]
const GRAPHICS_ACKNOWLEDGEMENT = /^\x1b_Gi=\d+(?:,p=\d+)?;(?:OK|E[A-Z]+:[^\x1b]*)\x1b\\$/

/** Draws old output anew. The questions in it were answered long ago: a second answer would be typed into the shell. */
export class TerminalReplaySession {
  readonly #widget: ReplayWidget
  #current: symbol | undefined
  #isParsing = false
  #isAnswering = false
  /** Replays take turns, since each changes the widget's width and puts it back. */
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

  /** The widget's width is not its pane's meanwhile. */
  get replayingAtRecordedColumns(): boolean {
    return this.#isParsing
  }

  shouldDropReply(data: string): boolean {
    return this.#isParsing && (this.#isAnswering || GRAPHICS_ACKNOWLEDGEMENT.test(data))
  }

  /** Empties the widget and writes the pieces, behind all it still has to parse. A newer replay takes over. */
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
