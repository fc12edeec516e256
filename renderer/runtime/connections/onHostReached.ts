import { subscribeManagedLoopbackHost } from '../managed/loopbackHost.ts'
import { hostSocketChanged, isConnectionLive } from './hostEventSocketRegistry.ts'

/**
 * Calls the listener whenever this window's own host or a paired one becomes reachable. Returns a function
 * that unsubscribes.
 */
export function onHostReached(listener: () => void): () => void {
  const stops = [
    hostSocketChanged.listen((connectionKey) => isConnectionLive(connectionKey) && listener()),
    subscribeManagedLoopbackHost((host) => host && listener()),
  ]
  return () => stops.forEach((stop) => stop())
}
