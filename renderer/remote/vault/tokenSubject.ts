import type { EnvironmentParentRef } from '../../runtime/managed/authority.ts'

/** Whose refresh token it is. */
export type TokenSubject =
  | { kind: 'connection'; connectionId: string }
  /** An environment's own grant. The environment is reached through its parent. */
  | { kind: 'environment'; parent: EnvironmentParentRef; environmentId: string }

export function connectionSubject(connectionKey: string): TokenSubject {
  return { kind: 'connection', connectionId: connectionKey }
}

/** Names the subject's refresh token in memory and in the vault. */
export function subjectKey(subject: TokenSubject): string {
  if (subject.kind === 'connection') return recordKey('refresh', subject.connectionId)
  const { parent, environmentId } = subject
  const parentId = parent.kind === 'connection' ? parent.connectionId : parent.hostDesktopId
  return recordKey('environment', parent.kind, parentId, environmentId)
}

/** Where an environment's refresh token lay before environments could have another parent than a connection. */
export function formerEnvironmentKey(connectionId: string, environmentId: string): string {
  return recordKey('environment', connectionId, environmentId)
}

export function accessTokenKey(connectionKey: string): string {
  return recordKey('access', connectionKey)
}

/** As JSON, so that no id can look like two. */
function recordKey(...parts: string[]): string {
  return JSON.stringify(parts)
}
