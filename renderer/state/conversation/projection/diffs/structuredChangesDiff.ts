import { isRecord } from '../../../../contracts/helpers/isRecord.ts'
import type { RuntimePayload } from '../../../../contracts/records/threads/runtimeEvent.ts'
import { argumentsOf, firstText } from '../../items/payload.ts'
import { argumentPath } from '../tools/toolArguments.ts'
import { fileDiffHeader, hunkHeader, splitLines } from '../../../../contracts/helpers/unifiedDiff.ts'

type Change = { path?: string; diff: string; kindType?: string }

/** Returns one diff of all files that the payload lists as changed. */
export function structuredChangesDiff(payload: RuntimePayload): string | undefined {
  const defaultPath = namedPath(payload)
  const diffs = readChanges(payload).flatMap((change) => {
    const path = change.path ?? defaultPath
    return path ? [changeDiff(path, change)] : []
  })
  return diffs.length > 0 ? `${diffs.join('\n')}\n` : undefined
}

/** Returns the file path from the arguments of a tool call, or from the call itself. */
export function namedPath(payload: RuntimePayload): string | undefined {
  return argumentPath(argumentsOf(payload)) ?? firstText(payload, 'path')
}

export function changeDiff(path: string, { diff, kindType }: Pick<Change, 'diff' | 'kindType'>): string {
  if (/^diff --git /m.test(diff)) return diff.trimEnd()
  const kind =
    kindType === 'add' || kindType === 'create'
      ? 'create'
      : kindType === 'delete' || kindType === 'remove'
        ? 'delete'
        : 'change'
  return [...fileDiffHeader(path, kind), ...normalizeHunks(diff, kind)].join('\n').trimEnd()
}

/**
 * Returns hunks with their line numbers. Text without hunk headers is either a whole file, or marked lines
 * whose position is unknown.
 */
function normalizeHunks(diff: string, kind: 'change' | 'create' | 'delete'): string[] {
  const lines = splitLines(diff)
  const firstHunk = lines.findIndex((line) => /^@@ -\d/.test(line))
  if (firstHunk >= 0) return lines.slice(firstHunk)

  const isMarked = lines.every((line) => line === '' || /^(?:[-+ ]|@@)/.test(line))
  const wholeFileMark = kind === 'create' ? '+' : kind === 'delete' ? '-' : undefined
  if (wholeFileMark && !(isMarked && lines.some((line) => line.startsWith(wholeFileMark)))) {
    return numberHunk(lines.map((line) => wholeFileMark + line))
  }
  // File names are only in the first two lines. Further down, a line that begins with "---" is a change, such
  // as a deleted comment that begins with two dashes.
  const hasFileNames = lines[0]?.startsWith('--- ') && lines[1]?.startsWith('+++ ')
  return numberHunk(lines.slice(hasFileNames ? 2 : 0).filter((line) => !line.startsWith('@@')))
}

function numberHunk(lines: readonly string[]): string[] {
  if (lines.length === 0) return []
  const oldCount = lines.filter((line) => !line.startsWith('+')).length
  const newCount = lines.filter((line) => !line.startsWith('-')).length
  return [hunkHeader(1, oldCount, 1, newCount), ...lines]
}

/** Reads changes from a list, or from an object with file paths as its keys. */
function readChanges(payload: RuntimePayload): Change[] {
  const changes = payload.changes ?? argumentsOf(payload).changes
  if (Array.isArray(changes)) return changes.flatMap((entry) => readChange(entry))
  if (!isRecord(changes)) return []
  return Object.entries(changes).flatMap(([path, entry]) => readChange(entry, path))
}

function readChange(entry: unknown, key?: string): Change[] {
  if (!isRecord(entry)) return []
  const diff = firstText(entry, 'diff', 'unified_diff', 'unifiedDiff', 'patch', 'content')
  if (diff === undefined) return []
  const path = firstText(entry, 'path', 'filePath', 'file_path') ?? key
  const kindType = isRecord(entry.kind) ? firstText(entry.kind, 'type') : firstText(entry, 'kind', 'type')
  return [{ diff, ...(path && { path }), ...(kindType && { kindType }) }]
}
