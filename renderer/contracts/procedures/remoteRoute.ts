import type { Scope } from '../wire/scopes.ts'

/** Where a payload names the desktop that a call belongs to. */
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

/** The most that a payload may hold. Those who may only read send little; users write and paste much. */
export type PayloadSize = '64 KB' | '1 MB' | '4 MB' | '64 MB'

export type RemoteRouteEntry = {
  readonly scope: RemoteRouteScope
  readonly size: PayloadSize
  readonly owner: RemoteOwnerKind
  /** Network, agents and repositories may take minutes. */
  readonly timeout?: 'long'
  /** Sent with the evidence of a mutation, so that a lost answer can be told from a refused call. */
  readonly mutation?: true
  /** Installing, updating and signing in agents has a time limit of its own. */
  readonly family?: 'follow-up-queue' | 'agent-maintenance'
}

type Details = Partial<Omit<RemoteRouteEntry, 'scope' | 'owner'>>

/* What a device that is paired with a desktop must be allowed to do there, to call a procedure of it. */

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

/** What a call names that a paired desktop serves through a request of its own. A terminal is named by its shell, else its thread. */
export type RemoteAdapterOwner = 'project' | 'thread' | 'terminal' | 'desktop'
