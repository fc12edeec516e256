import type { AsSeen } from '../../contracts/records/asSeen.ts'
import { connectionResumePoint } from './connectionSequences.ts'

/**
 * Returns the state of the host that the user currently sees. Requests that end, delete or undo something
 * contain it, so that the host can refuse them if somebody has written in the thread since. Call this when
 * the user presses the button, not when the request is sent: a lost connection can delay the request.
 */
export function asSeenNow(connectionKey: string | undefined): { asSeen?: AsSeen } {
  if (connectionKey === undefined) return {}
  const { sequence: seq, epoch } = connectionResumePoint(connectionKey)
  return epoch === undefined ? {} : { asSeen: { epoch, seq } }
}
