/*
 * Shows an outcome as a coloured icon with a label. The functions from runState decide the tone
 * and the wording, and the table here maps the tone to a look.
 */
import { CircleCheck, CircleDashed, CircleMinus, CircleX, LoaderCircle, type LucideIcon } from 'lucide-react'
import { type Outcome, outcomeLabel, type OutcomeTone, outcomeTone } from './runState.ts'

/**
 * The Record type demands an entry for each tone, so a new tone doesn't compile until it has a
 * look.
 */
const LOOKS: Record<OutcomeTone, { Icon: LucideIcon; color: string }> = {
  success: { Icon: CircleCheck, color: 'text-success' },
  danger: { Icon: CircleX, color: 'text-danger' },
  accent: { Icon: LoaderCircle, color: 'text-accent motion-safe:animate-spin' },
  warning: { Icon: CircleDashed, color: 'text-warning' },
  muted: { Icon: CircleMinus, color: 'text-muted' },
}

/** Shows the state of a CI run, or of one of its jobs or steps. */
export function ActionsStatusBadge({ outcome, showLabel = true }: { outcome: Outcome; showLabel?: boolean }) {
  const { Icon, color } = LOOKS[outcomeTone(outcome)]
  // Rendered even if showLabel is false, then for screen readers alone, because the icon is hidden
  // from them.
  const label = outcomeLabel(outcome)
  return (
    <span title={label} className="inline-flex shrink-0 items-center gap-1.5">
      <Icon aria-hidden className={`size-4 shrink-0 ${color}`} />
      <span className={showLabel ? '' : 'sr-only'}>{label}</span>
    </span>
  )
}
