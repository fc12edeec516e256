import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { forgetRefreshToken, hydrateRefreshTokens } from '../vault/refreshTokens.ts'
import { remoteServerConnectionKey } from './remoteServerConnectionKey.ts'
import { applyForeignChanges } from './serversDocument.ts'
import { remoteServers, serversDocument } from './state.ts'
import { REMOTE_SERVERS_STORE } from './storedServers.ts'
import { removeServer } from './removeServer.ts'
import { tokenSubjectOf } from './tokenSubjectOf.ts'
import { reconnectServer } from '../connect/connections.ts'

/** Takes over what another window changed in the list of hosts. */
export async function reconcileRemoteServersFromSharedStorage(): Promise<void> {
  let foundKeys: string[] = []
  await serversDocument.reconcile(REMOTE_SERVERS_STORE, (changes) => {
    // Whatever is left of a removed host here goes with the page.
    for (const key of changes.removed)
      ignoreFailure(removeServer(key, { cascadeEnvironments: true, isGoneElsewhere: true }))
    remoteServers.setState((state) => applyForeignChanges(state, changes))
    foundKeys = [
      ...changes.added.map(remoteServerConnectionKey),
      ...changes.changed.flatMap(({ key, isPairedAnew }) => (isPairedAnew ? key : [])),
    ]
  })
  if (foundKeys.length === 0) return
  // They were paired anew over there, and got new tokens.
  const { servers } = remoteServers.getState()
  const found = servers.filter((server) => foundKeys.includes(remoteServerConnectionKey(server)))
  const subjects = found.flatMap((server) => tokenSubjectOf(server) ?? [])
  subjects.forEach(forgetRefreshToken)
  await hydrateRefreshTokens({ subjects })
  // A host that can't be reached says so in its status.
  for (const key of foundKeys) ignoreFailure(reconnectServer(key))
}

/** Browsers tell every window but the one that wrote. */
export function watchSharedServers(): () => void {
  if (typeof window === 'undefined') return () => undefined
  const onStorage = ({ key }: StorageEvent) => {
    // The next change tells everything that is still missing.
    if (key === REMOTE_SERVERS_STORE) ignoreFailure(reconcileRemoteServersFromSharedStorage())
  }
  window.addEventListener('storage', onStorage)
  return () => window.removeEventListener('storage', onStorage)
}
