import { hostEventSchema } from '../../contracts/records/hosts/hostEvent.ts'
import { storeOwnUsage } from '../snapshots/storeOwnUsage.ts'
import { useRemoteUsageStore } from '../snapshots/useRemoteUsageStore.ts'
import { boundHostKey } from './boundHost.ts'

/** Stores the usage that a paired host sends by itself. Returns false for any other message. */
export function handlePairedHostUsage(connectionKey: string, message: { type: string }): boolean {
  if (!message.type.startsWith('provider-usage')) return false
  const event = hostEventSchema.safeParse(message).data
  if (event?.type !== 'provider-usage' && event?.type !== 'provider-usage-all') return true
  const snapshots = event.type === 'provider-usage' ? [event.snapshot] : event.snapshots
  useRemoteUsageStore.getState().push(connectionKey, snapshots)
  // In a browser, the window's own host is one of the paired hosts. So also update the store for the own
  // host.
  if (connectionKey === boundHostKey()) storeOwnUsage(event)
  return true
}
