import { useMemo } from 'react'
import { useHostAgentStatusLists } from '../../agents/statuses/hostAgentStatuses.ts'
import type { CrewHelperOptions } from '../../composer/types.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { useTextMemo } from '../../frame/text/memo.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { useHostSetting } from '../../remote/settings/hostSettings.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { rankCrewHelperProviders } from './rankCrewHelperProviders.ts'
import { crewScopeOf } from './useCrewsForScope.ts'

/**
 * Returns the agents that can work as helpers on a machine. Only set `isWanted` while the user can select
 * them, because the host then has to rank them.
 */
export function useCrewHelperOptions(machineKey: string, isWanted = true): CrewHelperOptions {
  const { host, distro } = crewScopeOf(machineKey)
  const statuses = useMachineAgentStatuses(machineKey)
  const disabledAgents = useHostSetting(host, 'disabledAgents')
  const hiddenModels = useHostSetting(host, 'hiddenModels')
  const crossagentPausedProviders = useHostSetting(host, 'crossagentPausedProviders')
  const crossagentHiddenModels = useHostSetting(host, 'crossagentHiddenModels')
  const settings = useMemo(
    () => ({ disabledAgents, hiddenModels, crossagentPausedProviders, crossagentHiddenModels }),
    [disabledAgents, hiddenModels, crossagentPausedProviders, crossagentHiddenModels],
  )
  const hasRouting = isWanted && !host && !distro && !isRemoteHttpWebsocketTransport()
  const inputs = useMemo(
    () => hasRouting && JSON.stringify([statuses, settings]),
    [hasRouting, statuses, settings],
  )
  // Until the ranking is loaded, or if it can't be read, the agents' own order is used.
  const { value: routing } = useLoaded(inputs, () => callHost('getCrossagentRouting'))
  return useTextMemo(
    () => rankCrewHelperProviders(statuses, settings, routing),
    [statuses, settings, routing],
  )
}

export function useMachineAgentStatuses(machineKey: string): readonly AgentStatus[] {
  const { host, distro } = crewScopeOf(machineKey)
  const { windows, wsl } = useHostAgentStatusLists(host)
  return useMemo(
    () => (distro ? wsl.filter(({ envDistro }) => envDistro === distro) : windows),
    [windows, wsl, distro],
  )
}
