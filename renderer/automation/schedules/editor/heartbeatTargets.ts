/*
 * Builds the select options for the threads that a schedule can continue. It narrows the threads
 * to one host, then to the draft's project and agent, and puts the most recently updated first.
 */
import { HOME_PROJECT_ID } from '../../../contracts/records/projects/project.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { SelectOption } from '../../../frame/controls/select/selectOption.ts'
import type { AppState } from '../../../state/app/types.ts'
import type { ScheduleDraft } from '../scheduleDraft.ts'
import { idOnHost, rowsOfHost, type ScheduleHostKey } from '../scheduleHost.ts'

/**
 * Returns the threads that the schedule's runs can continue, the latest first. Uses the ids that the threads
 * have on their host.
 */
export function heartbeatTargets(
  { projects, threads }: Pick<AppState, 'projects' | 'threads'>,
  hostKey: ScheduleHostKey,
  draft: Pick<ScheduleDraft, 'projectId' | 'agentKind'>,
): SelectOption[] {
  const wantedId = draft.projectId ?? HOME_PROJECT_ID
  // The draft holds the project id as its host knows it, so it is mapped back to the id of the
  // app's own row, which threads refer to. Without a matching row, the wanted id is used
  // unchanged.
  const projectId =
    rowsOfHost(projects, hostKey).find((project) => idOnHost(project) === wantedId)?.id ?? wantedId
  const isHeartbeatTargetEligible = (thread: Thread) =>
    thread.projectId === projectId &&
    thread.agentKind === draft.agentKind &&
    thread.presentationMode === 'gui' &&
    !thread.archived
  return rowsOfHost(threads, hostKey)
    .filter(isHeartbeatTargetEligible)
    .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
    .map((thread) => ({ id: idOnHost(thread), label: thread.title }))
}
