import type { CommentedLine } from './useTypedCommentStore.ts'

/** Where the line stands now that a comment was begun on. None when no line has its text any more. */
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
