/*
 * Renders one bucket as a table row with its name, cost, tokens and unpriced tokens. The amount
 * comes from the same `amountOf` that the table ranks by, and is divided by `largestAmount` for
 * the bar and by `totalAmount` for the share. Only model rows open something: a click on the row
 * or on the button inside it passes the row's key to `onOpenModel`.
 */
import { AgentProviderIcon } from '../../../agents/icon/AgentProviderIcon.tsx'
import type { CostBucket } from '../../../contracts/records/usage/profile.ts'
import { t } from '../../../frame/text/t.ts'
import { formatUsageShare } from '../../usageFormat.ts'
import type { CostBasis } from './costBasis.ts'
import { modelProviderKind, providerColor } from './providerColor.ts'
import type { UsageGrouping } from './usageRows.ts'

type Props = Pick<CostBasis, 'amountOf' | 'formatCost'> & {
  row: CostBucket
  grouping: UsageGrouping
  largestAmount: number
  totalAmount: number
  costHeading: string
  fallbackLabel: string
  locale: string
  onOpenModel: (key: string) => void
}

/**
 * Keeps small amounts visible. An amount of 1 next to a largest one of 1000 would fill 0.1% of the
 * width, but gets 4%. Below that, bars are no longer proportional.
 */
const LEAST_BAR_PERCENT = 4

/** A table row with four columns, shown as a card if there isn't enough space. */
export function UsageTableRow(props: Props) {
  const { row, grouping, largestAmount, totalAmount, formatCost, locale, onOpenModel } = props
  const { key, totals } = row
  // Uses `||` and not `??`, so that an empty label is replaced too.
  const label = row.label || props.fallbackLabel
  const amount = props.amountOf(totals)
  const isDay = grouping === 'days'
  // A model's key starts with its provider, which has to be cut out and may be missing. For
  // providers and accounts, the key itself selects the icon and the color.
  const provider = isDay ? undefined : grouping === 'models' ? modelProviderKind(key) : key
  // An amount of 0 gets no bar, because the least width would make it look like a cost. It can
  // still have a share of 0. Both conditions also rule out a division by zero and narrow `amount`
  // to a number.
  const hasBar = !isDay && amount !== undefined && amount > 0 && largestAmount > 0
  const hasShare = !isDay && amount !== undefined && totalAmount > 0
  const count = (value: number) => value.toLocaleString(locale)
  const opens = grouping === 'models'
  const name = (
    <>
      {provider && <AgentProviderIcon kind={provider} fallbackLabel={label} />}
      <span className="truncate">{label}</span>
    </>
  )
  const nameClass = 'flex min-w-0 max-w-full items-center gap-2 text-start font-medium'
  return (
    <tr
      className={`profile-usage-row ${opens ? 'hover:bg-default-soft' : ''}`}
      // Don't open the dialog if the user is selecting text to copy it.
      onClick={() => opens && getSelection()?.isCollapsed !== false && onOpenModel(key)}
    >
      <th scope="row" className="min-w-0 font-normal">
        {opens ? (
          <button
            type="button"
            className={`${nameClass} rounded-sm outline-focus focus-visible:outline-2`}
            onClick={(event) => {
              // Otherwise the click would bubble to the row and call `onOpenModel` a second time.
              event.stopPropagation()
              onOpenModel(key)
            }}
          >
            {name}
          </button>
        ) : (
          <span className={nameClass}>{name}</span>
        )}
        {hasBar && (
          <span className="mt-1.5 block h-0.5 overflow-hidden rounded-full">
            <span
              className="block h-full rounded-full"
              style={{
                width: `${Math.max(LEAST_BAR_PERCENT, (amount / largestAmount) * 100)}%`,
                backgroundColor: provider ? providerColor(provider) : 'var(--foreground)',
              }}
            />
          </span>
        )}
      </th>
      <td>
        <CellLabel>{props.costHeading}</CellLabel>
        {formatCost(totals)}
        {hasShare && (
          <span className="ml-1.5 text-xs text-muted">{formatUsageShare(amount / totalAmount)}</span>
        )}
      </td>
      <td title={count(totals.tokens)}>
        <CellLabel>{t('Tokens')}</CellLabel>
        {count(totals.tokens)}
      </td>
      <td className={totals.unpricedTokens === 0 ? 'profile-usage-row__nothing' : ''}>
        <span className="@min-[640px]:hidden">{t('Without a price')}: </span>
        {count(totals.unpricedTokens)}
      </td>
    </tr>
  )
}

/**
 * Repeats the column's heading inside the cell for the narrow layout. It is hidden from screen
 * readers, which get the heading from the table.
 */
function CellLabel({ children }: { children: string }) {
  return (
    <span aria-hidden className="block text-2xs text-muted @min-[640px]:hidden">
      {children}
    </span>
  )
}
