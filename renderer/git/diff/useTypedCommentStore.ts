import * as z from 'zod'
import { create } from 'zustand'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { dropKey, setKey } from '../../state/app/recordKeys.ts'
import { keepTyped } from '../../state/persistence/keepInSession.ts'

/** The line that a comment for the agent belongs to. */
export type CommentedLine = Omit<Extract<PromptSegment, { kind: 'diff_comment' }>, 'kind' | 'body'>

const KeptSchema = z.object({ comments: z.record(z.string(), z.string()) })
type TypedComments = z.infer<typeof KeptSchema> & {
  lastWritten?: { storeKey: string; line: CommentedLine }
}

/**
 * Returns the key of a comment. Leaves out `staged`, so that the comment survives when its file is staged.
 * Includes the line's text, because another line may have the same number by now.
 */
const keyOf = (storeKey: string, { path, side, lineNumber, lineText }: CommentedLine) =>
  JSON.stringify([storeKey, path, side, lineNumber, ...(lineText ? [lineText] : [])])

/**
 * Comments that aren't part of a prompt yet. They survive when the panel follows another thread or a diff is
 * closed.
 */
const useTypedCommentStore = create<TypedComments>()(() => ({ comments: {} }))
keepTyped(useTypedCommentStore, 'quorvane-diff-comments', KeptSchema)

/** `storeKey` identifies the checkout under review. */
export function keepTypedComment(storeKey: string, line: CommentedLine, text: string): void {
  const key = keyOf(storeKey, line)
  useTypedCommentStore.setState(({ comments }) => ({
    comments: text.trim() ? setKey(comments, key, text) : dropKey(comments, key),
    lastWritten: { storeKey, line },
  }))
}

/** Calls back whenever a comment changes and has text. Returns the function that unsubscribes. */
export const watchTypedComments = (
  onWritten: (storeKey: string, line: CommentedLine) => void,
): (() => void) =>
  useTypedCommentStore.subscribe(({ comments, lastWritten }) => {
    if (!lastWritten) return
    const { storeKey, line } = lastWritten
    if (comments[keyOf(storeKey, line)] !== undefined) onWritten(storeKey, line)
  })

/** The current text of a comment, whichever view it is typed in. */
export const useTypedComment = (storeKey: string, line: CommentedLine): string | undefined =>
  useTypedCommentStore(({ comments }) => comments[keyOf(storeKey, line)])

export const readTypedComment = (storeKey: string, line: CommentedLine): string | undefined =>
  useTypedCommentStore.getState().comments[keyOf(storeKey, line)]

export const listTypedComments = (
  storeKey: string,
  { path, staged }: Pick<CommentedLine, 'path' | 'staged'>,
): CommentedLine[] =>
  listCommentsIn(storeKey).flatMap((line) => (line.path === path ? { ...line, staged } : []))

export function listCommentsIn(storeKey: string): CommentedLine[] {
  return Object.keys(useTypedCommentStore.getState().comments).flatMap((key) => {
    const [checkout, path, side, lineNumber, lineText] = JSON.parse(key) as [
      string,
      string,
      CommentedLine['side'],
      number,
      string?,
    ]
    return checkout === storeKey ? { path, staged: false, side, lineNumber, lineText } : []
  })
}
