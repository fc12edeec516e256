import type { HostConnectionAdapter, OwnedRecord } from '../../hostConnectionAdapter.ts'
import { ports } from '../../ports.ts'
import { isHostOriginatedApplication } from '../../../remote/catalog/hostOriginated.ts'

/**
 * The host to which a change to a row must be sent. Undefined if this window owns the row, or if the change
 * came from the host itself.
 */
export function catalogHostAdapter(record: OwnedRecord): HostConnectionAdapter | undefined {
  return isHostOriginatedApplication() ? undefined : ports.owningHostAdapter(record)
}
