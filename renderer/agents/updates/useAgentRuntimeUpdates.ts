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
  /** Its provider says of which runtimes it consists. */
  supported: boolean
  runtimes: RuntimeEntry[]
  updateAvailable: boolean
  pending: boolean
}

type Options = {
  /** None is the window's own. */
  hostId?: string | undefined
  resolveProject?: (status: AgentStatus) => Project | undefined
  /** For a screen that opens all the time, and on which nobody looks for updates. */
  isInPassing?: boolean
}

/** An update outlives the screen that began it. */
const usePendingUpdates = create<Readonly<Record<string, boolean>>>(() => ({}))

/** Which of these agents' runtimes could be newer, and the way to make them so. */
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

  /** False when there was nothing to do. Rejects with the first failure, once all runtimes have had their turn. */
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

/** An agent whose provider names none is its own one runtime. */
function runtimesOf(agentStatus: AgentStatus): ProviderRuntime[] {
  const { kind, label, installed, version } = agentStatus
  const named = getProviderRuntimesBuilder(kind)?.({ agentStatus })
  return (
    named ?? [{ id: kind, label, installed, installedVersion: version, channel: { kind: 'agent-binary' } }]
  )
}

/** Asks again when an installed version changes. Where the answer fails, no update is offered. */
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
