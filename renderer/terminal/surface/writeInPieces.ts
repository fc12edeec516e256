export type ParsingWidget = { write: (text: string, onParsed?: () => void) => void }

/**
 * The widget checks between pieces whether to render a frame. It can't interrupt a piece, and a long history
 * takes 100 ms.
 */
const PIECE_UNITS = 8_192

export function writeInPieces(widget: ParsingWidget, text: string, onParsed: () => void): void {
  let at = 0
  for (; at + PIECE_UNITS < text.length; at += PIECE_UNITS) widget.write(text.slice(at, at + PIECE_UNITS))
  widget.write(text.slice(at), onParsed)
}
