/*
 * Words the time between two millisecond timestamps in its largest fitting unit.
 */
import { t } from '../../frame/text/t.ts'

export function formatUsageUpdatedAgo(time: number, now: number): string {
  // A time in the future counts as zero.
  const seconds = Math.max(0, Math.round((now - time) / 1000))
  if (seconds < 5) return t('just now')
  if (seconds < 60) return t('{seconds}s ago', { seconds })
  // Rounds to the nearest, so 90 seconds give "2m ago".
  const minutes = Math.round(seconds / 60)
  if (minutes < 60) return t('{minutes}m ago', { minutes })
  const hours = Math.round(minutes / 60)
  if (hours < 24) return t('{hours}h ago', { hours })
  return t('{days}d ago', { days: Math.round(hours / 24) })
}
