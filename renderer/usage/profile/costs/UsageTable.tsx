/*
 * Ranks a profile's usage in a table, grouped by model, provider, account or day. The chosen
 * grouping selects the buckets, `basis` turns the totals of each into an amount, and the rows are
 * sorted before the list is cut, so the short list holds the highest-ranked ones. The largest and
 * the total amount are worked out here over the full list and passed down, since a row can't scale
 * its bar or its share alone.
 */
import { useState } from 'react'
import type { CostBucket, ProfileCostStats } from '../../../contracts/records/usage/profile.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { t } from '../../../frame/text/t.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { sumBy } from '../../statistics/sums.ts'
import type { CostBasis } from './costBasis.ts'
import { compareUsageRows, rowsOf, type UsageGrouping } from './usageRows.ts'
import { UsageTableRow } from './UsageTableRow.tsx'

type Props = {
  stats: ProfileCostStats
  basis: CostBasis
  locale: string
  onOpenModel: (key: string) => void
}

/**
 * The number of rows shown at first. Several years have a thousand days, and users look for the most
 * expensive ones.
 */
const FIRST_ROWS = 50

export function UsageTable({ stats, basis, locale, onOpenModel }: Props) {
  const [grouping, setGrouping] = useState<UsageGrouping>('models')
  const [showsAll, setShowsAll] = useState(false)
  const amountOf = ({ totals }: CostBucket) => basis.amountOf(totals)
  const all = rowsOf(stats, grouping)
  // One row with a known amount is enough to rank by cost. The table is ranked by tokens only if
  // no row has one.
  const hasAmounts = all.some((row) => amountOf(row) !== undefined)
  // `toSorted` copies, so the arrays in `stats` keep their order. With -1 for an unknown cost, the
  // amounts 3, unknown and 0 are ranked as 3, 0, unknown.
  const rows = all.toSorted(
    compareUsageRows((row) => (hasAmounts ? (amountOf(row) ?? -1) : row.totals.tokens)),
  )
  // An unknown amount counts as 0 here, so it changes neither the maximum nor the sum. Hidden rows
  // are included, which keeps bars and shares the same when the list is expanded.
  const amounts = rows.map((row) => amountOf(row) ?? 0)
  const costHeading = basis.isEstimate ? t('Estimated cost') : t('Billed cost')
  const headings = {
    models: t('Model'),
    providers: t('Provider'),
    accounts: t('Account'),
    days: t('Day'),
  }
  return (
    <section className="flex flex-col gap-2">
      <header className="flex flex-wrap items-center justify-between gap-2">
        <h2 className="text-sm font-medium">{t('Usage')}</h2>
        <SegmentedTabs<UsageGrouping>
          ariaLabel={t('Group by')}
          shape="rounded"
          active={grouping}
          onChange={(next) => {
            setGrouping(next)
            // A new grouping starts with the short list again, even if the previous one was
            // expanded.
            setShowsAll(false)
          }}
          tabs={[
            { id: 'models', label: t('Models') },
            { id: 'providers', label: t('Providers') },
            { id: 'accounts', label: t('Accounts') },
            { id: 'days', label: t('Days') },
          ]}
        />
      </header>
      <ContentSurface className="overflow-hidden">
        <table className="profile-usage-table">
          <thead>
            <tr>
              <th scope="col">{headings[grouping]}</th>
              <th scope="col">{costHeading}</th>
              <th scope="col">{t('Tokens')}</th>
              <th scope="col">{t('Without a price')}</th>
            </tr>
          </thead>
          <tbody>
            {rows.slice(0, showsAll ? undefined : FIRST_ROWS).map((row) => (
              <UsageTableRow
                key={row.key}
                row={row}
                grouping={grouping}
                amountOf={basis.amountOf}
                formatCost={basis.formatCost}
                largestAmount={amounts.reduce((most, amount) => Math.max(most, amount), 0)}
                totalAmount={basis.amountOf(stats.totals) ?? sumBy(amounts, (amount) => amount)}
                costHeading={costHeading}
                fallbackLabel={t('Unknown')}
                locale={locale}
                onOpenModel={onOpenModel}
              />
            ))}
          </tbody>
        </table>
      </ContentSurface>
      {!showsAll && rows.length > FIRST_ROWS && (
        <Button size="sm" variant="ghost" className="self-center" onPress={() => setShowsAll(true)}>
          {t('Show all {count}', { count: rows.length })}
        </Button>
      )}
    </section>
  )
}
