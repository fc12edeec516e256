import type { HostConnectionAdapter, OwnedRecord } from '../../hostConnectionAdapter.ts'
import { ports } from '../../ports.ts'
import { isHostOriginatedApplication } from '../../../remote/catalog/hostOriginated.ts'

/**
 * The host that must be told about a change to a row. Undefined if this window owns the row, or if the change
 * came from the host itself.
 */
export function catalogHostAdapter(record: OwnedRecord): HostConnectionAdapter | undefined {
  return isHostOriginatedApplication() ? undefined : ports.owningHostAdapter(record)
}
