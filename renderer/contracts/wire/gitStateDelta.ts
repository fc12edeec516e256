import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../kit.ts'
import { BranchListSchema, GitStatusEntrySchema, WorktreeInfoListSchema } from '../records/git/gitStatus.ts'
import { PrDetailsSchema, PrSummarySchema } from '../records/git/pullRequest.ts'

/*
 * The git and forge state of a host, which deltas keep up to date. Each delta has a higher revision than the
 * last, so one that arrives twice or late is ignored.
 */

/** Why a host stopped polling the forge. */
export const ForgePollingProblemSchema = lazy(() => z.object({ kind: text, executionHost: text.optional() }))
export type ForgePollingProblem = z.infer<typeof ForgePollingProblemSchema>

const GitProjectStateSchema = lazy(() =>
  z.object({
    ref: z.object({ projectId: nonEmpty }),
    status: GitStatusEntrySchema.optional(),
    branches: BranchListSchema.optional(),
    worktrees: WorktreeInfoListSchema.optional(),
    ghAvailable: flag.optional(),
    githubPollingProblem: ForgePollingProblemSchema.optional(),
  }),
)
export type GitProjectState = z.infer<typeof GitProjectStateSchema>

const GitTargetStateSchema = lazy(() =>
  z.object({
    ref: z.object({ projectId: nonEmpty, worktreePath: nonEmpty.optional() }),
    status: GitStatusEntrySchema.optional(),
    /** Null means that the branch has no pull request. Absent means that the host hasn't checked. */
    pullRequestKey: nonEmpty.nullish(),
  }),
)
export type GitTargetState = z.infer<typeof GitTargetStateSchema>

const GitPullRequestStateSchema = lazy(() =>
  z.object({
    ref: z.looseObject({ prNumber: z.int() }),
    data: PrSummarySchema,
    details: PrDetailsSchema.optional(),
  }),
)
export type GitPullRequestState = z.infer<typeof GitPullRequestStateSchema>

const entries = () => ({
  projects: z.record(text, GitProjectStateSchema).default({}),
  targets: z.record(text, GitTargetStateSchema).default({}),
  pullRequests: z.record(text, GitPullRequestStateSchema).default({}),
  projectPullRequestLists: z.record(text, z.unknown()).default({}),
})

export const GitStateSnapshotSchema = lazy(() =>
  z.object({
    revision: z.number(),
    ...entries(),
    pullRequestKeyByBranch: z.record(text, text).default({}),
  }),
)
export type GitStateSnapshot = z.infer<typeof GitStateSnapshotSchema>

const keys = lazy(() => z.array(text).default([]))

export const GitStateDeltaSchema = lazy(() =>
  z.object({
    revision: z.number(),
    ...entries(),
    /** Keys of pull requests by branch. Null removes the branch from this map. */
    pullRequestKeyByBranch: z.record(text, text.nullable()).default({}),
    removeProjects: keys,
    removeTargets: keys,
    removePullRequests: keys,
    removeProjectPullRequestLists: keys,
  }),
)
export type GitStateDelta = z.infer<typeof GitStateDeltaSchema>

/** Has a lower revision than any host's state, so that the first state from a host replaces it. */
export const EMPTY_GIT_STATE_SNAPSHOT: GitStateSnapshot = {
  revision: -1,
  projects: {},
  targets: {},
  pullRequests: {},
  pullRequestKeyByBranch: {},
  projectPullRequestLists: {},
}

/** Returns the same snapshot if the delta isn't newer. Changed entries are replaced as a whole. */
export function applyGitStateDelta(snapshot: GitStateSnapshot, delta: GitStateDelta): GitStateSnapshot {
  if (delta.revision <= snapshot.revision) return snapshot
  return {
    revision: delta.revision,
    projects: mergeEntries(snapshot.projects, delta.removeProjects, delta.projects),
    targets: mergeEntries(snapshot.targets, delta.removeTargets, delta.targets),
    pullRequests: mergeEntries(snapshot.pullRequests, delta.removePullRequests, delta.pullRequests),
    projectPullRequestLists: mergeEntries(
      snapshot.projectPullRequestLists,
      delta.removeProjectPullRequestLists,
      delta.projectPullRequestLists,
    ),
    pullRequestKeyByBranch: mergeBranches(snapshot.pullRequestKeyByBranch, delta.pullRequestKeyByBranch),
  }
}

/** Removes entries first, so that a delta can remove an entry and set it again. */
function mergeEntries<T>(held: Record<string, T>, removed: string[], set: Record<string, T>) {
  const kept = Object.entries(held).filter(([key]) => !removed.includes(key))
  return { ...Object.fromEntries(kept), ...set }
}

function mergeBranches(held: Record<string, string>, changes: Record<string, string | null>) {
  const merged = Object.entries({ ...held, ...changes })
  return Object.fromEntries(merged.filter((entry): entry is [string, string] => entry[1] !== null))
}
