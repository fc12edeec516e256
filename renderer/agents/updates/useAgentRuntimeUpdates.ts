import { useEffect, useEffectEvent, useState } from 'react'
import { create } from 'zustand'
import { getProviderRuntimesBuilder, type ProviderRuntime } from '../../composer/registries.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import {
  agentEnvironmentKey,
  agentStatusEnvironment,
} from '../../contracts/records/agents/agentEnvironment.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import {
  canUpdateRuntime,
  fetchLatestRuntimeVersion,
  fetchLatestVersionNowAndThen,
  isRuntimeUpdateAvailable,
  runtimeVersionKey,
} from './runtimeVersions.ts'
import { updateAgentRuntime } from './updateAgentRuntime.ts'

export type RuntimeEntry = ProviderRuntime & { latestVersion: string | undefined; updateAvailable: boolean }

export type AgentUpdateEntry = {
  /**
   * Whether the app knows which separate programs run this agent. Otherwise, `runtimes` only contains the
   * agent itself.
   */
  supported: boolean
  runtimes: RuntimeEntry[]
  updateAvailable: boolean
  pending: boolean
}

type Options = {
  /** Undefined for this window's own host. */
  hostId?: string | undefined
  resolveProject?: (status: AgentStatus) => Project | undefined
  /**
   * Whether to use cached versions. Set this for screens that users mostly open for other reasons than to
   * look for updates.
   */
  isInPassing?: boolean
}

/** The running updates. Global, because an update continues after its screen was closed. */
const usePendingUpdates = create<Readonly<Record<string, boolean>>>(() => ({}))

/**
 * Returns which runtimes (the programs that run these agents) can be updated, and a function that updates
 * them.
 */
export function useAgentRuntimeUpdates(
  statuses: readonly AgentStatus[],
  { hostId, resolveProject, isInPassing = false }: Options = {},
) {
  const pending = usePendingUpdates()
  const latest = useLatestVersions(statuses, hostId, isInPassing)
  const pendingKey = (status: AgentStatus) =>
    [hostId, status.kind, agentEnvironmentKey(agentStatusEnvironment(status))].join('\0')

  function entryFor(status: AgentStatus): AgentUpdateEntry {
    const runtimes = runtimesOf(status).map((runtime) => {
      const found = latest[runtimeVersionKey(status, runtime, hostId)]
      const updateAvailable = isRuntimeUpdateAvailable(runtime, found)
      const latestVersion = updateAvailable ? found : found && (runtime.installedVersion ?? found)
      return { ...runtime, latestVersion, updateAvailable }
    })
    return {
      supported: getProviderRuntimesBuilder(status.kind) !== undefined,
      runtimes,
      updateAvailable: runtimes.some(({ updateAvailable }) => updateAvailable),
      pending: pending[pendingKey(status)] === true || status.isInstalling === true,
    }
  }

  /**
   * Updates all outdated runtimes of an agent. Returns false if there are none, or if an update is already
   * running. Throws the first error after trying all of them.
   */
  async function updateStatus(status: AgentStatus): Promise<boolean> {
    const key = pendingKey(status)
    const outdated = entryFor(status).runtimes.filter(({ updateAvailable }) => updateAvailable)
    if (outdated.length === 0 || usePendingUpdates.getState()[key]) return false
    usePendingUpdates.setState({ [key]: true })
    const failures: unknown[] = []
    for (const runtime of outdated) {
      const update = {
        status,
        runtime,
        version: runtime.latestVersion!,
        hostId,
        project: resolveProject?.(status),
      }
      await updateAgentRuntime(update, runtimesOf).catch((error: unknown) => failures.push(error))
    }
    usePendingUpdates.setState({ [key]: false })
    if (failures.length > 0) throw failures[0]
    return true
  }

  return { entryFor, updateStatus }
}

/** Returns the programs that run the agent. For most agents, this is only the agent's own program. */
function runtimesOf(agentStatus: AgentStatus): ProviderRuntime[] {
  const { kind, label, installed, version } = agentStatus
  const named = getProviderRuntimesBuilder(kind)?.({ agentStatus })
  return (
    named ?? [{ id: kind, label, installed, installedVersion: version, channel: { kind: 'agent-binary' } }]
  )
}

/**
 * Reads the latest versions of the programs that run the agents, and reads them again when an installed
 * version changes. On failure, no update is offered.
 */
function useLatestVersions(
  statuses: readonly AgentStatus[],
  hostId: string | undefined,
  isInPassing: boolean,
) {
  const fetchLatest = isInPassing ? fetchLatestVersionNowAndThen : fetchLatestRuntimeVersion
  const [latest, setLatest] = useState<Readonly<Record<string, string | undefined>>>({})
  const candidates = new Map(
    statuses.flatMap((status) =>
      runtimesOf(status)
        .filter(canUpdateRuntime)
        .map((runtime) => [runtimeVersionKey(status, runtime, hostId), { status, runtime }] as const),
    ),
  )
  const signature = [...candidates]
    .map(([key, { runtime }]) => `${key} ${runtime.installedVersion}`)
    .join('\n')
  const ask = useEffectEvent((signal: AbortSignal) => {
    for (const [key, { status, runtime }] of candidates) {
      const keep = (version?: string) =>
        signal.aborted || setLatest((known) => ({ ...known, [key]: version }))
      ignoreFailure(fetchLatest(status, runtime, hostId).then(keep))
    }
  })
  useEffect(() => {
    const asking = new AbortController()
    ask(asking.signal)
    return () => asking.abort()
  }, [signature])
  return latest
}
