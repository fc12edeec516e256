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

/** Asks which agents there are, and again when a project brings another WSL distribution. */
export function useStartupAgentStatuses(isHydrated: boolean): void {
  const isReleased = useBackgroundWorkStore((state) => state.backgroundWorkReleased)
  const distros = useAppStore(() => listProjectWslDistros().join('\n'))
  const isFirstStart = useRef(!isReleased)
  useEffect(() => {
    // A bound host's agents come with its connection. Asked before that, it would answer that it has none.
    if (!isHydrated || !isReleased || isRemoteHttpWebsocketTransport()) return
    // The host has long finished looking when the welcome page is left, and a new user is to see what there is.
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
  // The host has looked for a while: nothing more is told of those that it has found by now.
  for (const status of [...report.windows, ...report.wsl])
    if (status.installed) before.pushDiscoveredAgent(status)
}
