import type { HostEvent } from '../../contracts/records/hosts/hostEvent.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { toast } from '../../frame/toast/toast.ts'

/** Takes any event of a host. It tells of damage once for each start, and until somebody mends it more may fail. */
export function noteDamagedData(event: { type: string; reason?: unknown }): void {
  if (event.type !== ('data-damaged' satisfies HostEvent['type'])) return
  toast.danger(translateErrorMessage(String(event.reason)), { timeout: 0 })
}
