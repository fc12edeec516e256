import { untilIdle } from '../../runtime/values/untilIdle.ts'
import type { DiffFile } from '@git-diff-view/react'
import type { DiffBuildItem } from './buildDiffFile.ts'
import { buildDiffFiles, createDiffFile } from './diffBuildClient.ts'
import { MAX_CONTENT_LENGTH, MAX_DIFF_LENGTH } from './diffLimits.ts'
import { splitDiffText } from './splitDiffText.ts'

export type DiffSource = { diff: string; oldContent?: string | undefined; newContent?: string | undefined }

/** The lines of a diff, or why there are none. */
export type ReviewDiff =
  | { kind: 'lines'; model: DiffFile }
  | { kind: 'none' | 'binary' | 'tooLong' | 'onlyHeader' | 'onlyLineEnds' | 'unreadable' }

const LONGEST_BREATH_MS = 150

let lastBuild: Promise<unknown> = Promise.resolve()

/**
 * Builds diffs one at a time, with a pause in between. If several waited for the worker, they would exceed
 * its timeout. Without a worker, a screen of diffs would block this thread in one long task.
 */
export function buildReviewDiff(
  filePath: string,
  source: DiffSource,
  signal: AbortSignal,
): Promise<ReviewDiff> {
  const built = lastBuild.then(() => {
    signal.throwIfAborted()
    return build(filePath, source)
  })
  lastBuild = built.then(untilDrawn, () => undefined)
  return built
}

/** Lets the browser draw the previous diff first. Otherwise several would be drawn in one long task. */
const untilDrawn = () => untilIdle(LONGEST_BREATH_MS)

async function build(filePath: string, { diff, oldContent, newContent }: DiffSource): Promise<ReviewDiff> {
  if (!/\S/.test(diff)) return { kind: 'none' }
  if (!/^@@/m.test(diff)) return { kind: /^Binary files /m.test(diff) ? 'binary' : 'onlyHeader' }
  if (diff.length > MAX_DIFF_LENGTH) return { kind: 'tooLong' }
  if (hasSameLines(diff)) return { kind: 'onlyLineEnds' }

  // Git shows a file that was replaced by a symbolic link as two diffs. The last one has the new state.
  const { displayPath: _path, ...piece } = splitDiffText(diff, filePath).at(-1)!
  const item = { ...piece, key: filePath, fileLang: filePath.slice(filePath.lastIndexOf('.') + 1) }
  const contents = { oldContent: withLineFeeds(oldContent), newContent: withLineFeeds(newContent) }
  const length = Math.max(contents.oldContent.length, contents.newContent.length)
  const isUsable = length > 0 && length <= MAX_CONTENT_LENGTH && holdLinesOf(piece.diff, contents)
  const attempts: DiffBuildItem[] = isUsable ? [{ ...item, ...contents }, item] : [item]
  for (const attempt of attempts) {
    const [result] = await buildDiffFiles([attempt])
    if (result?.bundle) return { kind: 'lines', model: createDiffFile(result.data, result.bundle) }
  }
  return { kind: 'unreadable' }
}

/** Whether only line endings differ. The diff view ignores them, and would show nothing. */
function hasSameLines(diff: string): boolean {
  // Join "\ No newline at end of file" to the line above it, so that a missing final line break counts as a
  // difference.
  const hunks = diff.slice(diff.search(/^@@/m)).replaceAll('\n\\ ', '\\')
  const lines = hunks.replaceAll('\r\n', '\n').split('\n')
  const without = (sign: string) =>
    lines.flatMap((line) => (line.startsWith(sign) ? [] : line.slice(1))).join('\n')
  return without('+') === without('-')
}

/** Normalizes line endings, because those in the diff were normalized, too. */
const withLineFeeds = (text = '') => text.replaceAll('\r\n', '\n')

/**
 * Whether the file's contents match the diff. The diff view takes its text from the contents, but these
 * differ from the diff if git filters the file, or if the file was changed after the diff was read.
 */
function holdLinesOf(diff: string, contents: { oldContent: string; newContent: string }): boolean {
  const [oldLines, newLines] = [contents.oldContent.split('\n'), contents.newContent.split('\n')]
  let [oldIndex, newIndex] = [0, 0]
  const hunksAt = diff.search(/^@@/m)
  return diff
    .slice(hunksAt)
    .replace(/\n$/, '')
    .split('\n')
    .every((line) => {
      const start = /^@@ -(\d+)(?:,\d+)? \+(\d+)/.exec(line)
      if (start) [oldIndex, newIndex] = [Number(start[1]) - 1, Number(start[2]) - 1]
      if (start || line.startsWith('\\')) return true
      const text = line.slice(1)
      const isInOld = line.startsWith('+') || oldLines[oldIndex++] === text
      const isInNew = line.startsWith('-') || newLines[newIndex++] === text
      return isInOld && isInNew
    })
}
