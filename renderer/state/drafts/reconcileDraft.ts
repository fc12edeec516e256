import { emptyDraft, isEmptyDraft } from './draftContent.ts'
import { type ComposerDraftRecord, isSameDraft } from './draftRecord.ts'

export class DraftConflictError extends Error {
  override name = 'DraftConflictError'

  constructor() {
    super('Composer draft changed in another window.')
  }
}

/**
 * Merges this window's change of a draft (`pending`) with what another window has stored since. `base` is the
 * draft as this window last saw it. It is a conflict only if both windows have written new texts that differ.
 * If the stored draft is gone, the other window has sent or cleared it: its text must not come back, but this
 * window may still write something new.
 *
 * A record is null if there is no draft. If `pending` is null, this window removes the draft.
 */
export function reconcileDraft(
  base: ComposerDraftRecord | null,
  stored: ComposerDraftRecord | null,
  pending: ComposerDraftRecord | null,
  newId: () => string,
): ComposerDraftRecord | null {
  const seen = base?.content ?? emptyDraft
  const theirs = stored?.content ?? emptyDraft
  const ours = pending?.content ?? emptyDraft
  const isOursNew = !isSameDraft(ours, seen) && !isEmptyDraft(ours)
  const isTheirsNew = !isSameDraft(theirs, seen) && !isEmptyDraft(theirs)
  if (isOursNew && isTheirsNew && !isSameDraft(ours, theirs)) throw new DraftConflictError()

  const keepsTheirs = isSameDraft(ours, theirs) || (!isOursNew && (isTheirsNew || !isEmptyDraft(ours)))
  const isOurSelectionNew = JSON.stringify(pending?.selection) !== JSON.stringify(base?.selection)
  if (stored && keepsTheirs && !isOurSelectionNew) return stored
  const selection = isOurSelectionNew || !stored ? pending?.selection : stored.selection
  const content = keepsTheirs ? theirs : ours
  const latest = pending ?? stored
  if (!latest || (isEmptyDraft(content) && !selection)) return null

  const { selection: _selection, contentRevision: _revision, ...record } = latest
  const joined = { ...record, content, ...(selection && { selection }) }
  // Drafts with different texts must never share an id, or sending one would also remove the other.
  if (!stored) return { ...joined, draftId: record.draftId === base?.draftId ? newId() : record.draftId }
  const revision = Math.max(record.revision, stored.revision + 1)
  if (!keepsTheirs) return record.draftId === stored.draftId ? { ...joined, revision } : joined
  const { draftId, contentRevision = stored.revision } = stored
  return { ...joined, draftId, revision, contentRevision }
}
