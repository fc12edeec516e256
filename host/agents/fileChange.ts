import type { ToolCallContent } from '@agentclientprotocol/sdk/unstable'
import { lineDiff } from '../../renderer/contracts/helpers/lineDiff.ts'
import { splitLines, unifiedDiffHunks } from '../../renderer/contracts/helpers/unifiedDiff.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import type { RuntimePayload } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ToolCallState } from './toolPayload.ts'

type Diff = Extract<ToolCallContent, { type: 'diff' }>
type Change = {
  path: string | undefined
  /** A file that is both moved and changed counts as an update. */
  kind: 'create' | 'update' | 'delete' | 'move'
  diff: string
}

/** Describes what a call does to files: the text of a new file, or the changed lines of existing ones. */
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
  const changes =
    patchedFiles(call) ??
    (given ? [{ path, kind: 'update' as const, diff: given }] : changesOf(diffs, locations ?? []))
  const [first] = changes
  if (!first) return { path, changeKind: 'edit', args: rawInput }
  const told = { path: first.path ?? path, changes, ...countLines(changes) }
  const fileCount = new Set(changes.map((change) => change.path)).size
  if (fileCount > 1) return { ...told, changeKind: 'edit', fileCount }
  if (first.kind === 'move') return { path: told.path, changeKind: 'move' }
  return { ...told, changeKind: first.kind === 'delete' ? 'delete' : 'edit' }
}

function createdText(call: ToolCallState, diffs: readonly Diff[]): string | undefined {
  const [diff] = diffs
  if (diff) return diffs.length === 1 && kindOf(diff) === 'create' ? diff.newText : undefined
  const [file, ...others] = patchedFiles(call) ?? []
  if (file?.kind === 'create' && others.length === 0) {
    return linesOf([file], '+')
      .map((line) => `${line.slice(1)}\n`)
      .join('')
  }
  const isNew =
    valueAtPath(call.rawOutput, ['metadata', 'exists']) === false || /^@@ -0,0 /m.test(givenDiff(call) ?? '')
  return isNew ? textIn(call.rawInput, 'content') : undefined
}

/**
 * Returns the kind of a change. Codex reports the kind itself, but reports a moved file as an update. Such an
 * update has no text.
 */
function kindOf({ oldText, newText, _meta }: Diff): Change['kind'] {
  const told = valueAtPath(_meta, ['kind'])
  if (told === 'delete') return 'delete'
  if (told === 'update') return oldText || newText ? 'update' : 'move'
  return oldText ? 'update' : 'create'
}

/**
 * Returns the files that a patch by OpenCode changes. The call has one diff for all files together, so this
 * uses OpenCode's separate list, which has a diff for each file.
 */
function patchedFiles({ rawInput, rawOutput }: ToolCallState): Change[] | undefined {
  const files = valueAtPath(rawOutput, ['metadata', 'files']) ?? valueAtPath(rawInput, ['files'])
  if (!Array.isArray(files) || files.length === 0) return undefined
  const changes = files.flatMap((file: unknown): Change[] => {
    const [path, diff] = [textIn(file, 'movePath', 'filePath'), textIn(file, 'patch')]
    if (path === undefined || diff === undefined) return []
    const type = textIn(file, 'type')
    const kind = type === 'add' ? 'create' : type === 'delete' ? 'delete' : 'update'
    return [{ path, kind: type === 'move' && !/^@@ /m.test(diff) ? 'move' : kind, diff }]
  })
  return changes.length === files.length ? changes : undefined
}

/** The agent's own diff. It has line numbers and surrounding lines, which the call's `content` may lack. */
function givenDiff({ rawInput, rawOutput }: ToolCallState): string | undefined {
  const diff = valueAtPath(rawOutput, ['metadata', 'diff']) ?? valueAtPath(rawInput, ['diff'])
  return typeof diff === 'string' && /^@@ -\d/m.test(diff) ? diff : undefined
}

/** Converts diffs into changes. Agents send whole files, or each changed passage separately. */
function changesOf(diffs: readonly Diff[], locations: NonNullable<ToolCallState['locations']>): Change[] {
  const files = new Map<string, Diff[]>()
  for (const diff of diffs) files.set(diff.path, [...(files.get(diff.path) ?? []), diff])
  return [...files].map(([path, passages]) => {
    const places = locations.filter((location) => location.path === path)
    let linesAddedBefore = 0
    let nextLine = 1
    const hunks = passages.flatMap(({ oldText, newText }, index) => {
      const [oldLines, newLines] = [splitLines(oldText ?? ''), splitLines(newText)]
      const operations = lineDiff(oldLines, newLines)
      const isPassage = operations.findIndex(({ kind }) => kind !== 'equal') <= LINES_AROUND
      const line = (places.length === passages.length && isPassage && places[index]?.line) || nextLine
      const firstLine = { old: Math.max(1, line - linesAddedBefore), new: line }
      linesAddedBefore += newLines.length - oldLines.length
      // Codex sends no line numbers. Give each passage a different one, because otherwise only the last would
      // be shown.
      nextLine = line + newLines.length + 1
      return unifiedDiffHunks(operations, firstLine)
    })
    return { path, kind: kindOf(passages[0]!), diff: hunks.join('\n') }
  })
}

/**
 * Agents put at most this many unchanged lines before a changed passage. If there are more, the text is a
 * whole file.
 */
const LINES_AROUND = 3

const countLines = (changes: readonly Change[]) => ({
  linesAdded: linesOf(changes, '+').length,
  linesRemoved: linesOf(changes, '-').length,
})

const linesOf = (changes: readonly Change[], sign: '+' | '-'): string[] =>
  changes
    .flatMap(({ diff }) => diff.slice(diff.search(/^@@ /m)).split('\n'))
    .filter((line) => line.startsWith(sign))

function textIn(fields: unknown, ...names: string[]): string | undefined {
  return names
    .map((name) => valueAtPath(fields, [name]))
    .find((value): value is string => typeof value === 'string')
}
