const KEPT_HEAD = 100_000
const KEPT_TAIL = 900_000
/** How far a text may grow before it is cut again, which copies all of it. */
export const STREAM_LIMIT = 2 * (KEPT_HEAD + KEPT_TAIL)

const MARK = /\n\[\.\.\. (\d+) characters left out \.\.\.\]\n/y

/**
 * Text of which nobody reads the middle: a command that floods its output would fill the disk otherwise. A text that was
 * cut before goes on with the count.
 */
export function shortenStream(text: string): string {
  if (text.length <= KEPT_HEAD + KEPT_TAIL + 1000) return text
  MARK.lastIndex = KEPT_HEAD
  const [mark = '', droppedBefore = 0] = MARK.exec(text) ?? []
  const dropped = text.length - mark.length - KEPT_HEAD - KEPT_TAIL + Number(droppedBefore)
  return `${text.slice(0, KEPT_HEAD)}\n[... ${dropped} characters left out ...]\n${text.slice(-KEPT_TAIL)}`
}
