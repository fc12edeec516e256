/*
 * Shows line counts such as `+3 −1`. The `img` role lets the label replace the bare signs for
 * screen readers.
 */
import { t } from '../../../frame/text/t.ts'

export function ChangeCounts({ additions, deletions }: { additions: number; deletions: number }) {
  return (
    <span
      role="img"
      aria-label={t('{additions} lines added, {deletions} removed', { additions, deletions })}
      className="shrink-0 tabular-nums"
    >
      <span className="text-success">+{additions}</span> <span className="text-danger">−{deletions}</span>
    </span>
  )
}
