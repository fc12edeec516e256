import type { AsSeen } from '../../contracts/records/asSeen.ts'
import { connectionResumePoints } from './connectionSequences.ts'

/**
 * What this window had received from each host when the user acted. Requests that end, delete or undo
 * something include it, so that the host can refuse them if somebody has written in the thread since.
 * Undefined stands for a desktop window's own host.
 */
export type Seen = (connectionKey: string | undefined) => { asSeen?: AsSeen }

let ownHost: Partial<AsSeen> = {}

/**
 * Records what the user currently sees. Call this in the handler of the press that confirms an action, before
 * any `await`, and pass the result on: by the time the request is sent, the window may show messages that the
 * user didn't know of.
 */
export function seenNow(): Seen {
  const points = connectionResumePoints()
  const own = ownHost
  return (connectionKey) => {
    const { epoch, seq = 0 } = connectionKey === undefined ? own : (points.get(connectionKey) ?? {})
    return epoch === undefined ? {} : { asSeen: { epoch, seq } }
  }
}

/** Records the position in the events of a desktop window's own host. */
export function noteOwnHostSeen(position: Partial<AsSeen>): void {
  ownHost = { ...ownHost, ...position }
}
