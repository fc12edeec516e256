import { targetPrKey } from '../prKeys.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { getProject } from '../../selectors/records.ts'
import { worktreeBranches } from './branchTargets.ts'
import { startPushRepoll } from './pushRepoll.ts'
import { refreshBranchPullRequest } from './refreshBranchPullRequest.ts'
import { refreshProjectPullRequests } from './refreshProjectPullRequests.ts'

type Request = {
  projectId: string
  worktreePath?: string | undefined
  branch?: string | undefined
  action: string
}

/**
 * Contains the key of each pull request that is being read. If another read is requested for the same key, it
 * is stored as the value, and runs next.
 */
const runs = new Map<string, Request | undefined>()

/**
 * Reads the pull request of a checkout again. Call this after an action that changes it on the forge, such as
 * a push.
 */
export function schedulePostActionPrRefresh(request: Request): void {
  const prKey = targetPrKey(request.projectId, request.worktreePath)
  if (runs.has(prKey)) return void runs.set(prKey, request)
  runs.set(prKey, undefined)
  void refresh(request, prKey).finally(() => {
    const next = runs.get(prKey)
    runs.delete(prKey)
    if (next) schedulePostActionPrRefresh(next)
  })
}

async function refresh({ projectId, worktreePath, action, ...request }: Request, prKey: string) {
  const project = getProject(projectId)
  const { ghAvailable, statuses } = useGitStatusStore.getState()
  if (!project || !ghAvailable[projectId]) return
  const checkedOut = worktreePath
    ? worktreeBranches(projectId).get(worktreePath)
    : statuses[projectId]?.branch
  const branch = checkedOut || request.branch
  const target = branch ? { projectId, projectLocation: project.location, prKey, branch } : undefined
  if (target && action === 'push') startPushRepoll(target)
  await Promise.all([
    target && refreshBranchPullRequest(target),
    refreshProjectPullRequests(project, { isUrgent: true }),
  ])
}
