import { createStore } from 'zustand'
import type { Scope } from '../../contracts/wire/scopes.ts'
import type { RemoteHostClient } from '../client/remoteHostClient.ts'

/** Identifies a host through which other machines (environments) are reached. */
export type EnvironmentParentRef =
  | { kind: 'managed'; hostDesktopId: string }
  | { kind: 'connection'; connectionId: string }

/** The identity and capabilities of the window's own back end, as reported over the current connection. */
export interface ManagedAuthority {
  readonly ref: Extract<EnvironmentParentRef, { kind: 'managed' }>
  readonly endpoint: string
  readonly sshEnvironments: boolean
  readonly bulkThreadRemoval: boolean
  /** Incremented for each connection. */
  readonly generation: number
  readonly scopes: readonly Scope[]
  readonly client: RemoteHostClient
  readonly accessToken: () => string | undefined
}

export type ManagedAuthorityStatus =
  | { status: 'idle' }
  | { status: 'ready'; authority: ManagedAuthority }
  | { status: 'failed'; message: string; retrying: boolean }

const store = createStore<ManagedAuthorityStatus>(() => ({ status: 'idle' }))
let generation = 0
let lastHostKey: string | undefined

export const getManagedAuthorityStatus = store.getState
export const subscribeManagedAuthorityStatus: (listener: () => void) => () => void = store.subscribe

/**
 * Returns the identity and capabilities of the window's own back end. Undefined until it has described
 * itself, and in windows without one.
 */
export const getManagedAuthority = (): ManagedAuthority | undefined => authorityOf(store.getState())

export function getManagedAuthorityFor({
  hostDesktopId,
}: {
  hostDesktopId: string
}): ManagedAuthority | null {
  const authority = getManagedAuthority()
  return authority?.ref.hostDesktopId === hostDesktopId ? authority : null
}

export function publishManagedAuthority(fields: Omit<ManagedAuthority, 'generation'>): ManagedAuthority {
  const hostKey = `${fields.ref.hostDesktopId}\0${fields.endpoint}`
  if (hostKey !== lastHostKey) generation++
  lastHostKey = hostKey
  const authority = { ...fields, generation }
  store.setState({ status: 'ready', authority }, true)
  return authority
}

export function failManagedAuthority(message: string): void {
  store.setState({ status: 'failed', message, retrying: false }, true)
}

export function markManagedAuthorityRetrying(): void {
  const current = store.getState()
  if (current.status === 'failed' && !current.retrying) store.setState({ ...current, retrying: true }, true)
}

export function resetManagedAuthority(): void {
  lastHostKey = undefined
  store.setState({ status: 'idle' }, true)
}

function authorityOf(current: ManagedAuthorityStatus): ManagedAuthority | undefined {
  return current.status === 'ready' ? current.authority : undefined
}
