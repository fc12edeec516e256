import type { Scope } from '../wire/scopes.ts'

/** Which member of a payload determines the desktop that gets the call. */
export type RemoteOwnerKind =
  | 'desktop'
  | 'thread'
  | 'project'
  | 'projectLocation'
  | 'optionalProjectLocation'
  | 'worktreeLocation'
  | 'parentLocation'
  | 'location'
  | 'runtime'
  | 'skillLocations'
  | 'none'

export type RemoteRouteScope = Extract<Scope, 'session:read' | 'session:operate' | 'projects:manage'>

/** Maximum size of a payload. Reads send little, but users write and paste long texts. */
export type PayloadSize = '64 KB' | '1 MB' | '4 MB' | '64 MB'

export type RemoteRouteEntry = {
  readonly scope: RemoteRouteScope
  readonly size: PayloadSize
  readonly owner: RemoteOwnerKind
  /** For calls that use the network, agents or repositories, and may take minutes. */
  readonly timeout?: 'long'
  /**
   * If this is set and the answer is lost, the client's error says that a change may have been made. Not set
   * for every call that changes something.
   */
  readonly mutation?: true
  /**
   * Calls that the client treats alike. `agent-maintenance` means installing, updating and signing in agents,
   * which has a separate time limit.
   */
  readonly family?: 'follow-up-queue' | 'agent-maintenance'
}

type Details = Partial<Omit<RemoteRouteEntry, 'scope' | 'owner'>>

/* The permissions (scopes) that a paired device needs on a desktop to call a procedure there. */

export const reads = (owner: RemoteOwnerKind, details?: Details): RemoteRouteEntry => ({
  scope: 'session:read',
  size: owner === 'projectLocation' ? '1 MB' : '64 KB',
  owner,
  ...details,
})

export const operates = (owner: RemoteOwnerKind, details?: Details): RemoteRouteEntry => ({
  scope: 'session:operate',
  size: '4 MB',
  owner,
  ...details,
})

export const manages = (owner: RemoteOwnerKind, details?: Details): RemoteRouteEntry => ({
  scope: 'projects:manage',
  size: '4 MB',
  owner,
  ...details,
})

/**
 * Which member of a payload determines the desktop, for procedures with a separate HTTP endpoint. The desktop
 * of a terminal is that of its shell or else of its thread.
 */
export type RemoteAdapterOwner = 'project' | 'thread' | 'terminal' | 'desktop'
