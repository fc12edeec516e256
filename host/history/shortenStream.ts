const KEPT_HEAD = 100_000
const KEPT_TAIL = 900_000
/** A growing text is only shortened when it reaches this length, because shortening copies all of it. */
export const STREAM_LIMIT = 2 * (KEPT_HEAD + KEPT_TAIL)

const MARK = /\n\[\.\.\. (\d+) characters left out \.\.\.\]\n/y

/**
 * Removes the middle of a very long text, because a command that floods its output would fill the disk. If
 * the text was shortened before, the count of removed characters continues.
 */
export function shortenStream(text: string): string {
  if (text.length <= KEPT_HEAD + KEPT_TAIL + 1000) return text
  MARK.lastIndex = KEPT_HEAD
  const [mark = '', droppedBefore = 0] = MARK.exec(text) ?? []
  const dropped = text.length - mark.length - KEPT_HEAD - KEPT_TAIL + Number(droppedBefore)
  return `${text.slice(0, KEPT_HEAD)}\n[... ${dropped} characters left out ...]\n${text.slice(-KEPT_TAIL)}`
}
