/*
 * Gathers the facts that the discovery hints are judged by from the settings, app, agent, usage
 * and remote server stores, and reduces them to counts, flags and a few lookup functions.
 * Statistics come from the caller and may be undefined, in which case the lookups based on them
 * answer false. The number of schedules is the exception among the stores: it is requested from
 * the host after the first mount and arrives in a later render.
 */
import { useEffect, useMemo } from 'react'
import { create } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { BuiltInMcpServerId } from '../../../contracts/records/extensions/builtInMcp.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { useAgentDiscoveryStore } from '../../../agents/statuses/useAgentDiscoveryStore.ts'
import { useFeatureUsageStore } from '../../../frame/telemetry/useFeatureUsageStore.ts'
import { remoteServers as remoteServersStore } from '../../../remote/servers/state.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { CoreStats } from '../../../usage/statistics/records.ts'
import { matchesMcpName } from './matchesMcpName.ts'

/** What decides whether to recommend a feature: whether the user has used it, and whether it is relevant. */
export type DiscoveryContext = ReturnType<typeof useDiscoveryContext>

/**
 * The number of the user's schedules. Loaded once per window. Undefined until then, or if the request fails.
 */
const useScheduleCount = create<{ count?: number }>()(() => ({}))
/**
 * Lives outside the hook so that all its users share one request. The promise stays here once
 * settled, even if it was rejected, so later mounts don't ask again.
 */
let askingForSchedules: Promise<void> | undefined

async function askForSchedules(): Promise<void> {
  useScheduleCount.setState({ count: (await callHost('getSchedules')).length })
}

export function useDiscoveryContext(stats: CoreStats | undefined) {
  const signals = useFeatureUsageStore((state) => state.signals)
  // The selector builds a new object on each run. The shallow comparison looks at its fields
  // instead, so that unrelated settings changes don't cause a render.
  const { crews, mcpServers, customThemes, workspaces, installedPlugins, remoteAccessEnabled } =
    useSharedSettingsStore(
      useShallow((settings) => ({
        crews: settings.crews,
        mcpServers: settings.mcpServers,
        customThemes: settings.customThemes,
        workspaces: settings.workspaces,
        installedPlugins: settings.installedPlugins,
        remoteAccessEnabled: settings.remoteAccessEnabled,
      })),
    )
  const threads = useAppStore((state) => state.threads)
  const pairedHosts = remoteServersStore(({ servers }) => servers.length)
  const agents = useAgentDiscoveryStore((state) => state.agentStatuses)
  const schedules = useScheduleCount((state) => state.count)
  // Asking in an effect keeps the request out of rendering, and `??=` starts it only if no earlier
  // mount has.
  useEffect(() => {
    askingForSchedules ??= askForSchedules()
    ignoreFailure(askingForSchedules)
  }, [])

  // The object keeps its identity until a dependency changes, so a new store value read in here
  // has to be added to the list below.
  return useMemo(
    () => ({
      // Tests for the key alone, whatever its value, and ignores inherited names such as
      // `toString`.
      seen: (signal: string) => Object.hasOwn(signals, signal),
      stats,
      // A server that is listed with no runs doesn't count. For `chrome`, a record named
      // `mcp__chrome__click` with 3 runs does.
      usedMcp: (id: string) =>
        stats?.mcps.some(({ name, runCount }) => runCount > 0 && matchesMcpName(name, id)) ?? false,
      savedCrews: crews.length,
      mcpServers: mcpServers.length,
      customThemes: customThemes.length,
      workspaces: workspaces.length,
      installedPlugins: Object.values(installedPlugins).filter(({ enabled }) => enabled).length,
      remoteAccessEnabled,
      threadsWithCrew: threads.some(({ config }) => config.crew !== undefined),
      threadsInWorktree: threads.some(({ worktreePath }) => worktreePath !== undefined),
      threadsWithPullRequest: threads.some(({ prNumber }) => prNumber !== undefined),
      schedules,
      remoteServers: pairedHosts,
      readyAgents: agents.filter(({ installed, authState }) => installed && authState === 'authenticated')
        .length,
      /** Whether the host lists this built-in MCP server as one that its agents can use. */
      givesAgents: (id: BuiltInMcpServerId) =>
        agents.some(({ capabilities }) => capabilities.builtInMcpServers?.includes(id)),
      desktopHost: !isRemoteHttpWebsocketTransport(),
    }),
    [
      signals,
      stats,
      crews,
      mcpServers,
      customThemes,
      workspaces,
      installedPlugins,
      remoteAccessEnabled,
      threads,
      schedules,
      pairedHosts,
      agents,
    ],
  )
}
