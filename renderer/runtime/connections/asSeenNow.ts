import type { AsSeen } from '../../contracts/records/asSeen.ts'
import { connectionResumePoint } from './connectionSequences.ts'

/**
 * Returns the host state that the user currently sees, to send with requests that end, delete or undo
 * something. Call this when the user presses the button, not when the request is sent: a lost connection can
 * delay the request.
 */
export function asSeenNow(connectionKey: string | undefined): { asSeen?: AsSeen } {
  if (connectionKey === undefined) return {}
  const { sequence: seq, epoch } = connectionResumePoint(connectionKey)
  return epoch === undefined ? {} : { asSeen: { epoch, seq } }
}
