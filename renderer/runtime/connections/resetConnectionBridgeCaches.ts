import { forgetViewedThreadsOfHost } from '../history/viewedThreads.ts'
import { forgetConnectionSequences } from './connectionSequences.ts'
import { setConnectionLive } from './hostEventSocketRegistry.ts'
import { closeThreadInterestWire } from './threadInterestWire.ts'

/** When a host is paired anew or removed. What it can do, and its socket, are cleared by whoever set them. */
export function resetConnectionBridgeCaches(connectionKey: string): void {
  setConnectionLive(connectionKey, false)
  closeThreadInterestWire(connectionKey)
  forgetConnectionSequences(connectionKey)
  forgetViewedThreadsOfHost(connectionKey)
}
