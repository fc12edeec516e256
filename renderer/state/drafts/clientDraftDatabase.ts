import type { DraftContent } from './draftContent.ts'
import type { DraftCheckpoint } from './draftRecord.ts'

/* The database that keeps copies of attached files, and every send until its host has accepted it. */

export type ClientDraftAsset = { path: string; name: string; mimeType: string; blob: Blob }

/** A draft that could not be written, kept so that the user can restore it. */
export type FailedLocalCheckpoint = {
  formatVersion: 1
  id: string
  draftId: string
  revision: number
  /** JSON text of the kind of owner and its id. */
  scope: string
  target: 'local-checkpoint'
  fingerprint: string
  state: 'failed'
  content: { checkpoint: DraftCheckpoint; recoveryContent: DraftContent }
  assets: string[]
}

export type SubmissionWriter = (record: FailedLocalCheckpoint) => void

export interface ClientDraftDatabase {
  /** Counts this window among those whose drafts refer to files. */
  registerWindow: () => void
  /** Runs on every page hide; returns the end of that. */
  onWindowHide: (listener: () => void) => () => void
  /** No other window is inside its own callback meanwhile. Fails as the callback failed, but keeps what was put. */
  withWriteLock: (write: (putSubmission: SubmissionWriter) => void) => Promise<void>
  discardSubmission: (submissionId: string) => Promise<unknown>

  /** Tells which files are in use; none while that can't be said. */
  setAssetReferenceSource: (source: () => ReadonlySet<string> | undefined) => void
  /** Stops deletions under way that may hit one of the files. */
  abortAssetWrites: (paths: readonly string[]) => void
  /** Deletes the files unless something still uses them. */
  reclaimAssets: (paths: readonly string[]) => void
  /** Keeps a file until the answer is called. */
  retainAsset: (path: string) => () => void
  /** `saved` fails when the file could not be kept. */
  stageAsset: (
    content: Blob | (() => Promise<Blob>),
    name: string,
    path?: string,
  ) => { path: string; saved: Promise<unknown> }
  /** Settles with a file that is on its way into the database; none for all others. */
  savingAsset: (path: string) => Promise<unknown> | undefined
  readAsset: (path: string) => Promise<ClientDraftAsset>
}

export const CLIENT_DRAFT_ASSET_PREFIX = 'quorvane-draft-asset:'

/** Whether a path names a copy in that database instead of a file on some machine. */
export function isClientDraftAssetPath(path: string): boolean {
  return path.startsWith(CLIENT_DRAFT_ASSET_PREFIX)
}
