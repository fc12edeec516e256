/** More than a line can show. */
const READ_LENGTH = 600

/** One line of a thought: its beginning once it has ended, its newest sentence while it goes on. */
export function reasoningSummary(text: string, isLive: boolean): string {
  const passage = isLive ? text.slice(-READ_LENGTH) : text.trimStart().slice(0, READ_LENGTH)
  const pieces = passage
    .replace(/\*\*|`|^#+ /gm, '')
    .split(isLive ? /\n|(?<=[.!?]) / : '\n')
    .map((piece) => piece.trim())
    .filter(Boolean)
  return pieces.at(isLive ? -1 : 0) ?? ''
}
