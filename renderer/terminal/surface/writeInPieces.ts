export type ParsingWidget = { write: (text: string, onParsed?: () => void) => void }

/**
 * The length of the pieces in which output is passed to the widget. The browser can render a frame between
 * two pieces. A long history in one piece would block it for 100 ms.
 */
const PIECE_UNITS = 8_192

export function writeInPieces(widget: ParsingWidget, text: string, onParsed: () => void): void {
  let at = 0
  for (; at + PIECE_UNITS < text.length; at += PIECE_UNITS) widget.write(text.slice(at, at + PIECE_UNITS))
  widget.write(text.slice(at), onParsed)
}
