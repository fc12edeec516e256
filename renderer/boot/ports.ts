import { notBuiltPort } from '../contracts/notBuilt.ts'
import type { DraftContent } from '../state/drafts/draftContent.ts'

/** One attempt to send something, kept until its host has accepted it. */
export interface ClientSubmission {
  id: string
  state: 'prepared' | 'dispatching' | 'staged' | 'accepted' | 'uncertain' | 'failed'
  /** JSON text of the draft's kind and its owner's id. */
  scope: string
  /** JSON text that names a host and what is there, or "local-checkpoint" for a draft that was set aside. */
  target: string
}

/** The part of the draft database that start-up settles. */
export interface ClientSubmissions {
  acceptStagedClientSubmissions: () => Promise<unknown>
  listAcceptedClientSubmissions: () => Promise<readonly ClientSubmission[]>
  /** Calls back when the stored draft is still what was sent, and was removed. */
  retireAcceptedClientSubmission: (id: string, onDraftRemoved: () => void) => Promise<unknown>
  listClientSubmissions: () => Promise<readonly ClientSubmission[]>
  discardClientSubmission: (id: string) => Promise<unknown>
  /** Whether a host may have started the thread: such a record is never thrown away. */
  isPendingLaunchSubmission: (submission: ClientSubmission) => boolean
  submissionMatchesDraftContent: (submission: ClientSubmission, draft: DraftContent | undefined) => boolean
  reclaimAllClientDraftAssets: () => Promise<unknown>
}

/** Filled by the folder that keeps sends. Until then drafts are recovered, and there are no sends to settle. */
export const ports: { submissions: ClientSubmissions | null } = {
  submissions: notBuiltPort('stored sends', null),
}
