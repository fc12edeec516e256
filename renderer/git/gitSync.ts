import type { ProcedurePayload, ProcedureResult } from '../contracts/procedures/catalogue.ts'
import { trackedRemoteOfBranch } from '../contracts/records/git/gitStatus.ts'
import type { ProjectLocation } from '../contracts/records/projects/location.ts'
import { callHost } from '../runtime/bridge.ts'
import { definedOnly } from '../runtime/client/apiPath.ts'
import { useGitStatusStore } from '../state/git/useGitStatusStore.ts'
import { withdrawMergeFailure } from './gitErrors.ts'

export type GitSyncCommand = 'pull' | 'pullRebase' | 'push' | 'sync' | 'syncRebase'

export type GitSyncRequest = {
  command: GitSyncCommand
  projectLocation: ProjectLocation
  remote?: string | undefined
  /** For pulls: stashes local changes and reapplies them afterwards. */
  preserveLocalChanges?: boolean | undefined
  /** The branch on the remote to push to. Only for pushes, like `setUpstream`. */
  branch?: string | undefined
  setUpstream?: boolean | undefined
  /** The branch that the user saw. If another one is checked out by now, nothing is pushed or pulled. */
  seenBranch?: string | undefined
}

/** Throws git's error, to be shown by `showGitError`. */
export async function runGitSyncCommand(request: GitSyncRequest): Promise<void> {
  const { command, projectLocation, remote, preserveLocalChanges, branch, setUpstream, seenBranch } = request
  const asSeen = seenBranch === undefined ? undefined : { branch: seenBranch }
  const target = definedOnly({ projectLocation, remote, asSeen })
  const pull = { ...target, ...(preserveLocalChanges && { preserveLocalChanges }) }
  switch (command) {
    case 'pull':
      await callHost('gitPull', pull)
      return
    case 'pullRebase':
      await callHost('gitPullRebase', pull)
      return
    case 'push':
      await callHost('gitPush', definedOnly({ ...target, branch, setUpstream }))
      return
    case 'sync':
      await callHost('gitSync', target)
      return
    case 'syncRebase':
      await callHost('gitSyncRebase', target)
  }
}

/** Returns the command with which a single button syncs a branch and its upstream. */
export function chooseGitSyncCommand(
  hasUpstream: boolean,
  ahead: number,
  behind: number,
): 'push' | 'pull' | 'sync' {
  if (!hasUpstream || (ahead > 0 && behind === 0)) return 'push'
  return behind > 0 && ahead === 0 ? 'pull' : 'sync'
}

export function mergeWorktreeToSource(
  payload: ProcedurePayload<'gitMergeToSource'>,
): Promise<ProcedureResult<'gitMergeToSource'>> {
  withdrawMergeFailure()
  return callHost('gitMergeToSource', payload)
}

export function pullFromSource(
  payload: ProcedurePayload<'gitPullFromSource'>,
): Promise<ProcedureResult<'gitPullFromSource'>> {
  withdrawMergeFailure()
  return callHost('gitPullFromSource', payload)
}

/** Pulls a branch if that needs no decision by the user. Never rejects. */
export async function pullAndRefreshStatus(
  projectLocation: ProjectLocation,
  branch: string,
  projectId?: string,
): Promise<void> {
  const readStatus = () => callHost('getGitStatus', { projectLocation, detail: 'summary' })
  try {
    const status = await readStatus()
    const remote = trackedRemoteOfBranch(status, branch)
    // Don't pull if there are unpushed commits. The branch would need a merge, which may have conflicts.
    if (!remote || status.ahead > 0 || status.isPushedElsewhere) return
    await runGitSyncCommand({ command: 'pull', projectLocation, remote })
    if (projectId) useGitStatusStore.getState().setStatus(projectId, await readStatus())
  } catch {
    // The user didn't ask for this pull, so a failure isn't reported.
  }
}
