import { lineDiff } from '../../contracts/helpers/lineDiff.ts'

/** The lines from `start` to before `end` in the former text, and their replacement. */
type Change = { start: number; end: number; lines: string[] }

/** Merges two versions of a text. Returns undefined if both have changed the same or adjacent lines. */
export function mergeEdits(former: string, mine: string, theirs: string): string | undefined {
  const lines = former.split('\n')
  const changes = [...listChanges(lines, mine), ...listChanges(lines, theirs)].sort(
    (a, b) => a.start - b.start,
  )
  const merged: string[] = []
  let position = 0
  let last: Change | undefined
  for (const change of changes) {
    if (last && change.start <= last.end) {
      if (JSON.stringify(change) === JSON.stringify(last)) continue
      return undefined
    }
    merged.push(...lines.slice(position, change.start), ...change.lines)
    position = change.end
    last = change
  }
  return [...merged, ...lines.slice(position)].join('\n')
}

function listChanges(former: readonly string[], text: string): Change[] {
  const changes: Change[] = []
  let position = 0
  let open: Change | undefined
  for (const { kind, text: line } of lineDiff(former, text.split('\n'))) {
    if (kind === 'equal') open = undefined
    else {
      if (!open) changes.push((open = { start: position, end: position, lines: [] }))
      if (kind === 'insert') open.lines.push(line)
      else open.end += 1
    }
    if (kind !== 'insert') position += 1
  }
  return changes
}
