import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'

/** Ids of the toasts for hosts that can't store history now, keyed by connection. */
const shown = new Map<string, string>()

/**
 * Shows or closes the notice that a host can't store history: its threads then show nothing new, although
 * their agents continue. Ignores all other host events.
 */
export function noteStalledHistory(event: { type: string; reason?: unknown }, connectionKey = ''): void {
  if (event.type !== 'history-stalled') return
  const earlier = shown.get(connectionKey)
  if (earlier !== undefined) toast.close(earlier)
  shown.delete(connectionKey)
  if (typeof event.reason !== 'string') return
  const title = t("New messages from agents can't be stored, so they aren't shown.")
  shown.set(connectionKey, toast.danger(title, { description: translateErrorMessage(event.reason) }))
}
