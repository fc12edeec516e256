import { HostClock } from '../client/hostClock.ts'
import { PerHost } from './connectedHost.ts'

const clocks = new PerHost<HostClock>()

/** The clock of a paired host, which outlives the clients that compare it with ours. */
export const hostClockOf = (connectionKey: string): HostClock =>
  clocks.getOrMake(connectionKey, () => new HostClock())

/** A time that the host noted, in milliseconds, on this machine's clock. */
export const toOwnTime = (connectionKey: string | undefined, timeMs: number): number =>
  (connectionKey !== undefined && clocks.get(connectionKey)?.toOwnTime(timeMs)) || timeMs

/** The same for a time as records have it. */
export function toOwnIso(connectionKey: string | undefined, iso: string): string {
  const timeMs = Date.parse(iso)
  const ownMs = toOwnTime(connectionKey, timeMs)
  return ownMs === timeMs || Number.isNaN(ownMs) ? iso : new Date(ownMs).toISOString()
}
