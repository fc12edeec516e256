/*
 * Collects what the usage panel shows and hands it to `UsagePanelBody`. The scope decides the
 * source: a paired host is read through `useRemoteHostUsage`, otherwise an effect reads this
 * machine's own usage and logins. A changed `refreshVersion` in the store runs the local reads
 * again and is also passed to the hook.
 */
import { useEffect } from 'react'
import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import { useCompactLayout } from '../runtime/values/viewport.ts'
import { PanelActivity } from '../shell/chrome/PanelActivity.tsx'
import { UsagePanelBody } from './panel/UsagePanelBody.tsx'
import { readOwnUsage } from './reads/localUsage.ts'
import { useRemoteHostUsage } from './reads/useRemoteHostUsage.ts'
import { useUsageClock } from './reads/useUsageClock.ts'
import { useUsagePanelScope } from './reads/useUsagePanelScope.ts'
import { readUsageLogins } from './signIn/useUsageProviderLogin.ts'
import { takeRefreshRequest, useUsagePanelStore } from './useUsagePanelStore.ts'

type Props = { visible?: boolean; onOpenUsageSettings?: () => void }

/** Shows the agents' usage on one machine, and the remaining limits of their accounts. */
export function UsagePanel({ visible = true, onOpenUsageSettings }: Props) {
  const now = useUsageClock(visible)
  const compact = useCompactLayout()
  const scope = useUsagePanelScope()
  const refreshVersion = useUsagePanelStore((state) => state.refreshVersion)
  const isPaired = scope.effectiveId !== undefined
  const hostView = useRemoteHostUsage(scope.effectiveId ?? '', {
    refreshVersion,
    refreshOnShow: isPaired && compact,
    autoRead: visible,
  })

  useEffect(() => {
    if (isPaired) return
    // Belongs to this run of the effect. Cleanup sets it, so reads still under way can learn
    // through `isWanted` that their result is no longer needed.
    let isGone = false
    const isWanted = () => !isGone
    const isAsked = takeRefreshRequest(refreshVersion)
    // After a failed read, the panel keeps showing the last known usage.
    ignoreFailure(readOwnUsage({ force: compact || isAsked, isWanted }))
    ignoreFailure(readUsageLogins(isWanted))
    return () => {
      isGone = true
    }
  }, [isPaired, compact, refreshVersion])

  // Runs its cleanup on unmount, not when `visible` changes, and drops the preferred provider from
  // the shared store.
  useEffect(() => () => useUsagePanelStore.getState().setPreferredProviderId(null), [])

  return (
    <PanelActivity visible={visible}>
      <UsagePanelBody
        scope={scope}
        hostView={hostView}
        compact={compact}
        now={now}
        onOpenUsageSettings={onOpenUsageSettings}
      />
    </PanelActivity>
  )
}
