/*
 * Draws the usage rings of the sidebar for the machine in the current scope. useRailProviders
 * turns the settings and the snapshots of this window's host or a paired one into an ordered list,
 * and SidebarUsageRail passes that list to UsageRail. In a row, FittingRail measures the width and
 * decides how many rings are drawn, while a column has a fixed limit. A new order goes to the
 * shared settings and a chosen machine to the usage panel's store, so neither is kept in these
 * components.
 */
import { Gauge } from 'lucide-react'
import { startTransition, useLayoutEffect, useRef, useState } from 'react'
import { unique } from '../../contracts/settings/collections.ts'
import { reorderVisibleSubset } from '../../contracts/settings/reorderVisibleSubset.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { ComputerIcon } from '../../projects/machines/MachineIcon.tsx'
import { RemoteServerPicker } from '../../projects/machines/RemoteServerPicker.tsx'
import { remoteServers } from '../../remote/servers/state.ts'
import { useProviderUsageHydration } from '../reads/localUsage.ts'
import { useRemoteHostUsage } from '../reads/useRemoteHostUsage.ts'
import { type UsagePanelScope, useUsagePanelScope } from '../reads/useUsagePanelScope.ts'
import { useProviderUsageStore } from '../snapshots/useProviderUsageStore.ts'
import { usageSnapshotShowable } from '../usageFormat.ts'
import { orderUsageProviders, usageRowsFromSnapshots } from '../usageProviders.ts'
import { openUsagePanel, useUsagePanelStore } from '../useUsagePanelStore.ts'
import { UsageRail } from './UsageRail.tsx'

/**
 * The most rings in the collapsed sidebar. The button for the others comes on top of these: six
 * providers give four rings and "+2".
 */
const COLUMN_COUNT = 4
/** The width of a ring and the gap after it. */
const SLOT_PX = 32

/**
 * Shows the usage of each provider as a ring: in a row below the projects, or in a column when the sidebar is
 * collapsed.
 */
export function SidebarUsageRail({ orientation = 'row' }: { orientation?: 'row' | 'column' }) {
  const isOn = useSharedSettingsStore(({ usage }) => usage.showInSidebar)
  const scope = useUsagePanelScope()
  const { candidates, shown, isAwaited } = useRailProviders(scope, isOn)
  const hasPicker = useHasPicker(scope)
  // This return must stay below the hooks, because React needs the same hooks on every render.
  // Without any rings, the rail remains as long as there is a picker, so that the user can still
  // choose another machine.
  if (!isOn || (shown.length === 0 && !hasPicker)) return null

  // Both positions count only the shown rings, not the entries of the stored order.
  function reorder(from: number, to: number) {
    const { usage, setUsageSetting } = useSharedSettingsStore.getState()
    // Candidates that the stored order doesn't contain yet are added to it, so that a provider
    // that was never sorted also gets a position.
    const ids = (rows: typeof shown) => rows.map(({ id }) => id)
    // Providers that the rail doesn't show keep their positions.
    const order = reorderVisibleSubset(
      unique([...usage.providerOrder, ...ids(candidates)]),
      ids(shown),
      from,
      to,
    )
    startTransition(() => setUsageSetting('providerOrder', order))
  }
  // A function, because in a row the number of rings is known only after FittingRail has measured
  // its width.
  const rail = (shownCount: number) => (
    <UsageRail
      providers={shown}
      shownCount={shownCount}
      orientation={orientation}
      connectionId={scope.effectiveId}
      onReorder={reorder}
    />
  )
  const picker = hasPicker && <MachinePicker scope={scope} isIconOnly={orientation === 'column'} />

  if (orientation === 'column') {
    return (
      <div className="flex flex-col items-center gap-1">
        {picker}
        {shown.length > 0 ? (
          rail(COLUMN_COUNT)
        ) : (
          <IconButton label={t('Usage')} tooltipPlacement="right" onPress={openUsagePanel}>
            <Gauge />
          </IconButton>
        )}
      </div>
    )
  }
  return (
    <section aria-label={t('Usage')} className="border-t border-separator py-2 pr-3 pl-4">
      <div className="flex h-6 items-center justify-between gap-2">
        <h2 className="text-xs font-medium text-muted">{t('Usage')}</h2>
        {picker}
      </div>
      {shown.length > 0 ? (
        <FittingRail count={shown.length}>{rail}</FittingRail>
      ) : (
        // This text is as high as the usage rings, so that the rows below don't jump when the rings replace
        // it.
        <p className="min-h-7 text-xs/7 text-muted">{!isAwaited && t('No usage data')}</p>
      )}
    </section>
  )
}

/**
 * Returns the candidates as well as the shown providers, because reordering must also place those
 * without a ring.
 */
function useRailProviders(scope: UsagePanelScope, isOn: boolean) {
  const { providerOrder, disabledProviders, sidebarHiddenProviders } = useSharedSettingsStore(
    (state) => state.usage,
  )
  const profiles = useSharedSettingsStore((state) => state.agentInstances)
  const own = useProviderUsageStore((state) => state.snapshots)
  // Both sources are read on every render, because hooks can't be called conditionally.
  // scope.remote then decides which of them counts.
  const paired = useRemoteHostUsage(scope.effectiveId ?? '', { autoRead: isOn })
  useProviderUsageHydration(isOn && !scope.remote)

  const reported = paired.canRead ? paired.usage.snapshots : []
  const candidates = scope.remote
    ? usageRowsFromSnapshots(reported, providerOrder, paired.agents)
    : orderUsageProviders(providerOrder, disabledProviders, profiles)
  const snapshotOf = (id: string) =>
    scope.remote ? reported.find(({ providerId }) => providerId === id) : own[id]
  // usageRowsFromSnapshots doesn't receive the disabled providers, so they are removed here, but
  // only for the bound host. For any other paired host, that setting hides nothing.
  const shown = candidates.filter(({ id }) => {
    const snapshot = snapshotOf(id)
    if (scope.isBoundHost && disabledProviders.includes(id)) return false
    // Leave out agents without usage data, because their empty rings would mean nothing.
    return snapshot && !sidebarHiddenProviders.includes(id) && usageSnapshotShowable(snapshot)
  })
  // While this is true, the row leaves its text empty instead of claiming that there is no usage
  // data.
  return { candidates, shown, isAwaited: scope.remote && paired.canRead && !paired.usage.initialized }
}

/**
 * In a remote session the picker has no local entry, so one paired server is enough. Otherwise one
 * must be online, or the scope must already be remote: the user can then return to the local
 * machine even if the paired one has gone offline.
 */
function useHasPicker({ remote, remoteSession }: UsagePanelScope): boolean {
  return remoteServers(({ servers, runtime }) =>
    remoteSession
      ? servers.length > 0
      : remote || Object.values(runtime).some(({ status }) => status === 'online'),
  )
}

function MachinePicker({ scope, isIconOnly }: { scope: UsagePanelScope; isIconOnly: boolean }) {
  const label = t('Machine whose usage is shown')
  return (
    <RemoteServerPicker
      opensUpward
      value={scope.effectiveId}
      includeLocal={!scope.remoteSession}
      buttonClassName="-mr-1 text-xs text-muted"
      {...(isIconOnly && {
        trigger: (
          <IconButton label={label} tooltipPlacement="right">
            <ComputerIcon />
          </IconButton>
        ),
      })}
      onChange={(key) => useUsagePanelStore.getState().setDesktopId(key)}
    />
  )
}

/** Renders as many rings as fit into the sidebar, with space for the number of hidden ones. */
function FittingRail(props: { count: number; children: (shownCount: number) => React.ReactNode }) {
  const row = useRef<HTMLDivElement>(null)
  const [slots, setSlots] = useState(1)
  // A layout effect measures before the browser paints, so the initial guess of one slot isn't
  // visible.
  useLayoutEffect(() => {
    const element = row.current
    if (!element) return
    // The last ring needs no gap after it, so 4 pixels are added. At a width of 220, 224 / 32
    // gives 7 slots; without the addition it would be 6.
    const measure = () => setSlots(Math.max(1, Math.floor((element.clientWidth + 4) / SLOT_PX)))
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  // If not all rings fit, one slot goes to the button with the number of the others. With 7 slots,
  // 7 providers get 7 rings, but 9 get 6 rings and "+3".
  return <div ref={row}>{props.children(props.count <= slots ? props.count : Math.max(1, slots - 1))}</div>
}
