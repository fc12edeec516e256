/*
 * Picks a short status text for a device: being the current device wins, then a live connection
 * state, then the time of last activity in days or months.
 */
import type { ProfileDevice } from '../../contracts/records/usage/profile.ts'
import { t } from '../../frame/text/t.ts'
import type { RemoteServerStatus } from '../../remote/servers/types.ts'

const DAY_MS = 86_400_000

export function deviceStatusHint(
  { isCurrent, lastActiveAt }: ProfileDevice,
  status: RemoteServerStatus | undefined,
  now: number = Date.now(),
): string | undefined {
  if (isCurrent) return t('This device')
  if (status === 'offline' || status === 'error') return t('Offline')
  if (status === 'connecting') return t('Connecting…')
  if (lastActiveAt === undefined) return status === 'online' ? t('Online') : undefined
  // Counts elapsed spans of 24 hours, not calendar days, so 45 days later gives "1 month ago".
  const days = Math.floor((now - lastActiveAt) / DAY_MS)
  if (days < 1) return t('Active today')
  if (days < 30) return t('{days, plural, one {# day} other {# days}} ago', { days })
  return t('{months, plural, one {# month} other {# months}} ago', { months: Math.floor(days / 30) })
}
