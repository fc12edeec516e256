import type { EnvironmentParentRef } from '../../runtime/managed/authority.ts'

/** The host for which a refresh token is valid. */
export type TokenSubject =
  | { kind: 'connection'; connectionId: string }
  /** An environment has tokens of its own, not those of its parent host. */
  | { kind: 'environment'; parent: EnvironmentParentRef; environmentId: string }

export function connectionSubject(connectionKey: string): TokenSubject {
  return { kind: 'connection', connectionId: connectionKey }
}

/** Returns the key under which the refresh token of a host is stored, both in memory and in the vault. */
export function subjectKey(subject: TokenSubject): string {
  if (subject.kind === 'connection') return recordKey('refresh', subject.connectionId)
  const { parent, environmentId } = subject
  const parentId = parent.kind === 'connection' ? parent.connectionId : parent.hostDesktopId
  return recordKey('environment', parent.kind, parentId, environmentId)
}

/**
 * Returns the key under which older versions stored the token of an environment of the host
 * `connectionId`.
 */
export function formerEnvironmentKey(connectionId: string, environmentId: string): string {
  return recordKey('environment', connectionId, environmentId)
}

export function accessTokenKey(connectionKey: string): string {
  return recordKey('access', connectionKey)
}

/** Combines the parts to a key. Uses JSON, so that different parts can't result in the same key. */
function recordKey(...parts: string[]): string {
  return JSON.stringify(parts)
}
