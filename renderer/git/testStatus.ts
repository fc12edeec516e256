/*
 * Builds git changes and statuses for tests, which pass only the fields they care about.
 */
import type { GitFileChange, GitStatusEntry } from '../contracts/records/git/gitStatus.ts'

export const testChange = (path: string, fields: Partial<GitFileChange> = {}): GitFileChange => ({
  path,
  status: 'M',
  staged: false,
  insertions: 1,
  deletions: 1,
  revision: `${path} 1`,
  ...fields,
})

/**
 * The totals aren't derived from `staged` or `unstaged`; they stay 0 unless passed.
 */
export const testStatus = (fields: Partial<GitStatusEntry> = {}): GitStatusEntry => ({
  isRepo: true,
  branch: 'main',
  tracking: 'origin/main',
  hasRemote: true,
  remoteInfo: null,
  ahead: 0,
  behind: 0,
  totalInsertions: 0,
  totalDeletions: 0,
  staged: [],
  unstaged: [],
  ...fields,
})
