/** How many characters of a thought to read for its summary, which is a single line. */
const READ_LENGTH = 600

/** Returns one line of a thought: its latest sentence while it is running, and its beginning afterwards. */
export function reasoningSummary(text: string, isLive: boolean): string {
  const passage = isLive ? text.slice(-READ_LENGTH) : text.trimStart().slice(0, READ_LENGTH)
  const pieces = passage
    .replace(/\*\*|`|^#+ /gm, '')
    .split(isLive ? /\n|(?<=[.!?]) / : '\n')
    .map((piece) => piece.trim())
    .filter(Boolean)
  return pieces.at(isLive ? -1 : 0) ?? ''
}
