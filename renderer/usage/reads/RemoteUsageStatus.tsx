/*
 * Turns the state of a paired host's usage into up to three lines: one main message, chosen by
 * priority in statusLine, and notes about a missing refresh permission and an empty report.
 */
import { t } from '../../frame/text/t.ts'
import type { RemoteHostUsageView } from './useRemoteHostUsage.ts'

/** Explains why a paired host's usage is missing or outdated. */
export function RemoteUsageStatus({
  view,
  className = '',
}: {
  view: RemoteHostUsageView
  className?: string
}) {
  const { server, canRead, canRefresh, online, usage } = view
  // Without a server or permission, the main message says enough, so both notes are left out.
  const isReadable = server !== undefined && canRead
  // An empty list counts as an answer only after a completed read that didn't fail.
  const isEmpty =
    usage.initialized && !usage.pending && !usage.failed && usage.snapshots.length === 0 && isReadable
  const lines = [
    statusLine(view),
    isReadable && !canRefresh && t('This connection can view usage, but not refresh it.'),
    isEmpty && online && t('This machine reports no usage.'),
  ].filter((line) => typeof line === 'string')
  if (lines.length === 0) return null
  return (
    <div className={`space-y-1 text-xs text-muted ${className}`}>
      {lines.map((line, index) => (
        <p key={line} role={index === 0 ? 'status' : undefined}>
          {line}
        </p>
      ))}
    </div>
  )
}

/**
 * The first matching case wins. Returns undefined if there is nothing to explain.
 */
function statusLine({ server, status, canRead, online, usage }: RemoteHostUsageView): string | undefined {
  const hasSnapshots = usage.snapshots.length > 0
  if (!server) return t('This machine is no longer paired.')
  if (!canRead) return t("This connection isn't allowed to view usage.")
  if (status === 'connecting') return t('Connecting…')
  // Check this before the error: reading from an offline machine also fails, but "offline" is more helpful.
  if (!online && status !== 'error') {
    return hasSnapshots
      ? t('This machine is offline. This is what it last reported.')
      : t('This machine is offline.')
  }
  // A required update is excluded here, because its own message below tells the user what to do.
  if (status === 'error' || (usage.failed && !usage.updateRequired)) {
    return t("This machine's usage couldn't be loaded.")
  }
  if (usage.updateRequired) return t('Update Quorvane on this machine to refresh its usage.')
  // Known figures stay visible during another read, so loading is only mentioned without them.
  return !hasSnapshots && (!usage.initialized || usage.pending) ? t('Loading usage…') : undefined
}
