export type DiffPiece = { diff: string; displayPath: string; oldName: string; newName: string }

const NO_FILE = '/dev/null'

export function diffFileNamesFromHeader(diff: string): { oldName: string; newName: string } {
  let oldName = ''
  for (const line of diff.split('\n')) {
    if (line.startsWith('--- ')) oldName = line.slice(4).replace(/^a\//, '')
    if (line.startsWith('+++ ')) return { oldName, newName: line.slice(4).replace(/^b\//, '') }
  }
  return { oldName, newName: '' }
}

/** One piece for each file of a diff, under a header that the diff view understands. `filePath` names a file without one. */
export function splitDiffText(diffText: string, filePath: string): DiffPiece[] {
  const text = diffText.replaceAll('\r\n', '\n')
  const chunks = text.slice(Math.max(0, text.search(/^diff --git /m))).split(/\n(?=diff --git )/)
  const pieces: DiffPiece[] = []
  const withHunks = new Map<string, DiffPiece>()
  for (const chunk of chunks) {
    const hunksAt = chunk.search(/^@@/m)
    // Below the header, "--- " is a removed line that began with two dashes.
    const names = diffFileNamesFromHeader(hunksAt < 0 ? chunk : chunk.slice(0, hunksAt))
    const displayPath = toDisplayPath(
      [names.newName, names.oldName].find((name) => name && name !== NO_FILE) ?? filePath,
    )
    const oldName = names.oldName === NO_FILE ? NO_FILE : `a/${displayPath}`
    const newName = names.newName === NO_FILE ? NO_FILE : `b/${displayPath}`
    if (hunksAt < 0) {
      pieces.push({
        diff: chunk,
        displayPath,
        oldName: names.oldName || oldName,
        newName: names.newName || newName,
      })
      continue
    }
    const header = `diff --git a/${displayPath} b/${displayPath}\n--- ${oldName}\n+++ ${newName}\n`
    let piece = withHunks.get(header)
    if (!piece || !continues(piece.diff, chunk)) {
      piece = { diff: header, displayPath, oldName, newName }
      withHunks.set(header, piece)
      pieces.push(piece)
    }
    // Only line breaks go: a blank at the end is an empty line of the file.
    piece.diff += `${chunk.slice(hunksAt).replace(/\n+$/, '')}\n`
  }
  return pieces
}

/**
 * Whether the hunks go on where the earlier ones end. Those of a later edit count lines in another state of the
 * file, and the view would weave the two into a diff that never was.
 */
function continues(earlier: string, later: string): boolean {
  const [last, first] = [hunkPlaces(earlier).at(-1), hunkPlaces(later)[0]]
  if (!last || !first) return false
  return first.oldStart >= last.oldEnd && first.newStart - first.oldStart === last.newEnd - last.oldEnd
}

/** The view keeps one line for each number: of hunks that claim the same lines, it would show only the last. */
export function splitOverlappingHunks(piece: DiffPiece): DiffPiece[] {
  const [header = '', ...hunks] = piece.diff.split(/^(?=@@ -\d)/m)
  const diffs: string[] = []
  let last: ReturnType<typeof hunkPlaces>[number] | undefined
  for (const hunk of hunks) {
    const place = hunkPlaces(hunk)[0]
    const goesOn = last && place && place.oldStart >= last.oldEnd && place.newStart >= last.newEnd
    diffs.push(goesOn ? diffs.pop() + hunk : header + hunk)
    last = place
  }
  return diffs.length > 1 ? diffs.map((diff) => ({ ...piece, diff })) : [piece]
}

function hunkPlaces(diff: string) {
  return Array.from(diff.matchAll(/^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))?/gm), (match) => {
    const [oldStart = 0, oldCount = 1, newStart = 0, newCount = 1] = match
      .slice(1)
      .map((number) => Number(number ?? 1))
    return { oldStart, newStart, oldEnd: oldStart + oldCount, newEnd: newStart + newCount }
  })
}

function toDisplayPath(path: string): string {
  return path
    .split('\t', 1)[0]!
    .replaceAll('\\', '/')
    .replace(/^(?:\.?\/)+/, '')
}
