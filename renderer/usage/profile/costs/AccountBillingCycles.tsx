/*
 * Shows a card for each snapshot that isBillingCycleSnapshot accepts, and nothing at all if there
 * are none. The list reads the clock once and hands the same time to its cards, so their reset
 * texts agree with each other. Each card then picks what its snapshot contains, from usage windows
 * and credits to cost and tokens, and leaves out the parts without data instead of showing zeros.
 */
import { AgentProviderIcon } from '../../../agents/icon/AgentProviderIcon.tsx'
import type { ProviderUsageSnapshot } from '../../../contracts/records/usage/usageSnapshot.ts'
import { t } from '../../../frame/text/t.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { UsageCreditsRow } from '../../meters/UsageCostLine.tsx'
import { UsageWindowBars } from '../../meters/UsageWindowBars.tsx'
import { useUsageClock } from '../../reads/useUsageClock.ts'
import {
  formatCompactNumber,
  formatUsageMoney,
  hasMeaningfulCredits,
  sharedResetText,
} from '../../usageFormat.ts'
import { CATEGORIES, categoryLabel } from './breakdownSegments.ts'
import { InfoPopoverButton } from '../../InfoPopoverButton.tsx'
import { isBillingCycleSnapshot } from './isBillingCycleSnapshot.ts'

type Props = {
  snapshots: readonly ProviderUsageSnapshot[]
  /**
   * Maps provider ids to names. A provider that is missing here is shown with its id.
   */
  providerLabels: ReadonlyMap<string, string>
}

/** Shows the billing cycles of the agents' accounts, as reported by their providers. */
export function AccountBillingCycles({ snapshots, providerLabels }: Props) {
  const now = useUsageClock()
  // filter returns a new array, so sorting it doesn't reorder the caller's snapshots. The fixed
  // order keeps the cards in place however the snapshots arrive. The provider id is also the React
  // key, so it must be unique among the cycles.
  const cycles = snapshots
    .filter(isBillingCycleSnapshot)
    .sort((a, b) => a.providerId.localeCompare(b.providerId))
  // This must stay below useUsageClock, because React requires the same hooks on each render, with
  // or without cycles.
  if (cycles.length === 0) return null
  const title = t('Billing cycles')
  return (
    <section
      aria-label={title}
      data-testid="profile-account-billing-cycles"
      className="flex flex-col gap-2 border-t border-separator pt-6"
    >
      <header className="flex items-center gap-1">
        <h2 className="text-sm font-medium">{title}</h2>
        <InfoPopoverButton label={t('About billing cycles')}>
          <p>
            {t('What your accounts have used in their current billing periods, as far as it is known here.')}
          </p>
        </InfoPopoverButton>
        <span className="ml-auto text-xs text-muted">{t('As last reported')}</span>
      </header>
      <div className="grid gap-2 @min-[760px]:grid-cols-2">
        {cycles.map((snapshot) => (
          <BillingCycle
            key={snapshot.providerId}
            snapshot={snapshot}
            label={providerLabels.get(snapshot.providerId) ?? snapshot.providerId}
            now={now}
          />
        ))}
      </div>
    </section>
  )
}

function BillingCycle({
  snapshot,
  label,
  now,
}: {
  snapshot: ProviderUsageSnapshot
  label: string
  now: number
}) {
  // A cost that is marked as estimated isn't shown further down, in keeping with the heading "As
  // last reported".
  const { providerId, plan, windows, credits, cost, tokens } = snapshot
  // If there is a shared text, it goes into the card's header and the bars get showReset as false,
  // so the time isn't repeated. Otherwise the bars are told to show it.
  const resetLabel = sharedResetText(snapshot, now)
  // A missing total counts as 0, which hides both the token fact and the line of categories, even
  // if single categories have counts.
  const total = tokens?.total ?? 0
  // Entries without content are filtered out before they are joined, so a card with no tokens
  // shows only the reset text, without a stray dot.
  const facts = [
    total > 0 && t('{count} tokens', { count: formatCompactNumber(total) }),
    resetLabel && t('resets in {resetLabel}', { resetLabel }),
  ]
  // An empty array makes flatMap skip a category, so this filters and formats in one step. Counts
  // of 1200, 0 and 300 leave two entries, in the order of CATEGORIES.
  const categories = CATEGORIES.flatMap((id) => {
    const count = tokens?.[id] ?? 0
    return count > 0 ? [`${categoryLabel(id)} ${formatCompactNumber(count)}`] : []
  })
  return (
    <ContentSurface
      data-testid={`account-cycle-${providerId}`}
      className="flex min-w-0 flex-col gap-3 p-3 text-sm"
    >
      <div className="flex items-center gap-2">
        <AgentProviderIcon kind={providerId} fallbackLabel={label} />
        <span className="truncate font-medium">{label}</span>
        {plan && <span className="truncate text-xs text-muted">{plan}</span>}
        <span className="ml-auto shrink-0 text-xs text-muted tabular-nums">
          {facts.filter(Boolean).join(' · ')}
        </span>
      </div>
      {windows.length > 0 && <UsageWindowBars windows={windows} showReset={!resetLabel} />}
      {credits && hasMeaningfulCredits(credits, windows) && (
        <UsageCreditsRow credits={credits} showSeparator={windows.length > 0} />
      )}
      {cost && !cost.estimated && (
        <p className="flex justify-between gap-3 text-xs">
          <span className="text-muted">
            {t('Cost')} ({cost.period})
          </span>
          <span className="tabular-nums">{formatUsageMoney(cost.amount, cost.currency)}</span>
        </p>
      )}
      {total > 0 && categories.length > 0 && <p className="text-xs text-muted">{categories.join(' · ')}</p>}
    </ContentSurface>
  )
}
