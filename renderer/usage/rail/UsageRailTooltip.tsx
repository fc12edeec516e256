/*
 * Renders the tooltips of the rail: the details of one provider for a ring, and a list of the
 * remaining providers for the overflow button. UsageRailTooltip receives its snapshot from the
 * ring and hands one clock value to all its lines, so that their reset times and paces refer to
 * the same moment. UsageRailOverflow receives only ids and labels, so its lines read the snapshots
 * themselves. Both use a status text when they have no figures to show.
 */
import { pickUsageRings, ringGroupsFor } from '../../contracts/records/usage/usageRings.ts'
import type { ProviderUsageSnapshot, UsageWindow } from '../../contracts/records/usage/usageSnapshot.ts'
import { t } from '../../frame/text/t.ts'
import { ProviderUsageCircle } from '../meters/ProviderUsageCircle.tsx'
import { UsageCostLine } from '../meters/UsageCostLine.tsx'
import { UsagePaceLine } from '../meters/UsagePaceLine.tsx'
import { useUsageClock } from '../reads/useUsageClock.ts'
import { useProviderUsageSnapshot } from '../snapshots/useProviderUsageStore.ts'
import {
  formatTimeToReset,
  formatUsageAmount,
  formatUsageWindowValue,
  sharedResetText,
  usageStatusText,
  usageWindowLabel,
} from '../usageFormat.ts'
import { usagePaceLine } from '../usagePace.ts'
import { useSelectedRingGroup } from './useSelectedRingGroup.ts'

type Props = {
  id: string
  label: string
  snapshot: ProviderUsageSnapshot | undefined
  /** Whether the user can switch the usage ring to other limits. */
  swappable: boolean
}

export function UsageRailTooltip({ id, label, snapshot, swappable }: Props) {
  const now = useUsageClock()
  // If there is a shared text, it appears once in the heading and the lines below leave out their
  // own reset times.
  const sharedReset = sharedResetText(snapshot, now)
  // Limits take precedence over costs. The status text covers the rest: a missing snapshot, a
  // status other than ok, and an ok snapshot with neither limits nor costs.
  return (
    <div className="flex w-56 flex-col gap-1.5 text-xs">
      <div className="flex justify-between gap-3">
        <span className="truncate font-medium">{label}</span>
        <span className="shrink-0 text-muted tabular-nums">
          {[snapshot?.plan, sharedReset].filter(Boolean).join(' · ')}
        </span>
      </div>
      {snapshot?.status === 'ok' && snapshot.windows.length > 0 ? (
        snapshot.windows.map((window) => (
          <WindowLines key={window.id} window={window} now={now} showReset={!sharedReset} />
        ))
      ) : snapshot?.status === 'ok' && snapshot.cost ? (
        <UsageCostLine snapshot={snapshot} />
      ) : (
        <p className="text-muted">{usageStatusText(snapshot, { appName: label, providerId: id })}</p>
      )}
      {swappable && <p className="text-2xs text-muted">{t('Right-click to show other limits.')}</p>}
    </div>
  )
}

function WindowLines({ window, now, showReset }: { window: UsageWindow; now: number; showReset: boolean }) {
  const pace = usagePaceLine(window, now)
  // Parts that are false or empty are filtered out before joining, so no stray separator remains.
  // If only the value is left, it stands alone.
  const details = [showReset && formatTimeToReset(window.resetsAt, now), formatUsageAmount(window)]
  return (
    <div>
      <p className="flex justify-between gap-3 tabular-nums">
        <span className="truncate text-muted">{usageWindowLabel(window)}</span>
        <span className="shrink-0">
          {[...details, formatUsageWindowValue(window)].filter(Boolean).join(' · ')}
        </span>
      </p>
      {pace && <UsagePaceLine pace={pace} className="text-2xs" />}
    </div>
  )
}

type OverflowProps = {
  providers: readonly { id: string; label: string }[]
  connectionId: string | undefined
}

export function UsageRailOverflow({ providers, connectionId }: OverflowProps) {
  return (
    <div className="flex w-56 flex-col gap-1.5 text-xs">
      <p className="font-medium">{t('More usage')}</p>
      {providers.map((provider) => (
        <OverflowLine key={provider.id} {...provider} connectionId={connectionId} />
      ))}
    </div>
  )
}

/**
 * Reads its snapshot with hooks, so each provider needs its own component: the length of the list
 * can change between renders.
 */
function OverflowLine(props: { id: string; label: string; connectionId: string | undefined }) {
  const { id, label, connectionId } = props
  const snapshot = useProviderUsageSnapshot(id, connectionId)
  const windows = snapshot?.windows ?? []
  // The same lookup as for the rings in the rail, so a provider shows the same limits whether it
  // is drawn there or listed here.
  const ringGroup = useSelectedRingGroup(id, ringGroupsFor(id, windows))
  const { outer, inner } = pickUsageRings(id, windows, ringGroup)
  // A missing ring adds no entry. Limits of 41.6 and 7.2 percent become "42% · 7%", and without
  // the second only "42%" remains. If both are missing, the joined text is empty and the status
  // text replaces it.
  const values = [outer, inner].flatMap((window) => (window ? `${Math.round(window.usedPercent)}%` : []))
  return (
    <p className="flex items-center gap-2">
      <ProviderUsageCircle
        kind={id}
        windows={windows}
        size={16}
        showProviderIcon={false}
        ringGroup={ringGroup}
      />
      <span className="min-w-0 flex-1 truncate">{label}</span>
      <span className="shrink-0 text-muted tabular-nums">
        {values.join(' · ') || usageStatusText(snapshot, { appName: label, providerId: id })}
      </span>
    </p>
  )
}
