import type { HostEvent } from '../../contracts/records/hosts/hostEvent.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { toast } from '../../frame/toast/toast.ts'

/**
 * Shows a warning if the event reports damaged data; ignores other events. The host sends it only once per
 * start, so the warning stays until the user closes it.
 */
export function noteDamagedData(event: { type: string; reason?: unknown }): void {
  if (event.type !== ('data-damaged' satisfies HostEvent['type'])) return
  toast.danger(translateErrorMessage(String(event.reason)), { timeout: 0 })
}
