import { HostClock } from '../client/hostClock.ts'
import { PerHost } from './connectedHost.ts'

const clocks = new PerHost<HostClock>()

/** Returns the clock of a paired host. It outlives the clients that keep it in sync. */
export const hostClockOf = (connectionKey: string): HostClock =>
  clocks.getOrMake(connectionKey, () => new HostClock())

/** Converts a timestamp of the host, in milliseconds, to this machine's clock. */
export const toOwnTime = (connectionKey: string | undefined, timeMs: number): number =>
  (connectionKey !== undefined && clocks.get(connectionKey)?.toOwnTime(timeMs)) || timeMs

/** Converts an ISO timestamp of the host to this machine's clock. */
export function toOwnIso(connectionKey: string | undefined, iso: string): string {
  const timeMs = Date.parse(iso)
  const ownMs = toOwnTime(connectionKey, timeMs)
  return ownMs === timeMs || Number.isNaN(ownMs) ? iso : new Date(ownMs).toISOString()
}
