import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { DraftOwnerKind } from '../app/env.ts'
import { dropKey, setKey, setOrDrop } from '../app/recordKeys.ts'
import { type Slice, unchanged } from '../app/slice.ts'
import { type ComposerSeed, type ComposerSeedOptions, nextComposerSeed } from './composerSeed.ts'
import { type DraftAttachment, type DraftContent, emptyDraft } from './draftContent.ts'

/** The branch and worktree for a project's next thread. */
export type DraftWorktreeSelection = {
  branch?: string
  baseBranch?: string
  isWorktree: boolean
  worktreePath?: string
  /**
   * Set if a thread with a new worktree reached no host, so that its settings were put back into the draft.
   * The next attempt then creates a worktree, even if the default is now to create none.
   */
  isOfLaunch?: true
}

export type DraftsState = {
  /** The drafts as shown, keyed by project and by thread. The composer draft store persists them. */
  draftContents: Record<string, DraftContent>
  threadDraftContents: Record<string, DraftContent>
  pendingDraftWorktreeSelections: Record<string, DraftWorktreeSelection>
  pendingComposerSeeds: Record<string, ComposerSeed>
  /** Marks projects whose draft was discarded, until a composer for their next draft opens. */
  draftContentDiscardRequests: Record<string, true>
}

export type DraftsSlice = DraftsState & {
  saveDraftContent: (projectId: string, content: DraftContent) => void
  clearDraftContent: (projectId: string) => void
  discardDraftContent: (projectId: string) => void
  /** Adopts what another window has changed in the draft, unless this window has unwritten changes. */
  catchUpDraftContent: (kind: DraftOwnerKind, ownerId: string) => void
  /** Clears the request to discard the draft, and returns whether there was one. */
  consumeDraftContentDiscard: (projectId: string) => boolean
  saveThreadDraftContent: (threadId: string, content: DraftContent) => void
  clearThreadDraftContent: (threadId: string) => void
  reloadThreadDraftContent: (threadId: string) => void
  /** This and the next action add files that arrive after the draft's composer has closed. */
  appendDraftAttachments: (projectId: string, attachments: DraftAttachment[]) => void
  appendThreadDraftAttachments: (threadId: string, attachments: DraftAttachment[]) => void
  setPendingDraftWorktreeSelection: (projectId: string, selection: DraftWorktreeSelection) => void
  clearPendingDraftWorktreeSelection: (projectId: string) => void
  setComposerSeed: (projectId: string, text: string, options?: ComposerSeedOptions) => void
  clearComposerSeed: (projectId: string) => void
}

/**
 * Each action first passes the draft to the store that persists it. If that throws, the state here stays as
 * it is, so that the draft doesn't appear to be saved.
 */
export const createDraftsSlice: Slice<DraftsSlice> = (set, get, env) => ({
  draftContents: env.composerDrafts()?.load('project') ?? {},
  threadDraftContents: env.composerDrafts()?.load('thread') ?? {},
  pendingDraftWorktreeSelections: {},
  pendingComposerSeeds: {},
  draftContentDiscardRequests: {},

  saveDraftContent: (projectId, content) => {
    env.composerDrafts()?.save('project', projectId, content)
    set((state) => ({ draftContents: setKey(state.draftContents, projectId, content) }))
  },
  clearDraftContent: (projectId) => {
    env.composerDrafts()?.remove('project', projectId)
    set((state) => ({ draftContents: dropKey(state.draftContents, projectId) }))
  },
  discardDraftContent: (projectId) => {
    env.composerDrafts()?.remove('project', projectId, true)
    set((state) => ({
      draftContents: dropKey(state.draftContents, projectId),
      draftContentDiscardRequests: setKey(state.draftContentDiscardRequests, projectId, true),
    }))
  },
  catchUpDraftContent: (kind, ownerId) => {
    const drafts = env.composerDrafts()
    if (!drafts?.catchUp(kind, ownerId)) return
    const content = drafts.load(kind)[ownerId]
    const field = kind === 'project' ? 'draftContents' : 'threadDraftContents'
    if (isSameData(content, get()[field][ownerId])) return
    set((state) => ({ [field]: setOrDrop(state[field], ownerId, content) }))
  },
  consumeDraftContentDiscard: (projectId) => {
    const requests = get().draftContentDiscardRequests
    set({ draftContentDiscardRequests: dropKey(requests, projectId) })
    return requests[projectId] === true
  },

  saveThreadDraftContent: (threadId, content) => {
    env.composerDrafts()?.save('thread', threadId, content)
    set((state) => ({ threadDraftContents: setKey(state.threadDraftContents, threadId, content) }))
  },
  clearThreadDraftContent: (threadId) => {
    env.composerDrafts()?.remove('thread', threadId)
    set((state) => ({ threadDraftContents: dropKey(state.threadDraftContents, threadId) }))
  },
  reloadThreadDraftContent: (threadId) => {
    const drafts = env.composerDrafts()
    drafts?.refresh('thread', threadId)
    const content = drafts?.load('thread')[threadId]
    set((state) => ({ threadDraftContents: setOrDrop(state.threadDraftContents, threadId, content) }))
  },
  appendDraftAttachments: (projectId, added) =>
    get().saveDraftContent(projectId, withAttachments(get().draftContents[projectId], added)),
  appendThreadDraftAttachments: (threadId, added) =>
    get().saveThreadDraftContent(threadId, withAttachments(get().threadDraftContents[threadId], added)),

  setPendingDraftWorktreeSelection: (projectId, selection) =>
    set((state) => ({
      pendingDraftWorktreeSelections: setKey(state.pendingDraftWorktreeSelections, projectId, selection),
    })),
  clearPendingDraftWorktreeSelection: (projectId) =>
    set((state) => ({
      pendingDraftWorktreeSelections: dropKey(state.pendingDraftWorktreeSelections, projectId),
    })),
  setComposerSeed: (projectId, text, options) =>
    set(({ pendingComposerSeeds: seeds }) => {
      const seed = nextComposerSeed(seeds[projectId], text, options)
      return seed ? { pendingComposerSeeds: setKey(seeds, projectId, seed) } : unchanged
    }),
  clearComposerSeed: (projectId) =>
    set((state) => ({ pendingComposerSeeds: dropKey(state.pendingComposerSeeds, projectId) })),
})

const withAttachments = (
  { segments, attachments }: DraftContent = emptyDraft,
  added: readonly DraftAttachment[],
): DraftContent => ({ segments, attachments: [...attachments, ...added] })
