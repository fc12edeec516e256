/*
 * Tells for each agent of a machine which version it has, whether a newer one exists and how far
 * its update is. `describe` finds the version and the way to update, and `entryFor` adds the key
 * and the pending state from the shared queue. Registry agents are compared with the registry's
 * listing, while the others rely on the runtime updates hook. Components get the entries and the
 * functions that hand requests to the queue.
 */
import { useStore } from 'zustand'
import { hostAgentKey } from '../../../agents/agentRegistryClient.ts'
import { isVersionNewer } from '../../../agents/runs/versions.ts'
import { useAgentRuntimeUpdates } from '../../../agents/updates/useAgentRuntimeUpdates.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { isGenericAgentKind, normalizeProviderKind } from '../../../contracts/records/agents/providerKind.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { describeRuntime } from '../actions/AgentRuntimeVersionsList.tsx'
import { updateAgentProgram } from '../actions/installAgent.ts'
import { updateRegistryAgent } from '../actions/registryActions.ts'
import type { MachineHost } from '../host/useMachineHost.ts'
import { registryAgentIdOf } from '../page/signIn/signInRules.ts'
import { useRegistryListing } from '../registry/useRegistryListing.ts'
import {
  type AgentUpdateRequest,
  createAgentUpdateQueue,
  type PendingAgentUpdate,
} from './createAgentUpdateQueue.ts'

export type MachineAgentUpdate = {
  versionText: string
  /** Undefined if there is no newer version. */
  request: AgentUpdateRequest | undefined
  /**
   * Undefined if no update of this agent is waiting or running.
   */
  pending: PendingAgentUpdate | undefined
}

/**
 * Kept outside the components, so that updates continue and stay visible when the user leaves the page and
 * returns.
 */
const queue = createAgentUpdateQueue(showFailure)

export function useMachineAgentUpdates(agents: readonly AgentStatus[], host: MachineHost) {
  const { client, machine } = host
  const { pendingUpdates, progress } = useStore(queue.store)
  const records = useSharedSettingsStore((settings) => settings.acpRegistryInstalledAgents)
  const { listing } = useRegistryListing(
    host,
    agents.some(({ kind }) => isGenericAgentKind(kind)),
  )
  // Profiles run their agent's program, so they are updated together with it.
  const programs = agents.filter(({ kind }) => kind === normalizeProviderKind(kind))
  const runtimeUpdates = useAgentRuntimeUpdates(programs, {
    hostId: client.connectionKey,
    resolveProject: () => host.project,
  })

  // `update` is missing or falsy if there is nothing to offer, and `entryFor` then returns no
  // request.
  function describe(agent: AgentStatus): {
    versionText: string
    update?: Omit<AgentUpdateRequest, 'key'> | false
  } {
    const { label: name } = agent
    const agentId = registryAgentIdOf(agent.kind)
    // The install records come from this desktop's settings, so they say nothing about a remote
    // machine, where only the reported version counts. Locally, a record with 1.4.0 wins over a
    // status that still reports 1.3.0.
    const version = (agentId && !client.isRemote ? records[agentId]?.version : undefined) ?? agent.version
    const versionText = version ? `v${version}` : '—'
    if (agentId) {
      // Stays undefined until the listing is there or if it lacks the agent. No update is offered
      // then.
      const targetVersion = listing?.agents.find(({ id }) => id === agentId)?.version
      const isNewer =
        targetVersion !== undefined && version !== undefined && isVersionNewer(targetVersion, version)
      return {
        versionText,
        update: isNewer && {
          targetVersion,
          run: (onProbing) => updateRegistryAgent(host, agentId, onProbing),
        },
      }
    }
    // Profiles end here with their version text only. A request of their own would update the same
    // program a second time.
    if (!programs.includes(agent)) return { versionText }
    const { supported, runtimes, updateAvailable } = runtimeUpdates.entryFor(agent)
    // Several runtimes can have different latest versions, so a target is named only if there is
    // exactly one. Otherwise, the success message leaves out the version.
    const targetVersion = runtimes.length === 1 ? runtimes[0]?.latestVersion : undefined
    async function run(onProbing: () => void) {
      // Only the first way passes on `onProbing`, so an update through `runtimeUpdates` stays in
      // the phase `updating` until it ends. A falsy result there skips the success message, and so
      // does an error, which the queue reports.
      if (!supported) await updateAgentProgram(host, agent, targetVersion, onProbing)
      else if (!(await runtimeUpdates.updateStatus(agent))) return
      toast.success(
        targetVersion
          ? t('{name} updated to v{version}.', { name, version: targetVersion })
          : t('{name} was updated.', { name }),
      )
    }
    return {
      versionText: supported && version ? runtimes.map(describeRuntime).join(' · ') : versionText,
      update: updateAvailable && { targetVersion, run },
    }
  }

  // The key contains the machine, so agents of the same kind on two machines are updated
  // independently of each other.
  function entryFor(agent: AgentStatus): MachineAgentUpdate {
    const key = hostAgentKey(machine.id, agent.kind)
    const { versionText, update } = describe(agent)
    const request = update ? { ...update, key } : undefined
    // An update started in another window is visible only in the agent's status, so check that, too.
    const isElsewhere = request !== undefined && agent.isInstalling === true
    const elsewhere = isElsewhere
      ? ({ phase: 'updating', targetVersion: request.targetVersion } as const)
      : undefined
    // The queue's own entry comes first because it knows the exact phase, such as `queued` or
    // `probing`. The agent's status only tells that an installation is running.
    return { versionText, request, pending: pendingUpdates[key] ?? elsewhere }
  }

  // The empty array makes `flatMap` drop agents without a request: three agents of which one is
  // outdated give a count of 1.
  const outdated = agents.flatMap((agent) => entryFor(agent).request ?? [])
  return {
    entryFor,
    outdatedCount: outdated.length,
    progress,
    updateKind: queue.updateKind,
    updateAll: () => queue.updateAll(outdated),
  }
}
