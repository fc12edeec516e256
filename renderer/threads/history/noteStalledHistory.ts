import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'

/** The notice of each host that can't store anything now. */
const shown = new Map<string, string>()

/** Takes any event of a host. Its threads stand still meanwhile, though their agents go on. */
export function noteStalledHistory(event: { type: string; reason?: unknown }, connectionKey = ''): void {
  if (event.type !== 'history-stalled') return
  const earlier = shown.get(connectionKey)
  if (earlier !== undefined) toast.close(earlier)
  shown.delete(connectionKey)
  if (typeof event.reason !== 'string') return
  const title = t("What agents say can't be stored, so nothing new is shown.")
  shown.set(connectionKey, toast.danger(title, { description: translateErrorMessage(event.reason) }))
}
