/*
 * Shows added and removed line counts as signed, coloured numbers, either rolling or as plain
 * text. It renders nothing when neither count is positive.
 */
import { AnimatedNumber } from './AnimatedNumber.tsx'

export type DiffStatChipProps = {
  insertions: number
  deletions: number
  animated?: boolean
  className?: string
}

export function DiffStatChip(props: DiffStatChipProps) {
  const {
    insertions,
    deletions,
    animated,
    className = 'inline-flex shrink-0 items-center gap-1 text-xs',
  } = props
  if (insertions <= 0 && deletions <= 0) return null
  // A count of zero gives false, which React doesn't render: 12 insertions and 0 deletions show
  // just "+12".
  const count = (value: number, sign: string, color: string) =>
    value > 0 &&
    (animated ? (
      <AnimatedNumber value={value} prefix={sign} className={color} />
    ) : (
      <span className={`tabular-nums ${color}`}>{`${sign}${value}`}</span>
    ))
  return (
    <span className={className}>
      {count(insertions, '+', 'text-success')}
      {count(deletions, '-', 'text-danger')}
    </span>
  )
}
