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

/**
 * Splits a diff into one piece per file, or several if the file was edited more than once. Each has a header
 * that the diff view understands. `filePath` is the file's name if the diff has no header.
 */
export function splitDiffText(diffText: string, filePath: string): DiffPiece[] {
  const text = diffText.replaceAll('\r\n', '\n')
  const chunks = text.slice(Math.max(0, text.search(/^diff --git /m))).split(/\n(?=diff --git )/)
  const pieces: DiffPiece[] = []
  const withHunks = new Map<string, DiffPiece>()
  for (const chunk of chunks) {
    const hunksAt = chunk.search(/^@@/m)
    // Read the names from the header only: below it, "--- " can be a removed line that began with two dashes.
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
    // Remove only line breaks: a trailing space is an empty line of the file.
    piece.diff += `${chunk.slice(hunksAt).replace(/\n+$/, '')}\n`
  }
  return pieces
}

/**
 * Whether both diffs belong to the same edit, so that their hunks can be shown together. A later edit counts
 * its lines after the earlier one has changed them, so the combined line numbers would be wrong.
 */
function continues(earlier: string, later: string): boolean {
  const [last, first] = [hunkPlaces(earlier).at(-1), hunkPlaces(later)[0]]
  if (!last || !first) return false
  return first.oldStart >= last.oldEnd && first.newStart - first.oldStart === last.newEnd - last.oldEnd
}

/**
 * Splits a diff where its hunks overlap. The diff view keeps one line per line number, so it would show only
 * the last of the overlapping hunks.
 */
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
