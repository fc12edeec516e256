/*
 * Draws the content of a breakdown tooltip: a heading with the limit's total, one row for each
 * listed part and, if parts were left over, a closing row that counts them. The figures arrive as
 * finished text from breakdownLines, so this component only decides which of them to place and
 * where the separators go.
 */
import type { UsageWindow } from '../../contracts/records/usage/usageSnapshot.ts'
import { t } from '../../frame/text/t.ts'
import { type BreakdownEntry, breakdownLines } from './breakdownLines.ts'

type Props = { label: string; window: UsageWindow; breakdown: readonly BreakdownEntry[] }

export function UsageBreakdown({ label, window, breakdown }: Props) {
  // `rest` is undefined when everything fits in the list, which drops the closing row. Rows are
  // keyed by name and index because two entries may have the same label.
  const { total, lines, rest } = breakdownLines(window, breakdown)
  return (
    <div className="flex flex-col gap-1 text-xs tabular-nums">
      <div className="flex justify-between gap-4 border-b border-separator pb-1">
        <span className="truncate font-medium">{label}</span>
        <span className="shrink-0">{total}</span>
      </div>
      {lines.map(({ label: name, amount, share, tokens }, index) => (
        <div key={`${name}:${index}`} className="flex justify-between gap-4">
          <span className="truncate">{name}</span>
          <span className="shrink-0">
            {amount}
            {share && <span className="ml-1 text-2xs text-muted">{share}</span>}
            {tokens && <span className="text-muted">{amount || share ? ` · ${tokens}` : tokens}</span>}
          </span>
        </div>
      ))}
      {rest && (
        <div className="flex justify-between gap-4 border-t border-separator pt-1 text-muted">
          <span>{t('{count} more', { count: rest.count })}</span>
          <span className="shrink-0">{rest.amounts}</span>
        </div>
      )}
    </div>
  )
}
