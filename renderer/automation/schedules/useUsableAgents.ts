/*
 * Narrows a host's agents down to those that support the `gui` presentation, are installed, aren't
 * missing authentication and offer at least one model.
 */
import { useMemo } from 'react'
import { supportsPresentationMode } from '../../agents/choosePresentationMode.ts'
import { resolveAgentStatusForPresentation } from '../../agents/presentationStatus.ts'
import { useHostAgentStatusLists } from '../../agents/statuses/hostAgentStatuses.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ScheduleHostKey } from './scheduleHost.ts'

/** Returns the host's agents that can currently work in a chat. */
export function useUsableAgents(hostKey: ScheduleHostKey): AgentStatus[] {
  const statuses = useHostAgentStatusLists(hostKey).windows
  // The last filter must follow the `map`, because it checks the resolved status, not the raw one.
  // Memoizing keeps the array's identity until the statuses change.
  return useMemo(
    () =>
      statuses
        .filter((status) => supportsPresentationMode(status, 'gui'))
        .map((status) => resolveAgentStatusForPresentation(status, 'gui'))
        .filter(
          ({ installed, authState, capabilities }) =>
            installed && authState !== 'missing' && capabilities.models.length > 0,
        ),
    [statuses],
  )
}
