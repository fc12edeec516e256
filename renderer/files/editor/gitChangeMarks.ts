import { lcsLineDiff, type LineDiffOperation } from '../../contracts/helpers/lineDiff.ts'
import { splitLines } from '../../contracts/helpers/unifiedDiff.ts'

/**
 * The most pairs of lines to compare after each edit. In larger files, the marks for added and deleted lines
 * aren't updated while the user types.
 */
const GIT_DIFF_CELL_LIMIT = 4_000_000

export type GitChangeSet = {
  addedLines: number[]
  /**
   * Groups of deleted lines, with the line of the current text after which they were. 0 means before the
   * first line.
   */
  deletedZones: { afterLineNumber: number; lines: string[] }[]
}

type Hunk = { firstLine: number; operations: LineDiffOperation[] }

/**
 * Returns a function that finds the added and deleted lines in a file. Call it with the current text after
 * each edit.
 */
export function followGitChanges(diff: string, text: string): (text: string) => GitChangeSet {
  const hunks = parseHunks(diff)
  const base = reconstructBaseLines(hunks, splitLines(text))
  return (edited) => {
    const lines = splitLines(edited)
    const canCompare = base && (base.length + 1) * (lines.length + 1) <= GIT_DIFF_CELL_LIMIT
    return collectChanges(canCompare ? [{ firstLine: 1, operations: lcsLineDiff(base, lines) }] : hunks)
  }
}

const KINDS: Record<string, LineDiffOperation['kind']> = { ' ': 'equal', '+': 'insert', '-': 'delete' }

function parseHunks(diff: string): Hunk[] {
  const hunks: Hunk[] = []
  for (const line of splitLines(diff)) {
    const [, start, count] = /^@@ -\d+(?:,\d+)? \+(\d+)(?:,(\d+))? @@/.exec(line) ?? []
    // If a hunk has only deleted lines, its header contains the number of the line before them, so add 1.
    if (start) hunks.push({ firstLine: Number(start) + (count === '0' ? 1 : 0), operations: [] })
    // The first character says whether a line was added or deleted. The rest is code, such as `++i`.
    const kind = KINDS[line.charAt(0)]
    if (kind) hunks.at(-1)?.operations.push({ kind, text: line.slice(1) })
  }
  return hunks
}

/** Reconstructs the text before the changes. Returns undefined if the diff doesn't match the text. */
function reconstructBaseLines(hunks: readonly Hunk[], lines: readonly string[]): string[] | undefined {
  const base: string[] = []
  let index = 0
  for (const { firstLine, operations } of hunks) {
    if (firstLine - 1 < index || firstLine - 1 > lines.length) return undefined
    while (index < firstLine - 1) base.push(lines[index++]!)
    for (const { kind, text } of operations) {
      if (kind !== 'delete' && lines[index++] !== text) return undefined
      if (kind !== 'insert') base.push(text)
    }
  }
  return hunks.length > 0 ? base.concat(lines.slice(index)) : undefined
}

function collectChanges(hunks: readonly Hunk[]): GitChangeSet {
  const changes: GitChangeSet = { addedLines: [], deletedZones: [] }
  for (const { firstLine, operations } of hunks) {
    let line = firstLine
    for (const { kind, text } of operations) {
      const zone = changes.deletedZones.at(-1)
      if (kind === 'insert') changes.addedLines.push(line)
      if (kind !== 'delete') line += 1
      else if (zone?.afterLineNumber === line - 1) zone.lines.push(text)
      else changes.deletedZones.push({ afterLineNumber: line - 1, lines: [text] })
    }
  }
  return changes
}
