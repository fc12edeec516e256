import type { DraftContent } from './draftContent.ts'
import type { DraftCheckpoint } from './draftRecord.ts'

/* The database that keeps copies of attached files, and every submission until its host has accepted it. */

export type ClientDraftAsset = { path: string; name: string; mimeType: string; blob: Blob }

/** A draft that could not be written, kept so that the user can restore it. */
export type FailedLocalCheckpoint = {
  formatVersion: 1
  id: string
  draftId: string
  revision: number
  /** Kind and id of the project or thread, as JSON text. */
  scope: string
  target: 'local-checkpoint'
  fingerprint: string
  state: 'failed'
  content: { checkpoint: DraftCheckpoint; recoveryContent: DraftContent }
  assets: string[]
}

export type SubmissionWriter = (record: FailedLocalCheckpoint) => void

export interface ClientDraftDatabase {
  /** Registers this window as open, so that other windows don't delete files that its drafts may need. */
  registerWindow: () => void
  /** Calls the listener when the page is being left or closed. Returns a function that stops this. */
  onWindowHide: (listener: () => void) => () => void
  /**
   * Runs the callback under a lock that all windows share. If it throws, this rejects with the same error,
   * but the submissions that were already passed to `putSubmission` are kept.
   */
  withWriteLock: (write: (putSubmission: SubmissionWriter) => void) => Promise<void>
  discardSubmission: (submissionId: string) => Promise<unknown>

  /**
   * Sets the function that lists the files that drafts still need. It returns undefined while that is
   * unknown, and no files are deleted then.
   */
  setAssetReferenceSource: (source: () => ReadonlySet<string> | undefined) => void
  /** Aborts running deletions of these files, because the files are needed again. */
  abortAssetWrites: (paths: readonly string[]) => void
  /** Deletes the files unless something still uses them. */
  reclaimAssets: (paths: readonly string[]) => void
  /** Prevents the deletion of a stored file until the returned function is called. */
  retainAsset: (path: string) => () => void
  /** Stores a copy of a file in this browser. `saved` rejects if that fails. */
  stageAsset: (
    content: Blob | (() => Promise<Blob>),
    name: string,
    path?: string,
  ) => { path: string; saved: Promise<unknown> }
  /**
   * Resolves when the file has been stored, and rejects if that has failed. Undefined if it is already
   * stored.
   */
  savingAsset: (path: string) => Promise<unknown> | undefined
  readAsset: (path: string) => Promise<ClientDraftAsset>
}

export const CLIENT_DRAFT_ASSET_PREFIX = 'quorvane-draft-asset:'

/** Whether a path names a copy in the browser's draft database instead of a file on some machine. */
export function isClientDraftAssetPath(path: string): boolean {
  return path.startsWith(CLIENT_DRAFT_ASSET_PREFIX)
}
