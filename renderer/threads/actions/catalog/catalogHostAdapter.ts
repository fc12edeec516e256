import type { HostConnectionAdapter, OwnedRecord } from '../../hostConnectionAdapter.ts'
import { ports } from '../../ports.ts'
import { isHostOriginatedApplication } from '../../../remote/catalog/hostOriginated.ts'

/**
 * Returns the host to which a changed project or thread must be sent. Undefined if this window stores it
 * itself, or if the change came from the host.
 */
export function catalogHostAdapter(record: OwnedRecord): HostConnectionAdapter | undefined {
  return isHostOriginatedApplication() ? undefined : ports.owningHostAdapter(record)
}
