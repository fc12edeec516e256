import type { PrFile } from '../../../../contracts/records/git/pullRequest.ts'
import { iterateDiffLines } from '../../../../contracts/helpers/iterateDiffLines.ts'

/** By file path, the piece of a raw diff that begins with the file's "diff --git" line. */
export type PatchMap = ReadonlyMap<string, string>

const NO_FILE = '/dev/null'
const FILE_HEADER = 'diff --git '
const SPLITS_KEPT = 3

const splits = new Map<string, PatchMap>()

/** The same text always gives the same map, so what is derived from one can be kept with it. */
export function splitRawDiffByFile(rawDiff: string): PatchMap {
  const patches = splits.get(rawDiff) ?? split(rawDiff)
  splits.delete(rawDiff)
  splits.set(rawDiff, patches)
  if (splits.size > SPLITS_KEPT) splits.delete(splits.keys().next().value!)
  return patches
}

function split(rawDiff: string): PatchMap {
  // Only after a line feed: a changed line may hold other line breaks, and must not pass for the patch of another file.
  const pieces = rawDiff.split(/\n(?=diff --git )/)
  const patches = new Map<string, string>()
  for (const piece of pieces) {
    const path = piece.startsWith(FILE_HEADER) && pathOf(piece)
    if (path && path !== NO_FILE) patches.set(path, piece)
  }
  return patches
}

function pathOf(piece: string): string | undefined {
  const header = headerLines(piece)
  const named = (mark: string, side: string) => {
    const line = header.find((one) => one.startsWith(mark))
    return line && withoutStart(unquoteGitPath(line.slice(mark.length).replace(/\t$/, '')), side)
  }
  const newPath = named('+++ ', 'b/')
  const path = newPath === NO_FILE ? named('--- ', 'a/') : newPath
  return path || named('rename to ', '') || pathOfHeader(header[0]!.slice(FILE_HEADER.length))
}

/** Below the first hunk a removed line may look like any header. */
export function headerLines(piece: string): string[] {
  const hunksAt = piece.search(/^@@/m)
  return (hunksAt < 0 ? piece : piece.slice(0, hunksAt)).split(/\r?\n/)
}

/** Names with spaces can only be told apart where both are the same. */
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

/** Git puts unusual names in quotes, with the bytes of their letters as octal numbers. */
export function unquoteGitPath(text: string): string {
  if (text.length < 2 || !text.startsWith('"') || !text.endsWith('"')) return text
  const encoder = new TextEncoder()
  const parts = text.slice(1, -1).matchAll(/\\([0-7]{1,3})|\\(.)|([^\\]+|\\$)/gsu)
  const bytes = Array.from(parts, ([, octal, escaped, plain]) =>
    octal ? [Number.parseInt(octal, 8) & 0xff] : [...encoder.encode(plain ?? ESCAPED[escaped!] ?? escaped)],
  )
  return new TextDecoder().decode(new Uint8Array(bytes.flat()))
}

/** What a single commit changed: the forge tells the files of the whole pull request only. */
export function commitDiffFiles(patches: PatchMap): PrFile[] {
  return Array.from(patches, ([path, patch]) => {
    const lines = [...iterateDiffLines(patch)]
    return {
      path,
      additions: lines.filter(({ oldNumber }) => oldNumber === undefined).length,
      deletions: lines.filter(({ newNumber }) => newNumber === undefined).length,
    }
  })
}
