import { connectionSubject, type TokenSubject } from '../vault/tokenSubject.ts'
import { remoteServerConnectionKey } from './remoteServerConnectionKey.ts'
import type { RemoteServer } from './types.ts'

/**
 * Returns what identifies a server's tokens in the vault. Undefined for a machine that is reached through
 * another host if its record doesn't say which, because it then has no tokens of its own.
 */
export function tokenSubjectOf({ transport, ...server }: RemoteServer): TokenSubject | undefined {
  if (transport?.kind !== 'environment') return connectionSubject(remoteServerConnectionKey(server))
  const { parent, environmentId } = transport
  return parent && { kind: 'environment', parent, environmentId }
}
