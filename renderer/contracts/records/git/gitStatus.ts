import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'

export const GitFileChangeSchema = lazy(() =>
  z.object({
    path: nonEmpty,
    oldPath: text.optional(),
    /**
     * The short status letter: `M`, `A`, `D`, `R`, `U` for a file with conflicts, or `?` for an untracked
     * file.
     */
    status: nonEmpty,
    staged: flag,
    insertions: count,
    deletions: count,
    /** Changes whenever the file's diff may have changed, which the line counts don't always show. */
    revision: text.optional(),
    /** Set for a submodule that only has new files. Commits can't include them, and merges ignore them. */
    hasOnlyNewFiles: flag.optional(),
    /**
     * Set for a submodule with changed files whose checked-out commit is still the same. A commit in the
     * outer repository can't include these changes, but they block a merge.
     */
    hasOnlyOwnChanges: flag.optional(),
    /** Whether the changed path is a repository inside the outer one, such as a submodule. */
    isRepository: flag.optional(),
  }),
)
export type GitFileChange = z.infer<typeof GitFileChangeSchema>

export const isCommittable = ({ hasOnlyNewFiles, hasOnlyOwnChanges }: GitFileChange): boolean =>
  !hasOnlyNewFiles && !hasOnlyOwnChanges

/**
 * Whether the changed path is a separate repository that was cloned into this repository and isn't a
 * submodule. Git can stage it, but then only stores a link to it.
 */
export const isOtherRepository = ({ status, isRepository }: GitFileChange): boolean =>
  status === '?' && isRepository === true

/** Whether the change is included when the user commits all changes. */
export const isIncludedInCommitAll = (change: GitFileChange): boolean =>
  isCommittable(change) && !isOtherRepository(change)

export const GitRemoteInfoSchema = lazy(() =>
  z.looseObject({ url: text, platform: text, owner: text, repo: text }),
)
export type GitRemoteInfo = z.infer<typeof GitRemoteInfoSchema>

/** The git status of a folder. If `detail` is `summary`, the changed files have no line counts. */
export const GitStatusEntrySchema = lazy(() =>
  z.looseObject({
    detail: z.enum(['summary', 'full']).optional(),
    isRepo: flag,
    /**
     * Whether the folder was moved or deleted. Then it isn't a repository, and the user can't create one
     * there.
     */
    isFolderGone: flag.optional(),
    /** Whether the folder is only a part of the repository. Changes outside the folder aren't listed. */
    isPartOfRepository: flag.optional(),
    branch: text,
    headSha: text.optional(),
    tracking: text,
    hasRemote: flag,
    remoteInfo: GitRemoteInfoSchema.nullable(),
    /** Number of commits that a push would send. */
    ahead: count,
    behind: count,
    /**
     * Whether commits were pushed to a branch that the local branch doesn't track, for example in the user's
     * fork.
     */
    isPushedElsewhere: flag.optional(),
    totalInsertions: count,
    totalDeletions: count,
    mergeInProgress: flag.optional(),
    /** The git command that is unfinished. Absent if the conflicts come from restoring stashed changes. */
    unfinishedCommand: z.enum(['merge', 'rebase', 'am', 'cherry-pick', 'revert']).optional().catch(undefined),
    mergeMessage: text.optional(),
    conflictFiles: z.array(GitFileChangeSchema).optional(),
    /** Describes which files outside the project's folder prevent a merge from being committed. */
    conflictsOutside: text.optional(),
    staged: z.array(GitFileChangeSchema),
    unstaged: z.array(GitFileChangeSchema),
    /** Commands in the repository's own settings that git may not run until the user allows them. */
    unallowedPrograms: z.array(text).optional(),
  }),
)
export type GitStatusEntry = z.infer<typeof GitStatusEntrySchema>

export const hasCommittable = ({ staged, unstaged }: Pick<GitStatusEntry, 'staged' | 'unstaged'>): boolean =>
  staged.length > 0 || unstaged.some(isIncludedInCommitAll)

/** Whether there are changes that the user should commit or stash before a merge or a switch of branches. */
export const hasUncommitted = ({ staged, unstaged }: Pick<GitStatusEntry, 'staged' | 'unstaged'>): boolean =>
  staged.length > 0 || unstaged.some((change) => !change.hasOnlyNewFiles && !isOtherRepository(change))

export const WorktreeInfoSchema = lazy(() =>
  z.looseObject({
    path: nonEmpty,
    branch: text,
    commit: text,
    isMain: flag,
    /** The remote branch that the worktree's branch tracks. Older hosts don't send it. */
    tracking: text.optional(),
    /**
     * Whether the host has created the worktree. Others are the user's, and stay when their threads are
     * deleted. Older hosts don't send it.
     */
    isOwn: flag.optional(),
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

/** The git state of a thread's folder, without the list of changed files. */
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

/** Returns the remote that a branch tracks. A status only contains it for the checked-out branch. */
export function trackedRemoteOfBranch(
  status: Pick<GitStatusEntry, 'branch' | 'tracking'>,
  branch: string,
): string | undefined {
  if (status.branch !== branch) return undefined
  // `tracking` is the name of the remote, a slash and the name of the branch, and both names may contain
  // slashes. Usually the tracked branch has the same name as the local branch, so everything before that name
  // is the remote.
  const end = status.tracking.endsWith(`/${branch}`)
    ? status.tracking.length - branch.length - 1
    : status.tracking.indexOf('/')
  return status.tracking.slice(0, Math.max(end, 0)) || undefined
}

export type WorktreeAddOptions = {
  startPoint?: string | undefined
  createBranch: boolean
  /** Whether to transfer uncommitted changes to the worktree. */
  transferUncommitted: boolean
  keepChangesInSource: boolean
}

/** Returns options with which uncommitted changes are moved to the new worktree instead of copied. */
export function worktreeAddOptions(
  options: Omit<WorktreeAddOptions, 'keepChangesInSource'>,
): WorktreeAddOptions {
  return { ...options, keepChangesInSource: false }
}
