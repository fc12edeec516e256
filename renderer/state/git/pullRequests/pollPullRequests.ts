import type { ProcedurePayload, ProcedureResult } from '../../../contracts/procedures/catalogue.ts'
import type { PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { t } from '../../../frame/text/t.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { isProcedureRefused } from '../../../runtime/client/errors.ts'
import { useAppStore } from '../../app/store.ts'
import { currentPathCaseOptions } from '../../app/windowEnv.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { projectLocationKey } from '../../projects/projectLocationKey.ts'
import { getProject } from '../../selectors/records.ts'

type Poll = ProcedurePayload<'ghPollPullRequests'>
type PollResult = ProcedureResult<'ghPollPullRequests'>

/** Polls the forge for pull requests, and stores the problem on the project if polling is blocked. */
export async function pollProjectPullRequests(request: Poll, projectId?: string): Promise<PollResult> {
  const project = projectId ? getProject(projectId) : undefined
  const poll = { ...request, projectLocation: project?.location ?? request.projectLocation }
  const result = await callHost('ghPollPullRequests', poll).catch((error: unknown) => {
    if (!isProcedureRefused(error)) throw error
    return listWithoutPolling(poll)
  })
  // Don't store the problem if the project's folder or account has changed during the poll, because it
  // belongs to the previous one.
  if (project && project !== getProject(project.id)) return result
  const problem = result.status === 'blocked' ? (result.problem ?? null) : null
  for (const { id } of project ? [project] : projectsAt(poll.projectLocation)) {
    useGitStatusStore.getState().setGithubPollingProblem(id, problem)
  }
  return result
}

/**
 * Returns the branch's pull request, or null if it has none. Rejects while polling is blocked, so that
 * callers keep what they have.
 */
export async function fetchBranchPullRequest(
  { projectLocation, branch }: { projectLocation: ProjectLocation; branch: string },
  projectId?: string,
): Promise<PrSummary | null> {
  const { status, prs } = await pollProjectPullRequests({ projectLocation, branch }, projectId)
  if (status === 'blocked') throw new Error(t('GitHub background polling is paused.'))
  return pullRequestOfBranch(prs, branch) ?? null
}

/** Checks `hasOwn`, because a branch may be called "constructor". */
export function pullRequestOfBranch(prs: Record<string, PrSummary>, branch: string): PrSummary | undefined {
  return Object.hasOwn(prs, branch) ? prs[branch] : undefined
}

async function listWithoutPolling({ projectLocation, branch }: Poll): Promise<PollResult> {
  const ready = (prs: PollResult['prs']): PollResult => ({ status: 'ready', prs, pullRequests: [] })
  if (!branch) return ready((await callHost('ghListPrs', { projectLocation })).prs)
  const summary = await callHost('ghGetPrForBranch', { projectLocation, branch })
  return ready(summary ? { [branch]: summary } : {})
}

function projectsAt(location: ProjectLocation): Project[] {
  const options = currentPathCaseOptions()
  const key = projectLocationKey({ location }, options)
  return useAppStore.getState().projects.filter((project) => projectLocationKey(project, options) === key)
}
