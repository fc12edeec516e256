const NO_FILE = '/dev/null'
const FILE_HEADER = 'diff --git '

/** Returns the path of the file in one part of a raw diff: the new path, unless the file was deleted. */
export function diffFilePath(piece: string): string | undefined {
  if (!piece.startsWith(FILE_HEADER)) return undefined
  const header = headerLines(piece)
  const named = (mark: string, side: string) => {
    const line = header.find((one) => one.startsWith(mark))
    return line && withoutStart(unquoteGitPath(line.slice(mark.length).replace(/\t$/, '')), side)
  }
  const newPath = named('+++ ', 'b/')
  const path = newPath === NO_FILE ? named('--- ', 'a/') : newPath
  const found = path || named('rename to ', '') || pathOfHeader(header[0]!.slice(FILE_HEADER.length))
  return found === NO_FILE ? undefined : found
}

/**
 * Returns the header lines, which come before the first hunk. Inside a hunk, a removed line may look like one
 * of them.
 */
export function headerLines(piece: string): string[] {
  const hunksAt = piece.search(/^@@/m)
  return (hunksAt < 0 ? piece : piece.slice(0, hunksAt)).split(/\r?\n/)
}

/**
 * Reads the path from the `diff --git` line. If names contain spaces, the line can only be split if both
 * names are the same.
 */
function pathOfHeader(names: string): string | undefined {
  const quoted = /^"(?:[^"\\]|\\.)*" (.*)$/.exec(names)
  if (quoted) return withoutStart(unquoteGitPath(quoted[1]!), 'b/')
  for (let at = names.indexOf(' b/'); at >= 0; at = names.indexOf(' b/', at + 1)) {
    const path = names.slice(at + 3)
    if (withoutStart(names.slice(0, at), 'a/') === path) return path
  }
  return undefined
}

const withoutStart = (text: string, start: string) =>
  text.startsWith(start) ? text.slice(start.length) : text

const ESCAPED: Record<string, string> = { n: '\n', r: '\r', t: '\t' }

/** Git puts unusual names in quotes and escapes their bytes as octal numbers. */
export function unquoteGitPath(text: string): string {
  if (text.length < 2 || !text.startsWith('"') || !text.endsWith('"')) return text
  const encoder = new TextEncoder()
  const parts = text.slice(1, -1).matchAll(/\\([0-7]{1,3})|\\(.)|([^\\]+|\\$)/gsu)
  const bytes = Array.from(parts, ([, octal, escaped, plain]) =>
    octal ? [Number.parseInt(octal, 8) & 0xff] : [...encoder.encode(plain ?? ESCAPED[escaped!] ?? escaped)],
  )
  return new TextDecoder().decode(new Uint8Array(bytes.flat()))
}
