/* Rewrites a file's patch so that lines which differ only in white space are no longer changes. */

type HunkLine = { kind: '-' | '+' | ' '; text: string; noEol: boolean }
type Hunk = { oldStart: number; newStart: number; section: string; lines: HunkLine[] }
type ParsedPatch = { header: string[]; hunks: Hunk[]; tail: string[] }

export type WhitespaceRewrite = {
  patch: string
  hiddenLines: number
  remainingChanges: number
  whitespaceOnly: boolean
}

/**
 * The most cells in the table for the line matching. Without a limit, it could take seconds and hundreds of
 * megabytes.
 */
const MAX_CELLS = 1_000_000
const HUNK_HEADER = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@(?: (.*))?$/

export function hideWhitespaceInPatch(patch: string): WhitespaceRewrite {
  const { header, hunks, tail } = parseUnifiedPatch(patch)
  const folded = hunks.map((hunk) => ({ ...hunk, lines: foldHunk(hunk.lines) }))
  const before = countChanges(hunks)
  const remainingChanges = countChanges(folded)
  if (before === remainingChanges) return { patch, hiddenLines: 0, remainingChanges, whitespaceOnly: false }

  const kept = folded.filter((hunk) => countChanges([hunk]) > 0)
  return {
    patch: [...header, ...kept.flatMap(writeHunk), ...tail].join('\n'),
    // A line that differs only in white space was counted twice, as removed and as added.
    hiddenLines: (before - remainingChanges) / 2,
    remainingChanges,
    whitespaceOnly: remainingChanges === 0,
  }
}

const isChange = ({ kind }: HunkLine) => kind !== ' '
const countChanges = (hunks: readonly Hunk[]) =>
  hunks.reduce((count, { lines }) => count + lines.filter(isChange).length, 0)

export function parseUnifiedPatch(patch: string): ParsedPatch {
  const lines = patch.split('\n')
  const firstHunk = lines.findIndex((line) => HUNK_HEADER.test(line))
  if (firstHunk < 0) return { header: lines, hunks: [], tail: [] }

  const hunks: Hunk[] = []
  let at = firstHunk
  for (let head = HUNK_HEADER.exec(lines[at]!); head; head = HUNK_HEADER.exec(lines[at] ?? '')) {
    const [, oldStart, oldCount = 1, newStart, newCount = 1, section = ''] = head
    const hunk: Hunk = { oldStart: Number(oldStart), newStart: Number(newStart), section, lines: [] }
    let [oldLeft, newLeft] = [Number(oldCount), Number(newCount)]
    hunks.push(hunk)
    at += 1
    for (; at < lines.length; at += 1) {
      const line = lines[at]!
      if (line.startsWith('\\')) {
        const marked = hunk.lines.at(-1)
        if (marked) marked.noEol = true
        continue
      }
      if (oldLeft <= 0 && newLeft <= 0) break
      const kind = line.startsWith('-') ? '-' : line.startsWith('+') ? '+' : ' '
      hunk.lines.push({ kind, text: /^[-+ ]/.test(line) ? line.slice(1) : line, noEol: false })
      if (kind !== '+') oldLeft -= 1
      if (kind !== '-') newLeft -= 1
    }
  }
  return { header: lines.slice(0, firstHunk), hunks, tail: lines.slice(at) }
}

/**
 * Turns each removed line and the added line that matches it, apart from white space, into a single unchanged
 * line with the new text. Lines only match within the same run of changes.
 */
function foldHunk(lines: readonly HunkLine[]): HunkLine[] {
  const folded: HunkLine[] = []
  for (let at = 0; at < lines.length;) {
    let end = at
    while (end < lines.length && isChange(lines[end]!)) end += 1
    if (end > at) folded.push(...foldRun(lines.slice(at, end)))
    else folded.push(lines[end++]!)
    at = end
  }
  return folded
}

function foldRun(run: readonly HunkLine[]): HunkLine[] {
  const removed = run.filter(({ kind }) => kind === '-')
  const added = run.filter(({ kind }) => kind === '+')
  const folded: HunkLine[] = []
  let [nextRemoved, nextAdded] = [0, 0]
  const bare = ({ text }: HunkLine) => text.replaceAll(/\s+/g, '')
  for (const [i, j] of lcsPairs(removed.map(bare), added.map(bare))) {
    folded.push(...removed.slice(nextRemoved, i), ...added.slice(nextAdded, j), { ...added[j]!, kind: ' ' })
    ;[nextRemoved, nextAdded] = [i + 1, j + 1]
  }
  return [...folded, ...removed.slice(nextRemoved), ...added.slice(nextAdded)]
}

function writeHunk({ oldStart, newStart, section, lines }: Hunk): string[] {
  const count = (other: HunkLine['kind']) => lines.filter(({ kind }) => kind !== other).length
  const head = `@@ -${oldStart},${count('+')} +${newStart},${count('-')} @@${section && ` ${section}`}`
  const body = lines.flatMap(({ kind, text, noEol }) => [
    kind + text,
    ...(noEol ? ['\\ No newline at end of file'] : []),
  ])
  return [head, ...body]
}

/**
 * Returns the index pairs of a longest common subsequence. If the table would be too large, only compares
 * lines with the same index.
 */
export function lcsPairs(a: readonly string[], b: readonly string[]): [number, number][] {
  if (a.length * b.length > MAX_CELLS)
    return a.slice(0, b.length).flatMap((value, index) => (value === b[index] ? [[index, index]] : []))

  const width = b.length + 1
  const lengths = new Uint32Array((a.length + 1) * width)
  const lengthAt = (i: number, j: number) => lengths[i * width + j]!
  for (let i = a.length - 1; i >= 0; i -= 1) {
    for (let j = b.length - 1; j >= 0; j -= 1) {
      lengths[i * width + j] =
        a[i] === b[j] ? lengthAt(i + 1, j + 1) + 1 : Math.max(lengthAt(i + 1, j), lengthAt(i, j + 1))
    }
  }
  const pairs: [number, number][] = []
  for (let i = 0, j = 0; i < a.length && j < b.length;) {
    if (a[i] === b[j]) pairs.push([i++, j++])
    else if (lengthAt(i + 1, j) >= lengthAt(i, j + 1)) i += 1
    else j += 1
  }
  return pairs
}
