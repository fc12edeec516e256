import type { Scope } from '../../contracts/wire/scopes.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { useThread } from '../../state/selectors/records.ts'
import { findServer } from './machine.ts'

/** Whether a paired host lets this device do that. A window's own host, which none names, lets it do everything. */
export function useHostRight(connectionKey: string | null | undefined, scope: Scope): boolean {
  return useRemoteServersStore(
    ({ servers }) => !connectionKey || (findServer(servers, connectionKey)?.scopes.includes(scope) ?? true),
  )
}

export const useThreadRight = (threadId: string, scope: Scope): boolean =>
  useHostRight(useThread(threadId)?.remoteServerId, scope)
