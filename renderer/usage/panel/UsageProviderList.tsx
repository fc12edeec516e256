/*
 * Renders the usage rows as a list that can be reordered by dragging, with the preferred provider
 * pinned on top under its own heading. Whether a paired host is given decides which of two
 * wrappers draws the rows and where their figures come from. A finished drag gives positions
 * within the draggable part only, and these are translated into the stored order of all providers.
 * A request in the panel store to reveal a provider waits until that provider is listed, and is
 * then used once.
 */
import { isSortable } from '@dnd-kit/react/sortable'
import { startTransition, useCallback, useEffect, useRef } from 'react'
import { unique } from '../../contracts/settings/collections.ts'
import { reorderVisibleSubset } from '../../contracts/settings/reorderVisibleSubset.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { DragProvider } from '../../shell/drag/DragProvider.tsx'
import { fetchRemoteProviderUsage } from '../reads/remoteUsage.ts'
import type { RemoteHostUsageView } from '../reads/useRemoteHostUsage.ts'
import { resolveUsageProviderId, splitPreferredUsageProvider } from '../usageProviders.ts'
import { useUsagePanelStore } from '../useUsagePanelStore.ts'
import { LocalUsageProviderRow } from './LocalUsageProviderRow.tsx'
import { toggleCollapsedProvider } from './collapsedProviders.ts'
import { UsageProviderRow } from './UsageProviderRow.tsx'
import type { UsageRow as Row } from './useUsageRows.ts'

type Props = {
  rows: readonly Row[]
  compact: boolean
  /** The paired host whose usage is shown. Undefined for the host on this machine. */
  pairedHost: { key: string; view: RemoteHostUsageView } | undefined
}

export function UsageProviderList({ rows, compact, pairedHost }: Props) {
  const preferredId = useUsagePanelStore((state) => state.preferredProviderId)
  const profiles = useSharedSettingsStore((state) => state.agentInstances)
  const collapsed = useSharedSettingsStore(({ usage }) => usage.collapsedProviders)
  const list = useRef<HTMLDivElement>(null)
  useReveal(list, rows)
  // The indexes of a drag count within `rest`, so the same array has to supply the draggable rows
  // below and the ids in storeOrder.
  const { current, rest } = splitPreferredUsageProvider(
    rows,
    preferredId ? resolveUsageProviderId(preferredId, undefined, profiles) : undefined,
  )

  // The pinned row passes index 0, as the first row of `rest` does. It can't be dragged, so its
  // index never becomes the source of a move.
  const row = ({ id, label }: Row, index: number, isDraggable: boolean) => {
    const place = {
      id,
      label,
      index,
      compact,
      collapsed: collapsed.includes(id),
      draggable: isDraggable,
      onToggleCollapse: toggleCollapsedProvider,
    }
    return pairedHost ? (
      <PairedUsageProviderRow key={id} {...place} host={pairedHost} />
    ) : (
      <LocalUsageProviderRow key={id} {...place} />
    )
  }
  return (
    <div ref={list} className="flex flex-col gap-2">
      <DragProvider
        onDragEnd={({ canceled, operation: { source } }) => {
          // A canceled drag, or one that ends where it began, leaves the stored order alone. The
          // isSortable check also narrows the source, so that its two indexes can be read.
          if (canceled || !isSortable(source) || source.index === source.initialIndex) return
          storeOrder(rows, rest, source.initialIndex, source.index)
        }}
      >
        {current && (
          <section aria-label={t('Current')}>
            <h3 className="px-1 pb-1 text-xs font-medium text-muted">{t('Current')}</h3>
            {row(current, 0, false)}
          </section>
        )}
        {rest.map((each, index) => row(each, index, true))}
      </DragProvider>
    </div>
  )
}

/** Stores the new order. Providers that aren't shown now, such as another machine's, keep their positions. */
function storeOrder(rows: readonly Row[], rest: readonly Row[], from: number, to: number): void {
  const { usage, setUsageSetting } = useSharedSettingsStore.getState()
  const ids = (list: readonly Row[]) => list.map(({ id }) => id)
  // Adding the shown ids gives a position to providers that aren't stored yet. With a, x, b stored
  // and a, b, c shown, the joined list is a, x, b, a, b, c before duplicates are dropped. So x
  // keeps its place though it isn't shown.
  const order = unique([...usage.providerOrder, ...ids(rows)])
  // The pinned provider must stay out of the visible ids, because `from` and `to` don't count it.
  startTransition(() => setUsageSetting('providerOrder', reorderVisibleSubset(order, ids(rest), from, to)))
}

function PairedUsageProviderRow({
  host: { key, view },
  ...place
}: Omit<Parameters<typeof LocalUsageProviderRow>[0], 'key'> & { host: NonNullable<Props['pairedHost']> }) {
  const { id } = place
  // UsageProviderRow is memoized, so the callback keeps its identity until the host or the
  // provider changes.
  const refresh = useCallback(
    () => void fetchRemoteProviderUsage(key, true, { providerIds: [id], force: true }),
    [key, id],
  )
  // The refreshing flag belongs to the whole host, so all its rows spin together. Without a
  // snapshot for this id, the row shows a status text.
  return (
    <UsageProviderRow
      {...place}
      showAccount
      snapshot={view.usage.snapshots.find(({ providerId }) => providerId === id)}
      refreshing={view.usage.refreshing}
      refreshDisabled={!view.canRefresh}
      onRefresh={refresh}
    />
  )
}

/** Scrolls to the requested provider once its row is rendered. */
function useReveal(list: React.RefObject<HTMLElement | null>, rows: readonly Row[]): void {
  const request = useUsagePanelStore((state) => state.revealRequest)
  // A request for an unlisted provider stays in the store until this turns true. The effect
  // depends on this boolean and not on `rows`, so a new array alone doesn't cancel a waiting
  // frame.
  const isListed = rows.some(({ id }) => id === request?.providerId)
  useEffect(() => {
    if (!request || !isListed) return
    const frame = requestAnimationFrame(() => {
      // UsageProviderRow sets this attribute. Escaping keeps a quote or backslash in an id from
      // breaking the quoted value.
      const selector = `[data-usage-provider-id="${CSS.escape(request.providerId)}"]`
      list.current?.querySelector(selector)?.scrollIntoView({ block: 'nearest' })
      // Forget the request, or the panel would scroll to this provider each time it opens.
      useUsagePanelStore.setState({ revealRequest: null })
    })
    // A newer request cancels the waiting frame, which would otherwise clear that newer request
    // from the store.
    return () => cancelAnimationFrame(frame)
  }, [list, request, isListed])
}
