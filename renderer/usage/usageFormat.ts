import type {
  ProviderUsageSnapshot,
  UsageCredits,
  UsageWindow,
} from '../contracts/records/usage/usageSnapshot.ts'
import { msg, t } from '../frame/text/t.ts'
import { formatDecimal } from '../frame/util/formatDecimal.ts'
import { isClaudeUsageProvider } from './usageProviders.ts'

/*
 * Texts and numbers shared by all usage views. Money and whole numbers use the system's locale instead of the
 * app's language, because users compare them with bills.
 */

const minute = 60_000

export type UsageTone = 'danger' | 'warning' | 'normal' | 'unknown'

export function usageTone(usedPercent: number | undefined): UsageTone {
  if (usedPercent === undefined || !Number.isFinite(usedPercent)) return 'unknown'
  if (usedPercent >= 90) return 'danger'
  return usedPercent >= 70 ? 'warning' : 'normal'
}

const toneColors: Record<UsageTone, string> = {
  danger: 'var(--danger)',
  warning: 'var(--warning)',
  normal: 'var(--foreground)',
  unknown: 'var(--muted)',
}

export function usageToneColor(usedPercent: number | undefined): string {
  return toneColors[usageTone(usedPercent)]
}

export function formatTimeToReset(time: number, now: number): string
export function formatTimeToReset(time: number | undefined, now: number): string | undefined
export function formatTimeToReset(time: number | undefined, now: number): string | undefined {
  if (time === undefined || !Number.isFinite(time)) return undefined
  if (time <= now) return t('now')
  const total = Math.floor((time - now) / minute)
  const [days, hours, minutes] = [Math.floor(total / 1440), Math.floor((total % 1440) / 60), total % 60]
  if (days > 0) return hours > 0 ? t('{days}d {hours}h', { days, hours }) : t('{days}d', { days })
  if (hours > 0 && minutes === 0) return t('{hours}h', { hours })
  return hours > 0 ? t('{hours}h {minutes}m', { hours, minutes }) : t('{minutes}m', { minutes })
}

const windowLabels: Readonly<Record<string, ReturnType<typeof msg>>> = {
  'session-5h': msg('Session (5h)'),
  weekly: msg('Weekly', 'limit of a plan'),
  'weekly-opus': msg('Weekly · Opus'),
  'weekly-sonnet': msg('Weekly · Sonnet'),
  'weekly-fable': msg('Weekly · Fable'),
  monthly: msg('Monthly'),
  'extra-usage': msg('Extra usage'),
  'cursor-auto': msg('Cursor Models'),
  'cursor-api': msg('API'),
}

export function usageWindowLabel({ id, label, unit, limit }: UsageWindow): string {
  if (id === 'daily') return t(msg('Daily', 'limit of a plan'))
  // Show the host's own label for money or a monthly allowance, because it is more precise than ours.
  const isNamedByHost =
    (unit === 'usd' && limit !== undefined) ||
    (id === 'monthly' && (unit === 'requests' || label !== 'Monthly'))
  const known = Object.hasOwn(windowLabels, id) ? windowLabels[id] : undefined
  return isNamedByHost || !known ? label : t(known)
}

/** Returns the text to show instead of missing figures, or beside outdated ones. */
export function usageStatusText(
  snapshot: ProviderUsageSnapshot | undefined,
  { appName, providerId = snapshot?.providerId ?? '' }: { appName?: string; providerId?: string } = {},
  now = Date.now(),
): string {
  switch (snapshot?.status) {
    case undefined:
      return t('No usage data yet')
    case 'ok':
      return describeCredits(snapshot.credits)
    case 'auth-missing':
      return isClaudeUsageProvider(providerId) ? t('No usage data yet') : t('Sign in to see usage')
    case 'app-not-running':
      return appName
        ? t('Open {appName} to read its usage', { appName })
        : t('Open the app to read its usage')
    case 'rate-limited': {
      const until = snapshot.rateLimitedUntil
      if (until === undefined || until <= now) return t('Rate limited')
      return t('Rate limited, retry in {retry}', { retry: formatTimeToReset(until, now) })
    }
    case 'quota-hit':
      return t('Quota reached')
    case 'unsupported':
      return t("Usage isn't available for this provider")
    case 'error':
      return snapshot.error || t("Usage couldn't be loaded")
  }
}

function describeCredits(credits: UsageCredits | undefined): string {
  if (!credits) return t('No limits reported')
  if (credits.unlimited) return t('Unlimited')
  return t('{label}: {amount}', { label: creditsLabel(credits), amount: formatUsageCredits(credits) })
}

export function creditsLabel({ label }: UsageCredits): string {
  return label || t('Credits')
}

export function formatUsageMoney(amount: number | undefined, currency?: string): string {
  if (amount === undefined) return ''
  try {
    return amount.toLocaleString(undefined, {
      style: 'currency',
      currency: currency || 'USD',
      maximumFractionDigits: 2,
    })
  } catch {
    // The host may have sent an invalid currency, so show the amount in dollars.
    return `$${amount.toFixed(2)}`
  }
}

export function formatWholeNumber(number: number): string {
  return Math.round(number).toLocaleString(undefined, { maximumFractionDigits: 0 })
}

const scales = [
  [1e9, 'B'],
  [1e6, 'M'],
  [1e3, 'K'],
] as const

export function formatCompactNumber(number: number | undefined): string {
  if (number === undefined || !(number > 0)) return '0'
  const [size, unit] = scales.find(([least]) => number >= least) ?? []
  return size ? `${formatDecimal(number / size, 1)}${unit}` : String(Math.round(number))
}

export function formatUsageShare(fraction: number): string {
  const percent = fraction * 100
  if (percent > 0 && percent < 0.1) return '<0.1%'
  return `${percent >= 10 ? Math.round(percent) : formatDecimal(percent, 1, 0)}%`
}

export function formatUsageCredits({ balance, currency }: UsageCredits): string {
  return currency ? formatUsageMoney(balance, currency) : formatWholeNumber(Math.max(0, Math.floor(balance)))
}

/**
 * Whether to show the credits. An empty balance is hidden until a limit of the plan is used up, because
 * credits are only needed then.
 */
export function hasMeaningfulCredits(
  credits: UsageCredits | undefined,
  windows: readonly UsageWindow[],
): credits is UsageCredits {
  if (!credits) return false
  if (credits.unlimited || credits.balance !== 0 || windows.length === 0) return true
  return windows.some(({ usedPercent }) => usedPercent >= 100)
}

export function formatUsageWindowValue({ usedPercent, unit, used, limit }: UsageWindow): string {
  const percent = `${Math.round(usedPercent)}%`
  if (unit !== 'requests' || used === undefined) return percent
  return `${percent} · ${formatUsedOfLimit(formatWholeNumber, used, limit)}`
}

export function formatUsageAmount({ used, limit, unit, currency }: UsageWindow): string | undefined {
  if (used === undefined) return undefined
  if (unit === 'usd' || currency) {
    return formatUsedOfLimit((amount) => formatUsageMoney(amount, currency), used, limit)
  }
  return unit === 'credits' ? formatUsedOfLimit(formatWholeNumber, used, limit) : undefined
}

export function formatUsedOfLimit(
  format: (amount: number) => string,
  used: number,
  limit: number | undefined,
): string {
  return limit === undefined ? format(used) : `${format(used)} / ${format(limit)}`
}

/**
 * Returns the time until all limits of the provider reset. Undefined if they reset at different times, or
 * have already been reset.
 */
export function sharedResetText(
  snapshot: ProviderUsageSnapshot | undefined,
  now: number,
): string | undefined {
  if (snapshot?.status !== 'ok') return undefined
  const [time, ...others] = new Set(snapshot.windows.flatMap(({ resetsAt }) => resetsAt ?? []))
  return others.length === 0 && time !== undefined && time > now ? formatTimeToReset(time, now) : undefined
}

/**
 * Whether to show the provider where there is little space. Leaves out providers that don't offer their
 * usage, and those that need a sign-in first and have no earlier figures.
 */
export function usageSnapshotShowable(snapshot: ProviderUsageSnapshot | undefined): boolean {
  if (snapshot?.status === 'auth-missing') {
    return Boolean(snapshot.windows.length || snapshot.cost || snapshot.tokens || snapshot.credits)
  }
  return snapshot?.status !== 'unsupported'
}
