const KEPT_HEAD = 100_000
const KEPT_TAIL = 900_000

/** Text of which nobody reads the middle: a command that floods its output would fill the disk otherwise. */
export function shortenStream(text: string): string {
  if (text.length <= KEPT_HEAD + KEPT_TAIL + 1000) return text
  const dropped = text.length - KEPT_HEAD - KEPT_TAIL
  return `${text.slice(0, KEPT_HEAD)}\n[... ${dropped} characters left out ...]\n${text.slice(-KEPT_TAIL)}`
}
