/*
 * Offers the agent that would resolve a review's merge conflicts, together with a handler that
 * puts it to work. The offered agent follows the host's settings and agent statuses as they
 * change, while the handler reads the settings again when it runs. It first looks for a thread
 * that is already on the job, and otherwise plans a new one with planConflictResolverLaunch,
 * starts it, clears the view and counts the use.
 */
import { useHostAgentStatuses } from '../../agents/statuses/hostAgentStatuses.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'
import { isTurnActiveStatus } from '../../contracts/records/threads/thread.ts'
import { settingsOfHost, useSettingsOfHost } from '../../remote/settings/hostSettings.ts'
import { uncoverPanes } from '../../shell/layout/dismissSidePanel.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { createAndLaunchThread } from '../../threads/actions/launch/createAndLaunchThread.ts'
import { navigateToThread } from '../../threads/actions/navigation/navigateToThread.ts'
import { ports } from '../../threads/ports.ts'
import type { ReviewTarget } from '../reviewTarget.ts'
import {
  conflictResolverCandidates,
  getConflictResolverSettings,
  planConflictResolverLaunch,
} from './conflictResolver.ts'
import { recordAiUsageEvent } from './usageEvents.ts'

export function useConflictResolverLaunch(target: ReviewTarget, conflicts: readonly GitFileChange[]) {
  const { project, projectLocation, worktreePath, worktreeBranch } = target
  const hostId = projectLocation.remoteServerId ?? project.remoteServerId
  const statuses = useHostAgentStatuses(hostId, projectLocation)
  // Selects only the provider string, because getConflictResolverSettings builds a new object on
  // each call, which would never be identical to the previous one.
  const provider = useSettingsOfHost(
    hostId,
    (all) => getConflictResolverSettings(projectLocation.kind, all).provider,
  )
  const disabledAgents = useSettingsOfHost(hostId, (all) => all.disabledAgents)

  // A thread counts as already at work if it has files it may edit freely, its turn is active, and
  // it belongs to this project and worktree. A null worktree path on the thread is treated like
  // undefined, so threads outside a worktree match too.
  function handleResolveWithAgent(): void {
    // Open the agent that is already resolving conflicts here: a second one would write to the same files.
    const atWork = useAppStore
      .getState()
      .threads.find(
        (thread) =>
          thread.config.freeEdits?.length &&
          isTurnActiveStatus(thread.status) &&
          thread.projectId === project.id &&
          (thread.worktreePath ?? undefined) === worktreePath,
      )
    if (atWork) {
      uncoverAgent()
      return navigateToThread(atWork.id, { focusComposer: true })
    }
    const settings = getConflictResolverSettings(projectLocation.kind, settingsOfHost(hostId))
    const paths = conflicts.map(({ path }) => path)
    // There is no plan if no agent qualifies or the list of conflicts is empty, and then nothing
    // opens and nothing is counted.
    const launch = planConflictResolverLaunch(settings, statuses, paths)
    if (!launch) return
    const identity = ports.owningHostAdapter(project)?.projectThreadRow(crypto.randomUUID())
    // Spread last below, so these values win over fields of the same name in the plan or the
    // identity.
    const place = { project, worktreePath, worktreeBranch, preserveActiveGroup: false }
    // If the agent fails to start, the new thread shows the error itself.
    ignoreFailure(createAndLaunchThread({ ...launch, ...identity, ...place }))
    uncoverAgent()
    // Counted without waiting for the launch to succeed. An empty model is recorded as 'default'.
    recordAiUsageEvent('conflict', launch.agentKind, launch.config.model || 'default')
  }

  // The planner also takes the first candidate, so with the same settings and statuses the agent
  // offered here is the one that starts. It is undefined if there is no candidate.
  return { agent: conflictResolverCandidates(statuses, provider, disabledAgents)[0], handleResolveWithAgent }
}

/**
 * Closes what would hide the agent's thread: the full-window review, a phone's page or a floating side panel.
 */
function uncoverAgent(): void {
  usePanelStore.getState().setGitOverlayOpen(false)
  uncoverPanes()
}
