/*
 * Draws the first providers as sortable ring buttons and gathers the others behind a button with
 * their number. Each ring reads its own snapshot, derives the groups of limits that it can show
 * and looks up the selected one. A press passes the provider to the usage panel, sorting is
 * reported through onReorder, and the context menu stores another group in the shared settings.
 * The components keep no state: a new order or group arrives again through the props and the
 * settings store.
 */
import { Check } from 'lucide-react'
import { startTransition } from 'react'
import { ringGroupsFor } from '../../contracts/records/usage/usageRings.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { ContextMenuTrigger } from '../../frame/controls/menu/ContextMenuTrigger.tsx'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { t } from '../../frame/text/t.ts'
import { DeferredListSorting } from '../../shell/deferred/deferredFeatures.ts'
import { LateDragArea } from '../../shell/drag/LateDragArea.tsx'
import { useAreaSortable } from '../../shell/drag/useDragMember.ts'
import { ProviderUsageCircle } from '../meters/ProviderUsageCircle.tsx'
import { useProviderUsageSnapshot } from '../snapshots/useProviderUsageStore.ts'
import { openUsagePanel, revealUsageProvider } from '../useUsagePanelStore.ts'
import { UsageRailOverflow, UsageRailTooltip } from './UsageRailTooltip.tsx'
import { useSelectedRingGroup } from './useSelectedRingGroup.ts'

export type RailProvider = { id: string; label: string }

type Props = {
  providers: readonly RailProvider[]
  /**
   * May be greater than the number of providers. Then all of them get a ring and the overflow
   * button is left out.
   */
  shownCount: number
  orientation: 'row' | 'column'
  onReorder: (from: number, to: number) => void
  /** The connection key of the paired host whose usage is shown. Undefined for this machine. */
  connectionId: string | undefined
}

/**
 * These 28 pixels and the gap of 4 between the buttons make up the slot width of 32 with which
 * SidebarUsageRail calculates. Change them together, or the rings no longer fit the measured row.
 * The overflow button has the same size because it takes up one slot.
 */
const RING_BUTTON = 'size-7 min-w-7 rounded-full p-0'

export function UsageRail({ providers, shownCount, orientation, onReorder, connectionId }: Props) {
  // Contains the orientation, so that a provider's ring in a row and its ring in a column have
  // different drag ids.
  const group = `usage-rail-${orientation}`
  // With 9 providers and a shownCount of 6, this holds the last 3, and the button shows "+3".
  const rest = providers.slice(shownCount)
  const tooltip = { delay: 150, offset: 8, placement: orientation === 'row' ? 'top' : 'right' } as const
  return (
    <div className={`flex items-center gap-1 ${orientation === 'column' ? 'flex-col' : ''}`}>
      <LateDragArea
        preload={DeferredListSorting.preload}
        toolkit={(area) => <DeferredListSorting area={area} onSort={onReorder} />}
      >
        {providers.slice(0, shownCount).map((provider, index) => (
          <UsageRailItem
            key={provider.id}
            {...provider}
            index={index}
            group={group}
            connectionId={connectionId}
            tooltip={tooltip}
          />
        ))}
      </LateDragArea>
      {rest.length > 0 && (
        <Tooltip {...tooltip} content={<UsageRailOverflow providers={rest} connectionId={connectionId} />}>
          <Button
            isIconOnly
            variant="ghost"
            aria-label={t(
              '{count, plural, one {Usage of # more provider} other {Usage of # more providers}}',
              {
                count: rest.length,
              },
            )}
            className={`${RING_BUTTON} text-2xs text-muted tabular-nums`}
            onPress={openUsagePanel}
          >
            {`+${rest.length}`}
          </Button>
        </Tooltip>
      )}
    </div>
  )
}

type ItemProps = RailProvider & {
  index: number
  group: string
  connectionId: string | undefined
  tooltip: { delay: number; offset: number; placement: 'top' | 'right' }
}

/**
 * A component of its own for each ring, because the snapshot, the selected group and the sorting
 * need hooks, which can't run inside the map callback of the rail.
 */
function UsageRailItem({ id, label, index, group, connectionId, tooltip }: ItemProps) {
  const snapshot = useProviderUsageSnapshot(id, connectionId)
  // Without a snapshot, the ring is drawn from an empty list of limits.
  const windows = snapshot?.windows ?? []
  const groups = ringGroupsFor(id, windows)
  const selectedGroup = useSelectedRingGroup(id, groups)
  // The type and the accepted type are the same group, so a ring can only be dropped among the
  // rings of its own orientation.
  const { ref } = useAreaSortable({
    id: `${group}:${id}`,
    index,
    type: group,
    accept: group,
    group,
    data: { id },
  })
  // Must match the condition in RingMenu. Otherwise the tooltip would mention a right-click where
  // there is no menu, or keep quiet about an existing one.
  const isSwappable = groups.length > 1
  const ring = (
    <Button
      ref={ref}
      isIconOnly
      variant="ghost"
      aria-label={t('Usage of {label}', { label })}
      className={RING_BUTTON}
      onPress={() => revealUsageProvider(id)}
    >
      <ProviderUsageCircle kind={id} windows={windows} ringGroup={selectedGroup} />
    </Button>
  )
  return (
    <RingMenu providerId={id} groups={groups} selected={selectedGroup}>
      <Tooltip
        {...tooltip}
        content={<UsageRailTooltip id={id} label={label} snapshot={snapshot} swappable={isSwappable} />}
      >
        {ring}
      </Tooltip>
    </RingMenu>
  )
}

type RingMenuProps = {
  providerId: string
  groups: ReturnType<typeof ringGroupsFor>
  selected: string | undefined
  children: React.ReactElement
}

/** Lets the user select which of a provider's limits its ring shows, if there are several. */
function RingMenu({ providerId, groups, selected, children }: RingMenuProps) {
  // With one group or none there is nothing to choose, so the ring gets neither a menu nor the
  // wrapping element.
  if (groups.length < 2) return children
  const items = groups.map(({ key, label }) => ({
    id: key,
    label: t('Show {label}', { label }),
    ...(key === selected && { icon: <Check /> }),
  }))
  return (
    <ContextMenuTrigger
      items={items}
      onAction={(key) => {
        // Reads the settings at the moment of the choice, so that a selection made since the last
        // render isn't overwritten.
        const { usage, setUsageSetting } = useSharedSettingsStore.getState()
        // The setting holds the choices for all providers in one object, so the others must be
        // copied along. Only the entry of this provider changes.
        const chosen = { ...usage.selectedRingGroups, [providerId]: key }
        startTransition(() => setUsageSetting('selectedRingGroups', chosen))
      }}
    >
      <div>{children}</div>
    </ContextMenuTrigger>
  )
}
