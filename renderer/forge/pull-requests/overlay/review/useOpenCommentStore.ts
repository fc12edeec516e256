import * as z from 'zod'
import { create } from 'zustand'
import { DiffSideSchema } from '../../../../contracts/records/git/pullRequest.ts'
import { keepTyped } from '../../../../state/persistence/keepInSession.ts'
import type { PrDraftComment } from './usePrDraftCommentStore.ts'

const OpenCommentSchema = z.object({
  /** Of the comment that is being changed, or a new one. */
  id: z.string(),
  path: z.string(),
  side: DiffSideSchema,
  line: z.int(),
  headSha: z.string(),
  /** Of the file's change that the line belongs to. */
  fingerprint: z.string(),
})

/** A comment that is being written, and not part of the review yet. */
export type OpenComment = z.infer<typeof OpenCommentSchema>

const KeptSchema = z.object({
  open: z.record(z.string(), z.array(OpenCommentSchema)),
  texts: z.record(z.string(), z.string()),
})

type OpenCommentState = {
  /** By draft key. */
  open: Readonly<Record<string, readonly OpenComment[]>>
  /** By id. Apart, since whoever places the forms must not do it again with each key press. */
  texts: Readonly<Record<string, string>>
  begin: (draftKey: string, comment: OpenComment, text?: string) => void
  type: (id: string, text: string) => void
  end: (draftKey: string, id: string) => void
  /** Forms that were opened and left empty. */
  endEmpty: (draftKey: string, path: string) => void
}

/** Files are folded and tabs changed over a form. It must be there again with its text, also after a reload. */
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

/** A comment that was changed while its review was on the way stays: the forge has the earlier text. */
export function endUnchanged(draftKey: string, sent: readonly PrDraftComment[]): void {
  const { texts, end } = useOpenCommentStore.getState()
  for (const { id, body } of sent) if (texts[id]?.trim() === body) end(draftKey, id)
}
