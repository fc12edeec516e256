import * as z from 'zod'
import { create } from 'zustand'
import { DiffSideSchema } from '../../../../contracts/records/git/pullRequest.ts'
import { keepTyped } from '../../../../state/persistence/keepInSession.ts'
import type { PrDraftComment } from './usePrDraftCommentStore.ts'

const OpenCommentSchema = z.object({
  /** The id of the draft comment that is being edited, or a new one. */
  id: z.string(),
  path: z.string(),
  side: DiffSideSchema,
  line: z.int(),
  headSha: z.string(),
  /** The fingerprint of the file's change that the line belongs to. */
  fingerprint: z.string(),
})

/** A comment whose form is open. The text in the form isn't part of the review yet. */
export type OpenComment = z.infer<typeof OpenCommentSchema>

const KeptSchema = z.object({
  open: z.record(z.string(), z.array(OpenCommentSchema)),
  texts: z.record(z.string(), z.string()),
})

type OpenCommentState = {
  /** The open forms of each pull request, by its draft key. */
  open: Readonly<Record<string, readonly OpenComment[]>>
  /**
   * The typed texts by comment id. They aren't part of `open`, because each key press would then assign all
   * forms to the diff's lines again.
   */
  texts: Readonly<Record<string, string>>
  begin: (draftKey: string, comment: OpenComment, text?: string) => void
  type: (id: string, text: string) => void
  end: (draftKey: string, id: string) => void
  /** Closes the comment forms of a file that contain no text. */
  endEmpty: (draftKey: string, path: string) => void
}

/** The open comment forms. They survive when a file is collapsed, the tab changes or the page reloads. */
export const useOpenCommentStore = create<OpenCommentState>()((set, get) => {
  function keepOnly(draftKey: string, isKept: (comment: OpenComment) => boolean): void {
    const { open, texts } = get()
    const { [draftKey]: held = [], ...others } = open
    const kept = held.filter(isKept)
    if (kept.length === held.length) return
    const ended = new Set(held.filter((comment) => !isKept(comment)).map(({ id }) => id))
    set({
      open: kept.length > 0 ? { ...others, [draftKey]: kept } : others,
      texts: Object.fromEntries(Object.entries(texts).filter(([id]) => !ended.has(id))),
    })
  }
  return {
    open: {},
    texts: {},
    begin(draftKey, comment, text = '') {
      const { open, texts } = get()
      const held = open[draftKey] ?? []
      if (held.some(({ id }) => id === comment.id)) return
      set({ open: { ...open, [draftKey]: [...held, comment] }, texts: { ...texts, [comment.id]: text } })
    },
    type: (id, text) => set(({ texts }) => ({ texts: { ...texts, [id]: text } })),
    end: (draftKey, id) => keepOnly(draftKey, (comment) => comment.id !== id),
    endEmpty: (draftKey, path) =>
      keepOnly(draftKey, (comment) => comment.path !== path || Boolean(get().texts[comment.id]?.trim())),
  }
})
keepTyped(useOpenCommentStore, 'quorvane-pr-open-comments', KeptSchema)

const NONE: readonly OpenComment[] = []

export const useOpenComments = (draftKey: string): readonly OpenComment[] =>
  useOpenCommentStore((state) => state.open[draftKey] ?? NONE)

/**
 * Closes the forms of comments that were sent. Keeps those with an edited text, because the forge has the
 * earlier one.
 */
export function closeUneditedComments(draftKey: string, sent: readonly PrDraftComment[]): void {
  const { texts, end } = useOpenCommentStore.getState()
  for (const { id, body } of sent) if (texts[id]?.trim() === body) end(draftKey, id)
}
