import { t } from '../../frame/text/t.ts'
import type { SplitPercent } from './useSplitPercent.ts'

type Props = {
  split: SplitPercent
  /** The direction of the divider's line. A vertical line is between panes side by side. */
  orientation: 'vertical' | 'horizontal'
  label?: string
}

/** The divider between the two panes of `useSplitPercent`. */
export function SplitDivider({ split, orientation, label = t('Resize split') }: Props) {
  return (
    <div
      role="separator"
      tabIndex={0}
      className="quorvane-pane-divider"
      aria-label={label}
      aria-orientation={orientation}
      aria-valuenow={Math.round(split.percent)}
      aria-valuemin={split.minPercent}
      aria-valuemax={split.maxPercent}
      onPointerDown={split.handleResizeStart}
      onKeyDown={split.handleResizeKeyDown}
    />
  )
}
