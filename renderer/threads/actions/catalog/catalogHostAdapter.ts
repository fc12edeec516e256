import type { HostConnectionAdapter, OwnedRecord } from '../../hostConnectionAdapter.ts'
import { ports } from '../../ports.ts'
import { isHostOriginatedApplication } from '../../../remote/catalog/hostOriginated.ts'

/**
 * The host that must be told of a change to a row. None when the row is this window's own, and none for a change that
 * came from the host itself.
 */
export function catalogHostAdapter(record: OwnedRecord): HostConnectionAdapter | undefined {
  return isHostOriginatedApplication() ? undefined : ports.owningHostAdapter(record)
}
