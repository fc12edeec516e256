/** Borders, and gaps that are too wide for text, separate what stands beside each other. */
const BETWEEN_COLUMNS = /\s{3,}|[\u2500-\u259f]+/
/** Programs show a long text as "[Pasted text #1 +10 lines]" or the like. */
const PLACEHOLDER = /\[past/i
/** So many letters of a long text are enough, because the rest may be cut off. */
const ENOUGH = 12

/**
 * Whether a program has put a pasted text into its input field, rather than ignored it because it is asking
 * something. Only looks at lines that weren't there before the paste, and doesn't find "hi" in "this".
 */
export function showsPaste(before: readonly string[], now: readonly string[], text: string): boolean {
  const known = [...before]
  // Count equal lines, because users say "continue" more than once.
  const fresh = now.filter((line) => {
    const at = known.indexOf(line)
    if (at >= 0) known.splice(at, 1)
    return at < 0
  })
  if (fresh.some((line) => PLACEHOLDER.test(line))) return true
  const wanted = lettersOf(text)
  // Compare the characters themselves if the text has no letters, as in "👍" or "?".
  if (wanted === '') return fresh.some((line) => line.includes(text.trim()))
  const earlier = before.map(lettersOf).filter(Boolean)
  return fresh.some((line, index) => {
    const below = fresh.slice(index + 1).flatMap(partsOf)
    // The field may already contain what the user has begun to write.
    const begun = earlier.filter((each) => lettersOf(line).startsWith(each)).map((each) => each.length)
    const added = lettersOf(line).slice(Math.max(0, ...begun))
    return (
      partsOf(line).some((part, at, parts) => begins([part, ...parts.slice(at + 1), ...below], wanted)) ||
      begins([added, ...below], wanted)
    )
  })
}

/** Whether these parts of the screen, read one after the other, are the text or a long piece of it. */
function begins(parts: readonly string[], wanted: string): boolean {
  let read = ''
  for (const part of parts) {
    read += part
    if (read === wanted) return true
    if (read === '' || !wanted.includes(read)) return false
    if (read.length >= ENOUGH) return true
  }
  return false
}

const partsOf = (line: string) => line.split(BETWEEN_COLUMNS).map(lettersOf).filter(Boolean)

/** Leaves out spaces, which differ where lines are wrapped, and marks such as the ">" before the field. */
const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]+/gu, '')
