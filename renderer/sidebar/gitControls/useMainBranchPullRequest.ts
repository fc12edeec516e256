import { useEffect, useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { runKeyedAction } from '../../remote/keyedActions.ts'
import { useOnlineGeneration } from '../../remote/servers/useOnlineGeneration.ts'
import { prBecameMerged } from '../../state/git/gitEquality.ts'
import { mainBranchPrKey } from '../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { getProject, useProject } from '../../state/selectors/records.ts'
import { fetchBranchPullRequest } from '../../state/git/pullRequests/pollPullRequests.ts'

/**
 * Looks up the pull request of the branch that is checked out in a project's folder. Returns whether this is
 * done. Until then, the store may still have the pull request of the previous branch.
 */
export function useMainBranchPullRequest(projectId: string | undefined): boolean {
  const branch = useGitStatusStore(({ statuses, ghAvailable }) =>
    projectId && ghAvailable[projectId] ? statuses[projectId]?.branch : undefined,
  )
  const isBlocked = useGitStatusStore((git) => Boolean(projectId && git.githubPollingProblems[projectId]))
  const hostId = useProject(projectId)?.remoteServerId
  const connection = useOnlineGeneration(hostId)
  // Wait until the project's host is connected, because the lookup would fail before.
  const isAway = hostId !== undefined && connection === undefined
  const [confirmed, setConfirmed] = useState<string>()
  const key = `git:pull-request:${projectId}:${branch}`
  const isKnown = confirmed === key

  useEffect(() => {
    // Don't look up the same branch again once that has succeeded. Later changes arrive with the project's
    // list of pull requests, and a phone that reconnects every minute must not ask again for every project.
    if (!projectId || !branch || isBlocked || isAway || isKnown) return undefined
    let isWanted = true
    const lookup = runKeyedAction(key, () => lookUp(projectId, branch))
    // On failure, the badge shows no pull request.
    ignoreFailure(lookup.then(() => isWanted && setConfirmed(key)))
    return () => void (isWanted = false)
  }, [projectId, branch, isBlocked, isAway, connection, key, isKnown])

  return isKnown
}

async function lookUp(projectId: string, branch: string): Promise<void> {
  const projectLocation = getProject(projectId)?.location
  if (!projectLocation) return
  const prKey = mainBranchPrKey(projectId)
  const before = useGitStatusStore.getState().prData[prKey]
  const summary = await fetchBranchPullRequest({ projectLocation, branch }, projectId)
  const { statuses, prData, setPrData } = useGitStatusStore.getState()
  if (statuses[projectId]?.branch === branch && !prBecameMerged(prData[prKey], summary, before)) {
    setPrData(prKey, summary)
  }
}
