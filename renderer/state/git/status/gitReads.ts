import { summaryHasUnknownChanges } from '../summaryGitStatus.ts'
import { forEachLimited } from '../../../contracts/helpers/forEachLimited.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { isProcedureRefused } from '../../../runtime/client/errors.ts'
import { beginStatusRead } from '../beginStatusRead.ts'
import type { WorktreeSourceInfo } from '../gitCache.ts'
import { folderStatus } from '../folderStatus.ts'
import { worktreeKey } from '../prKeys.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { isShownInDetail, sidebarVisibleWorktreePaths } from './visibleWorktrees.ts'

/* The steps of a refresh. None of them rejects: what can't be read keeps its previous value. */

export type GitRead = {
  project: Pick<Project, 'id' | 'location'>
  /** Whether the results may still be stored. */
  isCurrent: () => boolean
  /** Skips line counts, except where git review shows them. */
  isQuick?: boolean
}

const SOURCE_READS_AT_ONCE = 4

const store = useGitStatusStore.getState
const nothing = () => undefined

/**
 * Reads the status, branches and worktrees, and whether the project can have pull requests. Returns false if
 * the worktrees stay unknown.
 */
export async function readSnapshot(read: GitRead): Promise<boolean> {
  const { id, location: projectLocation } = read.project
  const includeGhCheck = !store().ghAvailable[id]
  const isNewest = beginStatusRead()
  const snapshot = read.isQuick
    ? await readQuickSnapshot(read)
    : await callHost('gitProjectSnapshot', { projectLocation, includeGhCheck }).catch(nothing)
  if (!snapshot || !read.isCurrent()) return false
  const { status, branches, worktrees } = snapshot
  store().setProjectSnapshot(id, {
    ...(status && isNewest(id) && { status }),
    ...(branches && { branches }),
    ...(worktrees && { worktrees }),
    // Never set `ghAvailable` to false again: one failed check would remove all pull requests from the
    // screen.
    ...(snapshot.ghAvailable && { ghAvailable: true }),
  })
  return worktrees !== undefined
}

/**
 * Reads the git state after a file has changed. To save time, it doesn't check whether the project can have
 * pull requests. The next fetch does.
 */
async function readQuickSnapshot(read: GitRead) {
  const projectLocation = read.project.location
  const [branches, listed] = await Promise.all([
    callHost('gitListBranches', { projectLocation, includeRemote: true }).catch(nothing),
    callHost('gitListWorktrees', { projectLocation }).catch(nothing),
    readMainStatus(read),
  ])
  return { status: undefined, branches, worktrees: listed?.worktrees, ghAvailable: undefined }
}

/**
 * Reads the status of the project's folder. Summaries have no line counts, so if one lists a new change, the
 * full status is read, too.
 */
export async function readMainStatus(read: GitRead): Promise<void> {
  const { id, location: projectLocation } = read.project
  const detail = detailOf(read)
  const isNewest = beginStatusRead()
  const status = await callHost('getGitStatus', { projectLocation, detail }).catch(nothing)
  if (!status || !read.isCurrent() || !isEnough(detail, read) || !isNewest(id)) return
  const lacksCounts = detail === 'summary' && summaryHasUnknownChanges(store().statuses[id], status)
  store().setStatus(id, status)
  if (lacksCounts) await readMainStatus({ ...read, isQuick: false })
}

export async function readWorktreeStatuses(read: GitRead, paths: readonly string[]): Promise<void> {
  const { id, location: projectLocation } = read.project
  const reads = (['full', 'summary'] as const).map(async (detail) => {
    const worktreePaths = paths.filter((path) => detailOf(read, path) === detail)
    if (worktreePaths.length === 0) return
    const payload = { projectLocation, worktreePaths, detail }
    const isNewest = beginStatusRead()
    const answer = await callHost('gitWorktreeStatusBatch', payload).catch(nothing)
    if (!answer || !read.isCurrent()) return
    const wanted = Object.entries(answer.statuses).filter(
      ([path]) => isEnough(detail, read, path) && isNewest(worktreeKey(id, path)),
    )
    const lackingCounts = wanted.flatMap(([path, status]) =>
      detail === 'summary' && summaryHasUnknownChanges(folderStatus(store(), id, path), status) ? path : [],
    )
    store().setWorktreeStatuses(
      Object.fromEntries(wanted.map(([path, status]) => [worktreeKey(id, path), status])),
    )
    await readWorktreeStatuses({ ...read, isQuick: false }, lackingCounts)
  })
  await Promise.all(reads)
}

/** Reads how far each worktree and its source branch have diverged. */
export async function readWorktreeSources(
  { project, isCurrent }: GitRead,
  paths: readonly string[] = sidebarVisibleWorktreePaths(project.id),
): Promise<void> {
  const worktrees = (store().worktrees[project.id] ?? []).flatMap(({ path, branch, isMain }) =>
    branch && !isMain && paths.includes(path) ? { path, branch } : [],
  )
  const branches = [...new Set(worktrees.map(({ branch }) => branch))]
  const sources = await readSourceBranches(project, branches)
  // A branch with a pull request is compared with the base branch of that pull request.
  await forEachLimited(worktrees, SOURCE_READS_AT_ONCE, async ({ path, branch }) => {
    const sourceBranchOverride = store().prData[worktreeKey(project.id, path)]?.baseBranch
    if (!sourceBranchOverride || sources.get(branch)?.sourceBranch === sourceBranchOverride) return
    sources.delete(branch)
    const request = { projectLocation: project.location, branch, sourceBranchOverride }
    sources.set(branch, sourceInfo(await callHost('gitGetWorktreeSourceBranch', request)))
  })
  if (!isCurrent()) return
  const infos: Record<string, WorktreeSourceInfo> = {}
  for (const { path, branch } of worktrees) {
    const source = sources.get(branch)
    if (source) infos[worktreeKey(project.id, path)] = source
  }
  store().setWorktreeSourceInfoBatch(infos)
}

async function readSourceBranches({ location: projectLocation }: GitRead['project'], branches: string[]) {
  const sources = new Map<string, WorktreeSourceInfo>()
  const note = (branch: string, info: Partial<WorktreeSourceInfo>) => sources.set(branch, sourceInfo(info))
  if (branches.length > 1) {
    try {
      const { results } = await callHost('gitWorktreeSourceBranchBatch', { projectLocation, branches })
      for (const [branch, info] of Object.entries(results)) note(branch, info)
      return sources
    } catch (error) {
      if (!isProcedureRefused(error)) return sources
    }
  }
  await forEachLimited(branches, SOURCE_READS_AT_ONCE, async (branch) =>
    note(branch, await callHost('gitGetWorktreeSourceBranch', { projectLocation, branch })),
  )
  return sources
}

function sourceInfo(answer: Partial<WorktreeSourceInfo>): WorktreeSourceInfo {
  const { sourceBranch = null, commitsAhead = 0, sourceAhead = 0 } = answer
  return { sourceBranch, commitsAhead, sourceAhead }
}

function detailOf({ isQuick, project }: GitRead, worktreePath?: string): 'full' | 'summary' {
  return isQuick && !isShownInDetail(project.id, worktreePath) ? 'summary' : 'full'
}

/**
 * Whether a status that was just read has enough detail. Git review shows line counts, so if it has opened
 * during the read, a summary isn't enough.
 */
function isEnough(detail: 'full' | 'summary', read: GitRead, worktreePath?: string): boolean {
  return detail === 'full' || detailOf(read, worktreePath) === 'summary'
}
