import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { forgetRefreshToken, hydrateRefreshTokens } from '../vault/refreshTokens.ts'
import { remoteServerConnectionKey } from './remoteServerConnectionKey.ts'
import { applyForeignChanges } from './serversDocument.ts'
import { remoteServers, serversDocument } from './state.ts'
import { REMOTE_SERVERS_STORE } from './storedServers.ts'
import { removeServer } from './removeServer.ts'
import { tokenSubjectOf } from './tokenSubjectOf.ts'
import { reconnectServer } from '../connect/connections.ts'

/** Applies changes that another window made to the list of hosts. */
export async function reconcileRemoteServersFromSharedStorage(): Promise<void> {
  let foundKeys: string[] = []
  await serversDocument.reconcile(REMOTE_SERVERS_STORE, (changes) => {
    // If the cleanup fails, the remaining data of the removed host disappears with the page.
    for (const key of changes.removed)
      ignoreFailure(removeServer(key, { cascadeEnvironments: true, isGoneElsewhere: true }))
    remoteServers.setState((state) => applyForeignChanges(state, changes))
    foundKeys = [
      ...changes.added.map(remoteServerConnectionKey),
      ...changes.changed.flatMap(({ key, isPairedAnew }) => (isPairedAnew ? key : [])),
    ]
  })
  if (foundKeys.length === 0) return
  // The other window has paired with these hosts or changed their addresses, so load their tokens again.
  const { servers } = remoteServers.getState()
  const found = servers.filter((server) => foundKeys.includes(remoteServerConnectionKey(server)))
  const subjects = found.flatMap((server) => tokenSubjectOf(server) ?? [])
  subjects.forEach(forgetRefreshToken)
  await hydrateRefreshTokens({ subjects })
  // Ignore failures, because the status of each host shows whether it can be reached.
  for (const key of foundKeys) ignoreFailure(reconnectServer(key))
}

/** Listens for changes to the stored hosts. Browsers notify all windows except the one that wrote. */
export function watchSharedServers(): () => void {
  if (typeof window === 'undefined') return () => undefined
  const onStorage = ({ key }: StorageEvent) => {
    // If reading another window's changes fails, they are applied together with the next ones.
    if (key === REMOTE_SERVERS_STORE) ignoreFailure(reconcileRemoteServersFromSharedStorage())
  }
  window.addEventListener('storage', onStorage)
  return () => window.removeEventListener('storage', onStorage)
}
