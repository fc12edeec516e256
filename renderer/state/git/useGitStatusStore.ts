/*
 * Keeps git statuses, branches, worktrees and pull request data in one zustand store, in maps
 * keyed by project, worktree or pull request. Incoming statuses, branch lists, worktree lists and
 * pull request summaries pass through the helpers below the store, which hand back the same map
 * when nothing has changed. The optimistic actions instead rewrite a status that is already
 * stored, before git has reported the result. A subscription compares the cached maps by identity
 * after each update and schedules a write of the cache when one was replaced, so a map must not be
 * altered in place.
 */
import { create } from 'zustand'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { BranchList, GitStatusEntry, WorktreeInfo } from '../../contracts/records/git/gitStatus.ts'
import type { PrComment, PrDetails, PrFile, PrSummary } from '../../contracts/records/git/pullRequest.ts'
import type { ForgePollingProblem } from '../../contracts/wire/gitStateDelta.ts'
import { quiet } from '../app/quiet.ts'
import { dropKey, dropKeys, setKey } from '../app/recordKeys.ts'
import { cachedGitFields, type GitCacheState, loadGitCache, type WorktreeSourceInfo } from './gitCache.ts'
import {
  branchListEquals,
  gitStatusEquals,
  prBecameMerged,
  prDataEquals,
  prDetailsEquals,
  worktreeListsEqual,
} from './gitEquality.ts'
import { worktreeKey } from './prKeys.ts'
import { scheduleGitCacheWrite } from './scheduleGitCacheWrite.ts'
import { stageAll, stageFile, unstageAll, unstageFile, saveFile } from './optimisticStaging.ts'
import { mergeSummaryGitStatus } from './summaryGitStatus.ts'

/**
 * A field that is absent leaves the stored value alone. An empty `worktrees` list is not absent:
 * it means that all worktrees are gone, and their data is dropped.
 */
export type ProjectGitSnapshot = {
  status?: GitStatusEntry
  branches?: BranchList
  worktrees?: WorktreeInfo[]
  ghAvailable?: boolean
}

type GitStatusState = GitCacheState & {
  /** The next three maps are keyed by `prDetailsKey`. */
  prFiles: Record<string, PrFile[]>
  prDiffs: Record<string, string>
  prDetails: Record<string, PrDetails>
  githubPollingProblems: Record<string, ForgePollingProblem | null>
}

/** `isWorktree`: whether the key is a `worktreeKey` instead of a project id. */
type StageFile = (key: string, path: string, isWorktree?: boolean) => void
type StageAll = (key: string, isWorktree?: boolean) => void

type GitStatusActions = {
  setStatus: (projectId: string, status: GitStatusEntry) => void
  clearStatus: (projectId: string) => void
  /** Drops everything known about a removed project, its folder and its worktrees. */
  forgetProject: (projectId: string) => void
  /** This and the next three actions use a `worktreeKey`. */
  setWorktreeStatus: (key: string, status: GitStatusEntry) => void
  setWorktreeStatuses: (statuses: Record<string, GitStatusEntry>) => void
  /**
   * Stores the status of a worktree, updated with the summary from a paired host. Unlike `setWorktreeStatus`,
   * this keeps the summary's total line counts, instead of adding up those of the listed files.
   */
  setRemoteWorktreeSummary: (key: string, status: GitStatusEntry) => void
  clearWorktreeStatus: (key: string) => void
  setWorktrees: (projectId: string, worktrees: WorktreeInfo[]) => void
  setBranches: (projectId: string, branches: BranchList) => void
  setProjectSnapshot: (projectId: string, snapshot: ProjectGitSnapshot) => void
  setGhAvailable: (projectId: string, isAvailable: boolean) => void
  setPrData: (prKey: string, summary: PrSummary | null) => void
  setPrDataBatch: (summaries: Record<string, PrSummary | null>) => void
  /** Removes the pull request stored for a checkout, so that the one of its current branch is looked up. */
  forgetPrData: (prKey: string) => void
  setWorktreeSourceInfo: (key: string, info: WorktreeSourceInfo) => void
  setWorktreeSourceInfoBatch: (infos: Record<string, WorktreeSourceInfo>) => void
  optimisticStageFile: StageFile
  optimisticUnstageFile: StageFile
  /** Call when the user has saved a file in the editor. */
  noteSavedFile: StageFile
  optimisticStageAll: StageAll
  optimisticUnstageAll: StageAll
  setPrFiles: (detailsKey: string, files: PrFile[]) => void
  setPrDiff: (detailsKey: string, diff: string) => void
  setPrDetails: (detailsKey: string, details: PrDetails) => void
  appendPrComment: (detailsKey: string, comment: PrComment) => void
  clearPrCache: (detailsKey: string) => void
  setGithubPollingProblem: (key: string, problem: ForgePollingProblem | null) => void
}

/** The client's mirror of git and pull request state, shared by all screens that show it. */
export const useGitStatusStore = create<GitStatusState & GitStatusActions>()(
  quiet((set) => {
    // Replaces the stored status with what `move` makes of it. The status is read inside the
    // update, so calls in quick succession build on each other. Without a stored status there is
    // nothing to move files in, and the maps stay as they are.
    function moveFiles(key: string, isWorktree: boolean, move: (status: GitStatusEntry) => GitStatusEntry) {
      const field = isWorktree ? 'worktreeStatuses' : 'statuses'
      set((state) => {
        const status = state[field][key]
        return status ? { [field]: setKey(state[field], key, move(status)) } : {}
      })
    }

    // The order matters: the empty maps are defaults for what the loaded cache lacks, and the four
    // maps after it start empty regardless of the cache.
    return {
      statuses: {},
      worktreeStatuses: {},
      worktrees: {},
      branches: {},
      ghAvailable: {},
      prData: {},
      worktreeSourceInfo: {},
      ...loadGitCache(),
      prFiles: {},
      prDiffs: {},
      prDetails: {},
      githubPollingProblems: {},

      setStatus: (projectId, status) =>
        set(({ statuses }) => ({ statuses: withMergedStatus(statuses, projectId, status) })),
      clearStatus: (projectId) => set(({ statuses }) => ({ statuses: dropKey(statuses, projectId) })),
      forgetProject: (projectId) =>
        set((state) => {
          // Worktree keys may be plain paths without the project's id, so they can only be found
          // through the list of worktrees, which this same update removes.
          const keys = (state.worktrees[projectId] ?? []).map(({ path }) => worktreeKey(projectId, path))
          /** Lists the keys that contain the project's id, in the formats of `prKeys.ts`. */
          const ofProject = (record: Record<string, unknown>) =>
            Object.keys(record).filter(
              (key) => key.startsWith(`${projectId}\0`) || key.startsWith(`${projectId}#`),
            )
          // For `p1`, a key such as `p1#7` is dropped and `p10#7` stays, because the separator is
          // part of the prefix. Everything goes in one update, so no subscriber sees half of a
          // project.
          return {
            statuses: dropKey(state.statuses, projectId),
            branches: dropKey(state.branches, projectId),
            worktrees: dropKey(state.worktrees, projectId),
            ghAvailable: dropKey(state.ghAvailable, projectId),
            worktreeStatuses: dropKeys(state.worktreeStatuses, keys),
            worktreeSourceInfo: dropKeys(state.worktreeSourceInfo, [
              ...keys,
              ...ofProject(state.worktreeSourceInfo),
            ]),
            prData: dropKeys(state.prData, [...keys, ...ofProject(state.prData)]),
            prFiles: dropKeys(state.prFiles, ofProject(state.prFiles)),
            prDiffs: dropKeys(state.prDiffs, ofProject(state.prDiffs)),
            prDetails: dropKeys(state.prDetails, ofProject(state.prDetails)),
            githubPollingProblems: dropKey(state.githubPollingProblems, projectId),
          }
        }),
      setWorktreeStatus: (key, status) =>
        set((state) => ({ worktreeStatuses: withMergedStatus(state.worktreeStatuses, key, status) })),
      // Folds all entries into one map before the update, so a batch causes a single notification.
      // Worktrees that aren't in the batch keep their status.
      setWorktreeStatuses: (statuses) =>
        set((state) => ({ worktreeStatuses: withEach(state.worktreeStatuses, statuses, withMergedStatus) })),
      setRemoteWorktreeSummary: (key, status) =>
        set((state) => ({ worktreeStatuses: withStatus(state.worktreeStatuses, key, status) })),
      clearWorktreeStatus: (key) =>
        set((state) => ({ worktreeStatuses: dropKey(state.worktreeStatuses, key) })),
      setWorktrees: (projectId, worktrees) => set((state) => withWorktrees(state, projectId, worktrees)),
      setBranches: (projectId, branches) =>
        set((state) => ({ branches: withBranches(state.branches, projectId, branches) })),
      // The status is stored as given, so line counts known from before aren't added to a summary.
      // The check of `ghAvailable` against undefined lets false through. `withWorktrees` may
      // change three more maps, none of which another line here sets, so the order of the spreads
      // doesn't matter.
      setProjectSnapshot: (projectId, { status, branches, worktrees, ghAvailable }) =>
        set((state) => ({
          ...(status && { statuses: withStatus(state.statuses, projectId, status) }),
          ...(branches && { branches: withBranches(state.branches, projectId, branches) }),
          ...(worktrees && withWorktrees(state, projectId, worktrees)),
          ...(ghAvailable !== undefined && {
            ghAvailable: setKey(state.ghAvailable, projectId, ghAvailable),
          }),
        })),
      setGhAvailable: (projectId, isAvailable) =>
        set((state) => ({ ghAvailable: setKey(state.ghAvailable, projectId, isAvailable) })),
      setPrData: (prKey, summary) => set(({ prData }) => ({ prData: withPrData(prData, prKey, summary) })),
      setPrDataBatch: (summaries) =>
        set(({ prData }) => ({ prData: withEach(prData, summaries, withPrData) })),
      forgetPrData: (prKey) => set(({ prData }) => ({ prData: dropKey(prData, prKey) })),
      setWorktreeSourceInfo: (key, info) =>
        set((state) => ({ worktreeSourceInfo: withData(state.worktreeSourceInfo, key, info) })),
      setWorktreeSourceInfoBatch: (infos) =>
        set((state) => ({ worktreeSourceInfo: withEach(state.worktreeSourceInfo, infos, withData) })),

      optimisticStageFile: (key, path, isWorktree = false) =>
        moveFiles(key, isWorktree, (status) => stageFile(status, path)),
      optimisticUnstageFile: (key, path, isWorktree = false) =>
        moveFiles(key, isWorktree, (status) => unstageFile(status, path)),
      noteSavedFile: (key, path, isWorktree = false) =>
        moveFiles(key, isWorktree, (status) => saveFile(status, path)),
      optimisticStageAll: (key, isWorktree = false) => moveFiles(key, isWorktree, stageAll),
      optimisticUnstageAll: (key, isWorktree = false) => moveFiles(key, isWorktree, unstageAll),

      setPrFiles: (key, files) => set(({ prFiles }) => ({ prFiles: { ...prFiles, [key]: files } })),
      setPrDiff: (key, diff) => set(({ prDiffs }) => ({ prDiffs: { ...prDiffs, [key]: diff } })),
      setPrDetails: (key, read) =>
        set(({ prDetails }) => {
          const held = prDetails[key]
          // The discussions of a review are read with another request, so keep the stored ones if this read
          // has none.
          const reviewThreads = read.reviewThreads ?? held?.reviewThreads
          // The threads are filled in first, so that the comparison below sees exactly what would
          // be stored.
          const details = reviewThreads ? { ...read, reviewThreads } : read
          // Ignore details that were read before the merge, because they would show the pull request as open.
          const isOlder = held?.mergedAt && !details.mergedAt
          // If the held details have `mergedAt` and the read has none, nothing of the read is
          // stored, not even its comments.
          return isOlder || prDetailsEquals(held, details)
            ? {}
            : { prDetails: setKey(prDetails, key, details) }
        }),
      appendPrComment: (key, comment) =>
        set(({ prDetails }) => {
          const held = prDetails[key]
          if (!held) return {}
          // Removing the same id first replaces an edited comment and avoids a duplicate if one
          // arrives twice. Adding comment 1 to 1 and 2 gives 2, 1, so an edited one moves to the
          // end.
          const comments = [...held.comments.filter(({ id }) => id !== comment.id), comment]
          return { prDetails: setKey(prDetails, key, { ...held, comments }) }
        }),
      clearPrCache: (key) =>
        set((state) => ({
          prFiles: dropKey(state.prFiles, key),
          prDiffs: dropKey(state.prDiffs, key),
          prDetails: dropKey(state.prDetails, key),
        })),
      // Reporting null for a key without an entry changes nothing, because a missing problem is
      // compared as null.
      setGithubPollingProblem: (key, problem) =>
        set(({ githubPollingProblems: problems }) =>
          isSameData(problems[key] ?? null, problem)
            ? {}
            : { githubPollingProblems: setKey(problems, key, problem) },
        ),
    }
  }),
)

// Comparing by identity relies on the helpers that return the same map when nothing has changed; a
// needless copy would schedule a needless write. The cache was loaded while the store was created,
// before this subscription, so loading it doesn't schedule a write.
useGitStatusStore.subscribe((state, previous) => {
  if (cachedGitFields.some((field) => state[field] !== previous[field])) scheduleGitCacheWrite(state)
})

/* The following functions return the same map if nothing changes. */

type Statuses = Record<string, GitStatusEntry>

function withStatus(statuses: Statuses, key: string, status: GitStatusEntry): Statuses {
  return gitStatusEquals(statuses[key], status) ? statuses : setKey(statuses, key, status)
}

/**
 * Merges before comparing. A summary that lists a file with 0 insertions, held with 3, becomes
 * equal to the held status again and causes no update.
 */
function withMergedStatus(statuses: Statuses, key: string, status: GitStatusEntry): Statuses {
  return withStatus(statuses, key, mergeSummaryGitStatus(statuses[key], status))
}

function withBranches(branches: Record<string, BranchList>, projectId: string, next: BranchList) {
  return branchListEquals(branches[projectId], next) ? branches : setKey(branches, projectId, next)
}

function withPrData(
  prData: Record<string, PrSummary | null>,
  prKey: string,
  summary: PrSummary | null,
): Record<string, PrSummary | null> {
  const held = prData[prKey]
  // There are two reasons to keep the held value: the summary shows a merged pull request as open
  // again, or it brings nothing new. A different pull request, or null in place of a held one, is
  // stored.
  const isUnchanged = prBecameMerged(held, summary, held) || prDataEquals(held, summary)
  return isUnchanged ? prData : setKey(prData, prKey, summary)
}

function withData<T>(record: Record<string, T>, key: string, value: T): Record<string, T> {
  return isSameData(record[key], value) ? record : setKey(record, key, value)
}

function withEach<T>(
  record: Record<string, T>,
  values: Record<string, T>,
  put: (record: Record<string, T>, key: string, value: T) => Record<string, T>,
): Record<string, T> {
  // Each step gets the map from the one before, starting with `record`. As `put` returns its map
  // when nothing changes, a batch without news, or an empty one, gives back `record` itself.
  return Object.entries(values).reduce((held, [key, value]) => put(held, key, value), record)
}

/**
 * Stores the worktrees of a project. Drops everything known about removed ones, unless another project lists
 * the same folder.
 */
function withWorktrees(
  state: GitCacheState,
  projectId: string,
  worktrees: WorktreeInfo[],
): Partial<GitCacheState> {
  const held = state.worktrees[projectId]
  if (worktreeListsEqual(held, worktrees)) return {}
  const next = setKey(state.worktrees, projectId, worktrees)
  const keysOf = ([id, list]: [string, WorktreeInfo[]]) => list.map(({ path }) => worktreeKey(id, path))
  // Built from `next`, so it covers the new list of this project and the lists of all others. From
  // the old state, a removed folder would still count as listed and its data would stay.
  const listed = new Set(Object.entries(next).flatMap(keysOf))
  // If `p1` goes from `/gone` and `/shared` to an empty list while `p2` lists `/shared`, only
  // `/gone` is left here.
  const gone = keysOf([projectId, held ?? []]).filter((key) => !listed.has(key))
  return {
    worktrees: next,
    worktreeStatuses: dropKeys(state.worktreeStatuses, gone),
    prData: dropKeys(state.prData, gone),
    worktreeSourceInfo: dropKeys(state.worktreeSourceInfo, gone),
  }
}
