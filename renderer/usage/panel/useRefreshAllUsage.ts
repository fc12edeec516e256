import { startTransition, useEffect, useState } from 'react'
import type { UsagePanelScope } from '../reads/useUsagePanelScope.ts'
import { useRemoteUsageHost } from '../snapshots/useRemoteUsageStore.ts'
import { useUsagePanelStore } from '../useUsagePanelStore.ts'

/**
 * This machine's host often answers so fast that the user wouldn't notice the spinning icon. So it spins at
 * least this long.
 */
const BUSY_MS = 450

/** Makes the selected machine read the usage of all providers again. */
export function useRefreshAllUsage({ effectiveId, server }: UsagePanelScope) {
  const { refreshing } = useRemoteUsageHost(effectiveId ?? '')
  const [isBusy, setBusy] = useState(false)
  useEffect(() => {
    if (!isBusy) return
    const timer = setTimeout(() => setBusy(false), BUSY_MS)
    return () => clearTimeout(timer)
  }, [isBusy])
  const canRefresh =
    effectiveId === undefined ||
    (server?.scopes.includes('session:read') && server.scopes.includes('session:operate'))
  const isRunning = isBusy || refreshing
  return {
    isRunning,
    isDisabled: isRunning || !canRefresh,
    refresh() {
      setBusy(true)
      startTransition(() => useUsagePanelStore.getState().requestRefresh())
    },
  }
}
