import type { AsSeen } from '../../contracts/records/asSeen.ts'
import { connectionResumePoint } from './connectionSequences.ts'

/**
 * What a request says that ends, deletes or takes back something of a host. Ask for it when the user presses, not when the
 * request is sent: the line may be down until then.
 */
export function asSeenNow(connectionKey: string | undefined): { asSeen?: AsSeen } {
  if (connectionKey === undefined) return {}
  const { sequence: seq, epoch } = connectionResumePoint(connectionKey)
  return epoch === undefined ? {} : { asSeen: { epoch, seq } }
}
