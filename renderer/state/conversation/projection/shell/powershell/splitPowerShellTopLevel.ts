/** Splits a script at separators outside of quotes and brackets. The pieces keep their quotes. */
export function splitPowerShellTopLevel(
  text: string,
  isSeparator: (char: string) => boolean,
  skipsComments = false,
): string[] {
  // The loop copies characters into the current piece and tracks two things that hide a separator:
  // the open quote and the bracket depth.
  const pieces: string[] = []
  let piece = ''
  let quote: string | undefined
  let depth = 0
  for (let index = 0; index < text.length; index++) {
    const char = text[index]!
    const next = text[index + 1] ?? ''
    // Two characters are copied together when the second must not be read alone: a doubled quote
    // inside single quotes, and a backtick with what follows it outside them. Otherwise "a`"b"
    // would end its string at the second quote.
    const isKept = (quote === "'" && char === "'" && next === "'") || (quote !== "'" && char === '`')
    if (isKept) {
      piece += char + next
      index++
    } else if (quote) {
      if (char === quote) quote = undefined
      piece += char
    } else if (skipsComments && char === '#' && /^$|\s/.test(text[index - 1] ?? '')) {
      // Stops one before the line break, so that the loop's own step lands on it and it can still
      // separate commands.
      const end = text.indexOf('\n', index)
      index = end < 0 ? text.length : end - 1
    } else if (depth === 0 && isSeparator(char)) {
      pieces.push(piece)
      piece = ''
    } else {
      if (char === '"' || char === "'") quote = char
      else if ('([{'.includes(char)) depth++
      else if (')]}'.includes(char)) depth = Math.max(0, depth - 1)
      piece += char
    }
  }
  return [...pieces, piece]
}

/** Returns the words of one command, with their quotes. */
export function powerShellWords(text: string): string[] {
  // Runs of white space leave empty pieces, which are dropped here.
  return splitPowerShellTopLevel(text, (char) => /\s/.test(char)).filter(Boolean)
}
