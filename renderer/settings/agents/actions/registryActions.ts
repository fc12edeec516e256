/*
 * Installs, updates and removes registry agents through host procedures, and brings the client's
 * records in line with the result. Installing and updating share one path: the host returns its
 * installed agents, the client records them, and then the agent's status is read again. If the
 * procedure itself fails, the error reaches the caller and none of these later steps run.
 */
import { useAgentDiscoveryStore } from '../../../agents/statuses/useAgentDiscoveryStore.ts'
import { clearAcpRegistryCache } from '../../../agents/updates/listAcpRegistryCached.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { type MachineHost, refreshKind } from '../host/useMachineHost.ts'

/**
 * An agent id of "foo" gives the kind "acp-generic:foo".
 */
export const registryAgentKind = (agentId: string): string => `acp-generic:${agentId}`

/**
 * Installs an agent from the registry. Returns its status, or undefined if the host couldn't read the status.
 */
export async function installRegistryAgent(
  host: MachineHost,
  agentId: string,
): Promise<AgentStatus | undefined> {
  return (await changeRegistryAgent(host, 'installAcpRegistryAgent', agentId)).status
}

export async function updateRegistryAgent(
  host: MachineHost,
  agentId: string,
  onProbing?: () => void,
): Promise<void> {
  const { record } = await changeRegistryAgent(host, 'updateAcpRegistryAgent', agentId, onProbing)
  clearAcpRegistryCache()
  // Without a record there is no name or version to show, so the update ends without a toast.
  if (record)
    toast.success(t('{name} updated to v{version}.', { name: record.name, version: record.version }))
}

export async function removeRegistryAgent(
  { client, wslDistros }: MachineHost,
  agentId: string,
): Promise<void> {
  const { installed } = await client.callProcedure('removeAcpRegistryAgent', { agentId })
  client.recordRegistryInstalls(installed, [agentId])
  const kind = registryAgentKind(agentId)
  const discovery = useAgentDiscoveryStore.getState()
  if (!client.isRemote) {
    if (!discovery.inFirstLaunchDiscovery) discovery.resetDiscoveredAgents()
    discovery.removeAgentStatus(kind)
  }
  // The agent is already removed, so a failed refresh of the statuses is ignored.
  await client.refreshAgentStatuses(wslDistros, { agentKinds: [kind] }).catch(() => undefined)
}

async function changeRegistryAgent(
  host: MachineHost,
  name: 'installAcpRegistryAgent' | 'updateAcpRegistryAgent',
  agentId: string,
  onProbing?: () => void,
) {
  // Only a WSL machine passes its environment as the target; otherwise the key is left out of the
  // request.
  const { env } = host.machine.ref
  const { installed } = await host.client.callProcedure(name, {
    agentId,
    ...(env.kind === 'wsl' && { target: env }),
  })
  host.client.recordRegistryInstalls(installed, [agentId])
  // Runs once the host has finished the change, so the caller can switch its note before the
  // status is read.
  onProbing?.()
  // The record's `adapterKind` decides whose status is read; the generic kind is used only if
  // there is none.
  const record = installed.find(({ id }) => id === agentId)
  // The agent is already installed or updated, so ignore a failure to read its status.
  const status = await refreshKind(host, record?.adapterKind ?? registryAgentKind(agentId)).catch(
    () => undefined,
  )
  return { record, status }
}
