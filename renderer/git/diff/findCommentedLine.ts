import type { CommentedLine } from './useTypedCommentStore.ts'

/**
 * Returns the current number of the line that a comment was started on, or undefined if no line has its text
 * any more.
 */
export function findCommentedLine(
  { lineNumber, lineText }: CommentedLine,
  lineCount: number,
  textAt: (lineNumber: number) => string | undefined,
): number | undefined {
  if (!lineText) return lineNumber
  for (let distance = 0; distance <= lineCount; distance++) {
    const near = [lineNumber + distance, lineNumber - distance].find((line) => textAt(line) === lineText)
    if (near !== undefined) return near
  }
  return undefined
}
