import * as z from 'zod'
import { create } from 'zustand'
import { DiffSideSchema, PrReviewDecisionSchema } from '../../../../contracts/records/git/pullRequest.ts'
import { readStoredJson, writeStoredJson } from '../../../../contracts/settings/storedValues.ts'

const STORAGE_KEY = 'quorvane-pr-draft-comments-v1'

const DraftSchema = z.object({
  id: z.string(),
  path: z.string(),
  side: DiffSideSchema,
  line: z.int(),
  body: z.string(),
  headSha: z.string(),
})

/** A comment on a line that will be sent with the review. It belongs to the commit that it was written on. */
export type PrDraftComment = z.infer<typeof DraftSchema>

const SentReviewSchema = z.object({
  decision: PrReviewDecisionSchema,
  body: z.string(),
  drafts: z.array(DraftSchema).readonly(),
  /**
   * The reviews that existed before this one was sent. If the forge's answer is lost, only a review that
   * isn't in this list can be the sent one.
   */
  earlier: z.array(z.object({ id: z.string() })).readonly(),
})

/** A review as it was sent. Stored, because the page may be closed before the answer arrives. */
export type SentReview = z.infer<typeof SentReviewSchema>

const StoredSchema = z
  .object({
    drafts: z.record(z.string(), z.array(DraftSchema)).catch({}),
    bodies: z.record(z.string(), z.string()).catch({}),
    sent: z.record(z.string(), SentReviewSchema).catch({}),
  })
  .catch({ drafts: {}, bodies: {}, sent: {} })

/** All fields are keyed by draft key, which identifies a pull request. */
type Stored = {
  drafts: Readonly<Record<string, readonly PrDraftComment[]>>
  /** The texts of the reviews as a whole, as opposed to their comments on lines. */
  bodies: Readonly<Record<string, string>>
  /** Reviews that were sent, but not confirmed yet. */
  sent: Readonly<Record<string, SentReview>>
}

type DraftCommentState = Stored & {
  /**
   * Reviews that are being sent. If the user closes and reopens the form in the meantime, it must not send
   * the same review again.
   */
  sending: ReadonlySet<string>
  setSending: (draftKey: string, isSending: boolean) => void
  setBody: (draftKey: string, body: string) => void
  setSent: (draftKey: string, review: SentReview | undefined) => void
  add: (draftKey: string, draft: Omit<PrDraftComment, 'id'>) => void
  update: (draftKey: string, id: string, body: string) => void
  remove: (draftKey: string, id: string) => void
  /**
   * Removes the comments that were sent, except for those that the user has changed while the review was
   * being sent.
   */
  removeSent: (draftKey: string, sent: readonly PrDraftComment[]) => void
  removeOutdated: (draftKey: string, headSha: string) => void
}

/** The user's unsent comments. They survive a reload and are shared between windows. */
export const usePrDraftCommentStore = create<DraftCommentState>()((set, get) => {
  function keep(part: Partial<Stored>): void {
    set(part)
    const { drafts, bodies, sent } = get()
    writeStoredJson(STORAGE_KEY, { drafts, bodies, sent })
  }
  function change(draftKey: string, next: (drafts: readonly PrDraftComment[]) => PrDraftComment[]): void {
    const { [draftKey]: held = [], ...others } = get().drafts
    const changed = next(held)
    keep({ drafts: changed.length > 0 ? { ...others, [draftKey]: changed } : others })
  }
  globalThis.addEventListener?.('storage', ({ key }) => key === STORAGE_KEY && set(readStored()))
  return {
    ...readStored(),
    sending: new Set(),
    setSending(draftKey, isSending) {
      const sending = new Set(get().sending)
      if (isSending) sending.add(draftKey)
      else sending.delete(draftKey)
      set({ sending })
    },
    setBody(draftKey, body) {
      const { [draftKey]: _, ...others } = get().bodies
      keep({ bodies: body ? { ...others, [draftKey]: body } : others })
    },
    setSent(draftKey, review) {
      const { [draftKey]: _, ...others } = get().sent
      keep({ sent: review ? { ...others, [draftKey]: review } : others })
    },
    add: (draftKey, draft) => change(draftKey, (held) => [...held, { ...draft, id: crypto.randomUUID() }]),
    update: (draftKey, id, body) =>
      change(draftKey, (held) => held.map((draft) => (draft.id === id ? { ...draft, body } : draft))),
    remove: (draftKey, id) => change(draftKey, (held) => held.filter((draft) => draft.id !== id)),
    removeSent: (draftKey, sent) =>
      change(draftKey, (held) =>
        held.filter(({ id, body }) => !sent.some((one) => one.id === id && one.body === body)),
      ),
    removeOutdated: (draftKey, headSha) =>
      change(draftKey, (held) => held.filter((draft) => draft.headSha === headSha)),
  }
})

const NO_DRAFTS: readonly PrDraftComment[] = []

export const usePrDraftComments = (draftKey: string): readonly PrDraftComment[] =>
  usePrDraftCommentStore((state) => state.drafts[draftKey] ?? NO_DRAFTS)

function readStored(): Stored {
  return StoredSchema.parse(readStoredJson(STORAGE_KEY) ?? {})
}
