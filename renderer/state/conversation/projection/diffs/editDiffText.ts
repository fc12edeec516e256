import { isRecord, type Fields } from '../../../../contracts/helpers/isRecord.ts'
import type { RuntimePayload } from '../../../../contracts/records/threads/runtimeEvent.ts'
import { argumentsOf, firstText } from '../../items/payload.ts'
import { applyPatchText, parseApplyPatch } from './applyPatch.ts'
import { changeDiff, namedPath, structuredChangesDiff } from './structuredChangesDiff.ts'
import {
  fileDiffHeader,
  fileTextDiff,
  hunkHeader,
  splitLines,
} from '../../../../contracts/helpers/unifiedDiff.ts'

/**
 * Returns what a tool call has changed in files as one unified diff, in whatever format its agent reports
 * edits.
 */
export function editDiffText(payload: RuntimePayload): string | undefined {
  return structuredChangesDiff(payload) ?? payloadDiff(payload) ?? argumentsDiff(payload)
}

/**
 * Returns the diff of a tool call that contains it as a diff, as the old and new text of each file, or as a
 * patch in its arguments.
 */
function payloadDiff(payload: RuntimePayload): string | undefined {
  const path = namedPath(payload)
  const diff = firstText(payload, 'diff', 'patch')
  if (diff && (path || diff.startsWith('diff --git '))) return `${changeDiff(path ?? '', { diff })}\n`
  return joinDiffs(contentDiffs(payload)) ?? joinDiffs(patchDiffs(payload))
}

function contentDiffs(payload: RuntimePayload): string[] {
  const { content, result } = payload
  const entries = [content, result, isRecord(result) ? result.content : undefined].find(Array.isArray) ?? []
  return entries.flatMap((entry: unknown) => {
    if (!isRecord(entry) || entry.type !== 'diff' || typeof entry.newText !== 'string') return []
    const path = firstText(entry, 'path')
    const oldText = typeof entry.oldText === 'string' ? entry.oldText : ''
    return (path && fileTextDiff(path, oldText, entry.newText)) || []
  })
}

const kindTypes = { Add: 'add', Update: 'update', Delete: 'delete' }

function patchDiffs(payload: RuntimePayload): string[] {
  return parseApplyPatch(applyPatchText(payload) ?? '').map(({ operation, path, lines }) =>
    changeDiff(path, { diff: lines.join('\n'), kindType: kindTypes[operation] }),
  )
}

function argumentsDiff(payload: RuntimePayload): string | undefined {
  const args = argumentsOf(payload)
  const path = namedPath(payload)
  if (!path) return undefined
  const oldString = textField(args, 'oldString', 'old_string')
  const newString = textField(args, 'newString', 'new_string')
  if (oldString !== undefined && newString !== undefined) return replacementDiff(path, oldString, newString)

  const oldText = textField(args, 'oldText', 'old_text')
  const newText = textField(args, 'newText', 'new_text')
  if (oldText !== undefined && newText !== undefined) return joinDiffs(fileTextDiff(path, oldText, newText))

  if (!Array.isArray(args.edits)) return undefined
  return joinDiffs(
    args.edits.flatMap((edit: unknown) => {
      if (!isRecord(edit)) return []
      const before = textField(edit, 'oldText', 'oldString', 'old_string')
      const after = textField(edit, 'newText', 'newString', 'new_string')
      if (before === undefined || after === undefined) return []
      return fileTextDiff(path, before, after)?.trimEnd() ?? []
    }),
  )
}

/** Returns a diff that replaces one passage by another. */
function replacementDiff(path: string, oldText: string, newText: string): string {
  const [oldLines, newLines] = [splitLines(oldText), splitLines(newText)]
  const lines = [
    ...fileDiffHeader(path),
    hunkHeader(1, oldLines.length, 1, newLines.length),
    ...oldLines.map((line) => `-${line}`),
    ...newLines.map((line) => `+${line}`),
  ]
  return `${lines.join('\n')}\n`
}

/** Returns the first field that is a text. Empty texts count, because an edit may insert or delete. */
function textField(fields: Fields, ...keys: string[]): string | undefined {
  return keys.map((key) => fields[key]).find((value) => typeof value === 'string')
}

function joinDiffs(diffs: string | readonly string[] | undefined): string | undefined {
  const list = typeof diffs === 'string' ? [diffs] : (diffs ?? [])
  return list.length > 0 ? `${list.join('\n')}\n` : undefined
}
