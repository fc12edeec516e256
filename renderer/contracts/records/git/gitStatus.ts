import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'

export const GitFileChangeSchema = lazy(() =>
  z.object({
    path: nonEmpty,
    oldPath: text.optional(),
    /** The short status letter: `M`, `A`, `D`, `R`, or `?` for an untracked file. */
    status: nonEmpty,
    staged: flag,
    insertions: count,
    deletions: count,
    /** Differs whenever the file's diff may, which the line counts don't always tell. */
    revision: text.optional(),
    /** A submodule that only has new files. No commit here takes them, and they are in nobody's way. */
    hasOnlyNewFiles: flag.optional(),
    /** A submodule on the commit that it had, with changed files. No commit here takes them, but merges wait for them. */
    hasOnlyOwnChanges: flag.optional(),
    /** A repository in this one, such as a submodule. */
    isRepository: flag.optional(),
  }),
)
export type GitFileChange = z.infer<typeof GitFileChangeSchema>

export const isCommittable = ({ hasOnlyNewFiles, hasOnlyOwnChanges }: GitFileChange): boolean =>
  !hasOnlyNewFiles && !hasOnlyOwnChanges

/** Cloned into this one, and no submodule. It can be staged by itself, but then git takes a mere link. */
export const isOtherRepository = ({ status, isRepository }: GitFileChange): boolean =>
  status === '?' && isRepository === true

/** Whether a commit of everything takes it along. */
export const isTakenWithAll = (change: GitFileChange): boolean =>
  isCommittable(change) && !isOtherRepository(change)

export const GitRemoteInfoSchema = lazy(() =>
  z.looseObject({ url: text, platform: text, owner: text, repo: text }),
)
export type GitRemoteInfo = z.infer<typeof GitRemoteInfoSchema>

/** A `summary` lists the changed files without line counts of their own. */
export const GitStatusEntrySchema = lazy(() =>
  z.looseObject({
    detail: z.enum(['summary', 'full']).optional(),
    isRepo: flag,
    /** Moved or deleted, so that there is nothing to make a repository of either. */
    isFolderGone: flag.optional(),
    /** What lies in the repository beside the folder is not told of. */
    isPartOfRepository: flag.optional(),
    branch: text,
    headSha: text.optional(),
    tracking: text,
    hasRemote: flag,
    remoteInfo: GitRemoteInfoSchema.nullable(),
    /** What a push would bring. */
    ahead: count,
    behind: count,
    /** Commits were pushed all the same that the tracked branch lacks, such as to the user's fork, or that no branch tracks. */
    isPushedElsewhere: flag.optional(),
    totalInsertions: count,
    totalDeletions: count,
    mergeInProgress: flag.optional(),
    /** What began it. Nothing where changes that were put back have conflicts. */
    unfinishedCommand: z.enum(['merge', 'rebase', 'am', 'cherry-pick', 'revert']).optional().catch(undefined),
    mergeMessage: text.optional(),
    conflictFiles: z.array(GitFileChangeSchema).optional(),
    /** Says which files beside the folder keep a merge from being committed. */
    conflictsOutside: text.optional(),
    staged: z.array(GitFileChangeSchema),
    unstaged: z.array(GitFileChangeSchema),
    /** Commands in the repository's own settings that git may not start before the user has allowed them. */
    unallowedPrograms: z.array(text).optional(),
  }),
)
export type GitStatusEntry = z.infer<typeof GitStatusEntrySchema>

export const hasCommittable = ({ staged, unstaged }: Pick<GitStatusEntry, 'staged' | 'unstaged'>): boolean =>
  staged.length > 0 || unstaged.some(isTakenWithAll)

/** Whether there is anything that a merge or a switch of branches should wait for. */
export const hasUncommitted = ({ staged, unstaged }: Pick<GitStatusEntry, 'staged' | 'unstaged'>): boolean =>
  staged.length > 0 || unstaged.some((change) => !change.hasOnlyNewFiles && !isOtherRepository(change))

export const WorktreeInfoSchema = lazy(() =>
  z.looseObject({
    path: nonEmpty,
    branch: text,
    commit: text,
    isMain: flag,
    /** As in a status. Older hosts don't tell. */
    tracking: text.optional(),
  }),
)
export type WorktreeInfo = z.infer<typeof WorktreeInfoSchema>
export const WorktreeInfoListSchema = lazy(() => z.array(WorktreeInfoSchema))

export const BranchListSchema = lazy(() =>
  z.looseObject({
    current: text,
    defaultBranch: text,
    branches: z.array(
      z.looseObject({
        name: nonEmpty,
        current: flag,
        commit: text,
        isRemote: flag.optional(),
        remote: text.optional(),
      }),
    ),
  }),
)
export type BranchList = z.infer<typeof BranchListSchema>

/** What a host tells about a thread's folder without listing files. */
export const GitSummarySchema = lazy(() =>
  z.object({
    isRepo: flag,
    branch: text,
    ahead: count,
    behind: count,
    totalInsertions: count,
    totalDeletions: count,
  }),
)
export type GitSummary = z.infer<typeof GitSummarySchema>

/** The remote that a branch tracks. A status tells it only for the branch that is checked out. */
export function trackedRemoteOfBranch(
  status: Pick<GitStatusEntry, 'branch' | 'tracking'>,
  branch: string,
): string | undefined {
  if (status.branch !== branch) return undefined
  // Both the remote and the tracked branch may contain slashes; the branch mostly has the same name.
  const end = status.tracking.endsWith(`/${branch}`)
    ? status.tracking.length - branch.length - 1
    : status.tracking.indexOf('/')
  return status.tracking.slice(0, Math.max(end, 0)) || undefined
}

export type WorktreeAddOptions = {
  startPoint?: string | undefined
  createBranch: boolean
  /** Takes uncommitted changes along. */
  transferUncommitted: boolean
  keepChangesInSource: boolean
}

/** Changes that go along leave the folder they came from, unless the caller says otherwise. */
export function worktreeAddOptions(
  options: Omit<WorktreeAddOptions, 'keepChangesInSource'>,
): WorktreeAddOptions {
  return { ...options, keepChangesInSource: false }
}
