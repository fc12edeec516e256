import { connectionSubject, type TokenSubject } from '../vault/tokenSubject.ts'
import { remoteServerConnectionKey } from './remoteServerConnectionKey.ts'
import type { RemoteServer } from './types.ts'

/**
 * Returns the owner of a server's tokens. Undefined for a machine behind an unknown host, because it never
 * had tokens of its own.
 */
export function tokenSubjectOf({ transport, ...server }: RemoteServer): TokenSubject | undefined {
  if (transport?.kind !== 'environment') return connectionSubject(remoteServerConnectionKey(server))
  const { parent, environmentId } = transport
  return parent && { kind: 'environment', parent, environmentId }
}
