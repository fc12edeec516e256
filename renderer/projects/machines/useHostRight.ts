import type { Scope } from '../../contracts/wire/scopes.ts'
import { t } from '../../frame/text/t.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import type { RemoteServersState } from '../../remote/servers/types.ts'
import { useThread } from '../../state/selectors/records.ts'
import { findServer } from './machine.ts'

/**
 * Whether this device has a permission on a paired host. Without a connection key, this is the window's own
 * host, which allows everything.
 */
export function useHostRight(connectionKey: string | null | undefined, scope: Scope): boolean {
  return useRemoteServersStore((state) => hasRight(state, connectionKey, scope))
}

const hasRight = (
  { servers }: Pick<RemoteServersState, 'servers'>,
  connectionKey: string | null | undefined,
  scope: Scope,
): boolean => !connectionKey || (findServer(servers, connectionKey)?.scopes.includes(scope) ?? true)

export const isReadOnlyHost = (connectionKey: string | undefined): boolean =>
  !hasRight(useRemoteServersStore.getState(), connectionKey, 'session:operate')

export const useThreadRight = (threadId: string, scope: Scope): boolean =>
  useHostRight(useThread(threadId)?.remoteServerId, scope)

/**
 * Returns why this device can't change anything on the host, or undefined if it can. If there is a reason,
 * the affected controls are hidden or disabled.
 */
export function useReadOnlyReason(connectionKey: string | null | undefined): string | undefined {
  return useHostRight(connectionKey, 'session:operate') ? undefined : t('This device has view-only access.')
}
