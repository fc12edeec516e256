import type { ToolCallContent } from '@agentclientprotocol/sdk/unstable'
import { lineDiff } from '../../renderer/contracts/helpers/lineDiff.ts'
import { splitLines, unifiedDiffHunks } from '../../renderer/contracts/helpers/unifiedDiff.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import type { RuntimePayload } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ToolCallState } from './toolPayload.ts'

type Diff = Extract<ToolCallContent, { type: 'diff' }>
type Change = { path: string | undefined; kind: 'create' | 'update'; diff: string }

/** What a call does to files: the text of a new one, or the changed lines of those there were. */
export function fileChange(call: ToolCallState): RuntimePayload {
  const { kind, content, locations, rawInput } = call
  const diffs = (content ?? []).filter((part) => part.type === 'diff')
  const path = diffs[0]?.path ?? locations?.[0]?.path ?? textIn(rawInput, 'file_path', 'filePath', 'path')
  if (kind === 'delete' || kind === 'move') return { path, changeKind: kind, args: rawInput }

  const created = createdText(call, diffs)
  if (created !== undefined) {
    const linesAdded = splitLines(created).length
    return { path, changeKind: 'create', args: { path, content: created }, linesAdded, linesRemoved: 0 }
  }
  const given = givenDiff(call)
  const changes = given ? [{ path, kind: 'update' as const, diff: given }] : changesOf(diffs, locations ?? [])
  if (changes.length === 0) return { path, changeKind: 'edit', args: rawInput }
  return { path, changeKind: 'edit', changes, ...countLines(changes) }
}

function createdText(call: ToolCallState, diffs: readonly Diff[]): string | undefined {
  const [diff] = diffs
  if (diff) return diffs.length === 1 && !diff.oldText ? diff.newText : undefined
  const isNew =
    valueAtPath(call.rawOutput, ['metadata', 'exists']) === false || /^@@ -0,0 /m.test(givenDiff(call) ?? '')
  return isNew ? textIn(call.rawInput, 'content') : undefined
}

/** A diff of the agent's own. It has lines around the change, and their numbers, where its content may have neither. */
function givenDiff({ rawInput, rawOutput }: ToolCallState): string | undefined {
  const diff = valueAtPath(rawOutput, ['metadata', 'diff']) ?? valueAtPath(rawInput, ['diff'])
  return typeof diff === 'string' && /^@@ -\d/m.test(diff) ? diff : undefined
}

/** Agents tell whole files, or each changed passage by itself. */
function changesOf(diffs: readonly Diff[], locations: NonNullable<ToolCallState['locations']>): Change[] {
  const files = new Map<string, Diff[]>()
  for (const diff of diffs) files.set(diff.path, [...(files.get(diff.path) ?? []), diff])
  return [...files].map(([path, passages]) => {
    const places = locations.filter((location) => location.path === path)
    let linesAddedBefore = 0
    const hunks = passages.flatMap(({ oldText, newText }, index) => {
      const [oldLines, newLines] = [splitLines(oldText ?? ''), splitLines(newText)]
      const operations = lineDiff(oldLines, newLines)
      const isPassage = operations.findIndex(({ kind }) => kind !== 'equal') <= LINES_AROUND
      const line = (places.length === passages.length && isPassage && places[index]?.line) || 1
      const firstLine = { old: Math.max(1, line - linesAddedBefore), new: line }
      linesAddedBefore += newLines.length - oldLines.length
      return unifiedDiffHunks(operations, firstLine)
    })
    return { path, kind: passages[0]?.oldText ? 'update' : 'create', diff: hunks.join('\n') }
  })
}

/** A passage comes with so many unchanged lines at most; whatever begins with more is a whole file. */
const LINES_AROUND = 3

function countLines(changes: readonly Change[]): { linesAdded: number; linesRemoved: number } {
  const lines = changes.flatMap(({ diff }) => diff.slice(diff.search(/^@@ /m)).split('\n'))
  return {
    linesAdded: lines.filter((line) => line.startsWith('+')).length,
    linesRemoved: lines.filter((line) => line.startsWith('-')).length,
  }
}

function textIn(fields: unknown, ...names: string[]): string | undefined {
  return names
    .map((name) => valueAtPath(fields, [name]))
    .find((value): value is string => typeof value === 'string')
}
