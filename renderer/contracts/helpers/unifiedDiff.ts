import { lineDiff, type LineDiffOperation } from './lineDiff.ts'

const CONTEXT = 3
/** Changes are in the same hunk if their context lines would touch. */
const MAX_GAP = 2 * CONTEXT + 1

const marks = { equal: ' ', delete: '-', insert: '+' }

/**
 * Returns the hunks of a unified diff, with headers and lines. `firstLine` contains the line numbers at which
 * `operations` start, if that isn't the beginning of the file.
 */
export function unifiedDiffHunks(
  operations: readonly LineDiffOperation[],
  firstLine: { old: number; new: number } = { old: 1, new: 1 },
): string[] {
  const clusters: { first: number; last: number }[] = []
  for (const [position, { kind }] of operations.entries()) {
    if (kind === 'equal') continue
    const cluster = clusters.at(-1)
    if (cluster && position - cluster.last <= MAX_GAP) cluster.last = position
    else clusters.push({ first: position, last: position })
  }

  const lines: string[] = []
  let position = 0
  let { old: oldLine, new: newLine } = firstLine
  for (const { first, last } of clusters) {
    const start = Math.max(0, first - CONTEXT)
    for (; position < start; position++) {
      const { kind } = operations[position]!
      if (kind !== 'insert') oldLine++
      if (kind !== 'delete') newLine++
    }
    const hunk = operations.slice(start, last + CONTEXT + 1)
    const oldCount = hunk.filter(({ kind }) => kind !== 'insert').length
    const newCount = hunk.filter(({ kind }) => kind !== 'delete').length
    lines.push(hunkHeader(oldLine, oldCount, newLine, newCount))
    for (const { kind, text } of hunk) lines.push(marks[kind] + text)
    position = start + hunk.length
    oldLine += oldCount
    newLine += newCount
  }
  return lines
}

export function hunkHeader(oldStart: number, oldCount: number, newStart: number, newCount: number): string {
  return `@@ -${range(oldStart, oldCount)} +${range(newStart, newCount)} @@`
}

/** Formats a range of lines for a hunk's header. An empty range has the number of the line before it. */
function range(start: number, count: number): string {
  if (count === 1) return `${start}`
  return `${count === 0 ? start - 1 : start},${count}`
}

export function fileDiffHeader(path: string, kind: 'change' | 'create' | 'delete' = 'change'): string[] {
  return [
    `diff --git a/${path} b/${path}`,
    kind === 'create' ? '--- /dev/null' : `--- a/${path}`,
    kind === 'delete' ? '+++ /dev/null' : `+++ b/${path}`,
  ]
}

/** Returns the diff of one file's text, without a final line break. Undefined if no line differs. */
export function fileTextDiff(path: string, oldText: string, newText: string): string | undefined {
  const hunks = unifiedDiffHunks(lineDiff(splitLines(oldText), splitLines(newText)))
  return hunks.length > 0 ? [...fileDiffHeader(path), ...hunks].join('\n') : undefined
}

/** A line break at the end of the text doesn't start another line. */
export function splitLines(text: string): string[] {
  const lines = text.split(/\r?\n/)
  if (lines.at(-1) === '') lines.pop()
  return lines
}
