import {
  type GitFileChange,
  type GitStatusEntry,
  isIncludedInCommitAll,
} from '../contracts/records/git/gitStatus.ts'
import { locationAtPath, type ProjectLocation } from '../contracts/records/projects/location.ts'
import type { Project } from '../contracts/records/projects/project.ts'
import { useGitStatusStore } from '../state/git/useGitStatusStore.ts'
import { getProject } from '../state/selectors/records.ts'
import { worktreeBranchForPath } from '../threads/actions/worktrees/worktreeBranchForPath.ts'
import { gitReviewPanelKey } from './useGitReviewActionStore.ts'

/** The checkout under review: a project's own folder, or one of its worktrees. */
export type ReviewTarget = {
  project: Project
  projectLocation: ProjectLocation
  /** Identifies the checkout's status, its form and its lock. */
  storeKey: string
  isWorktree: boolean
  worktreePath?: string | undefined
  worktreeBranch?: string | undefined
}

/** The checkout that git review shows, as passed to its actions. */
export type Review = ReviewTarget & {
  /** Why this device may not change anything here. Undefined if it may. */
  readOnlyReason?: string | undefined
  /** Reads the checkout's status again, including that of its remote. */
  onRefresh: () => void
}

/** Finds a checkout for callers outside of git review, such as the sidebar. */
export function findReviewTarget(projectId: string, worktreePath?: string): ReviewTarget | undefined {
  const project = getProject(projectId)
  if (!project) return undefined
  const storeKey = gitReviewPanelKey(projectId, worktreePath)
  if (!worktreePath) return { project, projectLocation: project.location, storeKey, isWorktree: false }
  return {
    project,
    projectLocation: locationAtPath(project.location, worktreePath),
    storeKey,
    isWorktree: true,
    worktreePath,
    worktreeBranch: worktreeBranchForPath(projectId, worktreePath),
  }
}

export type StatusKey = Pick<ReviewTarget, 'storeKey' | 'isWorktree'>

type Statuses = ReturnType<typeof useGitStatusStore.getState>

const statusIn = (state: Statuses, { storeKey, isWorktree }: StatusKey) =>
  (isWorktree ? state.worktreeStatuses : state.statuses)[storeKey]

export const getTargetStatus = (key: StatusKey): GitStatusEntry | undefined =>
  statusIn(useGitStatusStore.getState(), key)

export const useTargetStatus = (key: StatusKey): GitStatusEntry | undefined =>
  useGitStatusStore((state) => statusIn(state, key))

export function setTargetStatus({ storeKey, isWorktree }: StatusKey, status: GitStatusEntry): void {
  const { setStatus, setWorktreeStatus } = useGitStatusStore.getState()
  ;(isWorktree ? setWorktreeStatus : setStatus)(storeKey, status)
}

/** Shows the result of an action before the host reports it. */
export function patchTargetStatus(key: StatusKey, fields: Partial<GitStatusEntry>): void {
  const status = getTargetStatus(key)
  if (status) setTargetStatus(key, { ...status, ...fields })
}

/**
 * If there are more changes than this, their paths aren't sent to the host. The user can't have reviewed them
 * all anyway, and hundreds of thousands wouldn't fit in one call.
 */
const MAX_NAMED_CHANGES = 10_000

/**
 * The versions of these changes, as the user saw them. Empty if there are too many, like `pathsOf`. Older
 * hosts send no versions. Leaves out repositories inside the checkout, which no commit includes: an agent may
 * be at work in them.
 */
export function revisionsOf(changes: readonly GitFileChange[]): Record<string, string> {
  if (changes.length > MAX_NAMED_CHANGES) return {}
  return Object.fromEntries(
    changes
      .filter(isIncludedInCommitAll)
      .flatMap(({ path, revision }) => (revision === undefined ? [] : [[path, revision]])),
  )
}

/**
 * The paths of these changes, with the old paths of renamed files. Actions on all changes send them, so that
 * files which an agent adds meanwhile are left out. Undefined if there are too many.
 */
export function pathsOf(changes: readonly GitFileChange[]): string[] | undefined {
  if (changes.length > MAX_NAMED_CHANGES) return undefined
  return changes.flatMap(({ path, oldPath }) => (oldPath ? [oldPath, path] : path))
}
