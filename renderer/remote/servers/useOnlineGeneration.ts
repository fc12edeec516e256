import { useSyncExternalStore } from 'react'
import {
  connectionGeneration,
  subscribeConnectionGenerations,
} from '../../runtime/connections/connectionGeneration.ts'
import { remoteServers } from './state.ts'

/** Returns a number that changes with each connection to the host, or undefined while the host is offline. */
export function useOnlineGeneration(hostId: string | undefined): number | undefined {
  const isOnline = remoteServers(({ runtime }) => runtime[hostId ?? '']?.status === 'online')
  const generation = useSyncExternalStore(subscribeConnectionGenerations, () => connectionGeneration(hostId))
  return isOnline ? generation : undefined
}
