export type ParsingWidget = { write: (text: string, onParsed?: () => void) => void }

/** Between these the widget sees whether a frame is due. It can't stop within one, and needs 100 ms for a long history. */
const PIECE_UNITS = 8_192

export function writeInPieces(widget: ParsingWidget, text: string, onParsed: () => void): void {
  let at = 0
  for (; at + PIECE_UNITS < text.length; at += PIECE_UNITS) widget.write(text.slice(at, at + PIECE_UNITS))
  widget.write(text.slice(at), onParsed)
}
