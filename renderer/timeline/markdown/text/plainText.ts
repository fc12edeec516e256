import { surrogateSafeIndex } from '../../../state/conversation/items/streams.ts'

/** The length from which a text isn't parsed as Markdown, and an answer is shown one part at a time. */
export const WINDOWED_TEXT_THRESHOLD = 65_536
const LONG_TEXT = 8192
const WINDOW_LENGTH = 8192
const CHUNK_LENGTH = 4096

export type LongTextWindow = { start: number; end: number; text: string }

export const hasMarkdownSignificantChars = (text: string): boolean =>
  /[\r\n`*_~$\\<>#|/&@.]|\]\(|!\[/.test(text)

export const isLongPlainText = (text: string): boolean =>
  text.length >= LONG_TEXT && !hasMarkdownSignificantChars(text)

/** Whether the text is a single line without any markup. */
export function isPlainParagraphText(text: string): boolean {
  return (
    text.length <= LONG_TEXT &&
    /^[\p{L}\p{M}\p{N}\p{P}\p{S}\p{Cs} ]+$/u.test(text) &&
    !/^[ =-]|^\d+[.)]|[`*_~\\<>#[\]{}|/@&$+^]|\.[^ ]|www\.|==/i.test(text)
  )
}

export function tailWindow(text: string, wantedEnd: number): LongTextWindow {
  const end = Math.max(0, Math.min(wantedEnd, text.length))
  const start = surrogateSafeIndex(text, Math.max(0, end - WINDOW_LENGTH))
  return { start, end, text: text.slice(start, end) }
}

export function windowFrom(text: string, start: number): LongTextWindow {
  const end = surrogateSafeIndex(text, Math.min(text.length, start + WINDOW_LENGTH))
  return { start, end, text: text.slice(start, end) }
}

export function chunkPlainText(text: string): string[] {
  const chunks: string[] = []
  let start = 0
  while (text.length - start > CHUNK_LENGTH) {
    const space = text.slice(start, start + CHUNK_LENGTH + 1).lastIndexOf(' ')
    const cut = surrogateSafeIndex(text, start + (space >= CHUNK_LENGTH / 2 ? space + 1 : CHUNK_LENGTH))
    chunks.push(text.slice(start, cut))
    start = cut
  }
  return [...chunks, text.slice(start)]
}

const LONG_WORD = /\S{1000}/
const WORD_PIECE = 500

/**
 * Splits very long words into pieces that look the same side by side. Breaking a word into lines takes the
 * browser the square of its length, but only within one text node: 60,000 letters would block the window for
 * seconds.
 */
export function splitLongWords(text: string): string[] {
  if (!LONG_WORD.test(text)) return [text]
  const pieces: string[] = []
  for (let start = 0; start < text.length;) {
    const end = surrogateSafeIndex(text, Math.min(text.length, start + WORD_PIECE))
    pieces.push(text.slice(start, end))
    start = end
  }
  return pieces
}
