import { notBuiltSlice } from '../app/slice.ts'
import type { ComposerSeed, ComposerSeedOptions } from './composerSeed.ts'
import type { DraftAttachment, DraftContent } from './draftContent.ts'

/** Where a project's next thread will work. */
export type DraftWorktreeSelection = {
  branch?: string
  baseBranch?: string
  isWorktree: boolean
  worktreePath?: string
}

export type DraftsState = {
  /** The live copies; the composer draft store persists them. Keyed by project, and by thread. */
  draftContents: Record<string, DraftContent>
  threadDraftContents: Record<string, DraftContent>
  pendingDraftWorktreeSelections: Record<string, DraftWorktreeSelection>
  pendingComposerSeeds: Record<string, ComposerSeed>
  /** Asks a mounted composer to drop what it shows. */
  draftContentDiscardRequests: Record<string, true>
}

export type DraftsSlice = DraftsState & {
  saveDraftContent: (projectId: string, content: DraftContent) => void
  clearDraftContent: (projectId: string) => void
  discardDraftContent: (projectId: string) => void
  /** Takes the request, if there is one, and says whether there was. */
  consumeDraftContentDiscard: (projectId: string) => boolean
  saveThreadDraftContent: (threadId: string, content: DraftContent) => void
  clearThreadDraftContent: (threadId: string) => void
  reloadThreadDraftContent: (threadId: string) => void
  appendThreadDraftAttachments: (threadId: string, attachments: DraftAttachment[]) => void
  setPendingDraftWorktreeSelection: (projectId: string, selection: DraftWorktreeSelection) => void
  clearPendingDraftWorktreeSelection: (projectId: string) => void
  setComposerSeed: (projectId: string, text: string, options?: ComposerSeedOptions) => void
  clearComposerSeed: (projectId: string) => void
}

export const createDraftsSlice = notBuiltSlice<DraftsSlice>('drafts slice', () => ({
  draftContents: {},
  threadDraftContents: {},
  pendingDraftWorktreeSelections: {},
  pendingComposerSeeds: {},
  draftContentDiscardRequests: {},
}))
