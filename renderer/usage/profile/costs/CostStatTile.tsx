/*
 * Shows one labelled figure as a dt and dd pair, so the parent has to be a dl. Long text is
 * truncated.
 */
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'

export function CostStatTile({
  label,
  value,
  title,
}: {
  label: string
  value: string
  title?: string | undefined
}) {
  return (
    <ContentSurface title={title} className="min-w-0 px-3 py-2.5">
      <dt className="truncate text-xs text-muted">{label}</dt>
      <dd className="truncate text-lg font-semibold tabular-nums">{value}</dd>
    </ContentSurface>
  )
}
