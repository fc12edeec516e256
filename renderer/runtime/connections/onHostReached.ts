import { subscribeManagedLoopbackHost } from '../managed/loopbackHost.ts'
import { hostSocketChanged, isConnectionLive } from './hostEventSocketRegistry.ts'

/** Tells that a host is there, or there again: this window's own or a paired one. The answer stops that. */
export function onHostReached(listener: () => void): () => void {
  const stops = [
    hostSocketChanged.listen((connectionKey) => isConnectionLive(connectionKey) && listener()),
    subscribeManagedLoopbackHost((host) => host && listener()),
  ]
  return () => stops.forEach((stop) => stop())
}
