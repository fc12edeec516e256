import type { Scope } from '../../../contracts/wire/scopes.ts'
import { findServer } from '../../../projects/machines/machine.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { useHostSettings } from '../../../remote/settings/hostSettings.ts'

/** Whether this window may change a host's settings right now. Pass undefined for the window's own host. */
export function useHostCanWrite(connectionKey: string | undefined): boolean {
  const isRead = useHostSettings(connectionKey)?.settings !== undefined
  return useHasWriteScope(connectionKey) && (!connectionKey || isRead)
}

/** Whether this window has the permission to change a host's settings, even while the host is offline. */
export const useHasWriteScope = (connectionKey: string | undefined) =>
  useHasScope(connectionKey, 'session:operate')

export function useTerminalScopes(connectionKey: string | undefined) {
  return {
    canOperateTerminal: useHasScope(connectionKey, 'terminal:operate'),
    canReadTerminal: useHasScope(connectionKey, 'terminal:read'),
  }
}

function useHasScope(connectionKey: string | undefined, scope: Scope): boolean {
  return remoteServers(
    ({ servers }) => !connectionKey || (findServer(servers, connectionKey)?.scopes.includes(scope) ?? false),
  )
}
