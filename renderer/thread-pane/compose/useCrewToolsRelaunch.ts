import { useEffect, useRef } from 'react'
import {
  type ProviderCapabilities,
  resolveMcpScopeForMode,
} from '../../contracts/records/agents/capabilities.ts'
import { crewBindingFromConfig, crewBindingSignature } from '../../contracts/records/agents/crewBinding.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThreadHasActiveSubAgent } from '../../state/selectors/subAgents.ts'
import { useFollowUpQueueStore } from '../../state/threads/followUpQueue.ts'
import { closeThreadSession } from '../../threads/actions/sessions/closeThreadSession.ts'

/**
 * Agents receive their tools only when they start. If an agent was started without the tools to control its
 * helpers (its crew), ends it while it is idle. The next message starts it again. Returns a hint for the user
 * if there is no session to end.
 */
export function useCrewToolsRelaunch(
  thread: Thread,
  capabilities: ProviderCapabilities | undefined,
): string | undefined {
  const { id, config, status, presentationMode, sessionRef } = thread
  const crew = crewBindingSignature(crewBindingFromConfig(config))
  const hasSubAgent = useThreadHasActiveSubAgent(id)
  const hasQueue = useFollowUpQueueStore(({ byThread }) => Boolean(byThread[id]?.queue.items.length))
  const canRelaunch = useAppStore((state) => {
    const launchConfig = state.runtimeLaunchConfigByThreadId[id]
    const isOccupied =
      state.pendingSteerByThreadId[id] ||
      state.runtimeRequestsByThread[id]?.length ||
      state.runtimeBackgroundTasksByThread[id]?.length
    return launchConfig !== undefined && !launchConfig.crossagentMcp && !isOccupied
  })
  const readsToolsAtLaunch =
    presentationMode === 'gui' && resolveMcpScopeForMode(capabilities?.mcpScope, 'gui') === 'launch'
  const isDue =
    crew !== '' && status === 'idle' && readsToolsAtLaunch && canRelaunch && !hasQueue && !hasSubAgent

  const relaunchedFor = useRef(new Set<string>())
  const closes = isDue && sessionRef !== undefined
  useEffect(() => {
    if (!closes || relaunchedFor.current.has(crew)) return
    relaunchedFor.current.add(crew)
    // Let the host check whether the agent is working: another device may have just sent it a message.
    const closed = closeThreadSession(id, { keepSidePanels: true, unlessAtWork: true })
    closed.catch(() => relaunchedFor.current.delete(crew))
  }, [closes, crew, id])
  return isDue && !closes
    ? t("The crew's tools will be available the next time the agent starts.")
    : undefined
}
