/*
 * Collects one agent's statuses for the machine selected in the settings. It reads three sources:
 * that machine, its host, and this window's own host. The memo then narrows each of them to the
 * agent kind.
 */
import { useMemo } from 'react'
import { useHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import { formatMachineKey } from '../../../contracts/helpers/machineKey.ts'
import { agentStatusEnvironment } from '../../../contracts/records/agents/agentEnvironment.ts'
import { useMachineStatuses } from '../host/useMachineHost.ts'
import type { SettingsMachine } from '../machines/buildSettingsMachines.ts'
import { agentStatusNeedsAttention } from './signIn/signInRules.ts'

export function useScopedAgentStatuses(agentKind: string, machine: SettingsMachine) {
  const hostStatuses = useMachineStatuses(machine)
  const own = useHostAgentStatusLists(undefined)
  const hosts = useHostAgentStatusLists(machine.desktopId)
  return useMemo(() => {
    const ofKind = ({ windows, wsl }: typeof own) =>
      [...windows, ...wsl].filter(({ kind }) => kind === agentKind)
    const scoped = hostStatuses.filter(({ kind }) => kind === agentKind)
    // Only this window's own host is searched, which is why the keys use the `local` host.
    const needy = ofKind(own)
      .filter(agentStatusNeedsAttention)
      .map((status) => formatMachineKey({ host: 'local', env: agentStatusEnvironment(status) }))
    // Several statuses can give the same machine key, so the set removes duplicates before the
    // selected machine is left out.
    return {
      hostStatuses,
      scoped,
      installed: scoped.filter(({ installed }) => installed),
      everywhere: [...ofKind(hosts), ...ofKind(own)].filter(({ installed }) => installed),
      othersNeedingAttention: [...new Set(needy)].filter((id) => id !== machine.id),
    }
  }, [agentKind, hostStatuses, own, hosts, machine.id])
}
