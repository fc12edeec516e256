import { useEffect, useRef } from 'react'
import { rediscoverAgents } from '../../agents/statuses/discoveryRuns.ts'
import {
  mergeAgentStatusesIfUnchanged,
  useAgentDiscoveryStore,
} from '../../agents/statuses/useAgentDiscoveryStore.ts'
import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'
import { useBackgroundWorkStore } from '../firstRun/useBackgroundWorkStore.ts'
import { listProjectWslDistros } from '../../projects/listProjectWslDistros.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { useAppStore } from '../../state/app/store.ts'

/** Loads the list of agents, and loads it again when a project needs another WSL distribution. */
export function useStartupAgentStatuses(isHydrated: boolean): void {
  const isReleased = useBackgroundWorkStore((state) => state.backgroundWorkReleased)
  const distros = useAppStore(() => listProjectWslDistros().join('\n'))
  const isFirstStart = useRef(!isReleased)
  useEffect(() => {
    // Only a window with its own back end loads the agents here. Others, such as a browser, get them with the
    // host's connection.
    if (!isHydrated || !isReleased || isRemoteHttpWebsocketTransport()) return
    // After the welcome page, search for agents again, although the host has already done so. A new user
    // should see them being found.
    const look = isFirstStart.current ? rediscoverAgents : readAgentStatuses
    isFirstStart.current = false
    look(listProjectWslDistros()).catch((error: unknown) =>
      captureRendererException(error, { featureArea: 'agent-discovery' }),
    )
  }, [isHydrated, isReleased, distros])
}

export async function readAgentStatuses(wslDistros: string[]): Promise<void> {
  const before = useAgentDiscoveryStore.getState()
  const report = await callHost('getAgentStatuses', wslDistros)
  const distro = wslDistros.find((name) => !report.wsl.some(({ envDistro }) => envDistro === name))
  if (report.fromCache) before.hydrateFromCache(report)
  else mergeAgentStatusesIfUnchanged(report, before)
  if (distro !== undefined) before.beginStartupDiscovery({ kind: 'wsl', distro })
  else if (!report.fromCache) before.beginStartupDiscovery()
  // The host has been searching for a while, and doesn't report again what it has already found. So add these
  // agents here.
  for (const status of [...report.windows, ...report.wsl])
    if (status.installed) before.pushDiscoveredAgent(status)
}
