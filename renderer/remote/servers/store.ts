import { create } from 'zustand'
import { notBuilt } from '../../contracts/notBuilt.ts'
import type { EnvironmentParentRef } from '../../runtime/managed/authority.ts'

export interface RemoteServer {
  connectionKey: string
  transport: { kind: 'direct' | 'ssh' } | { kind: 'environment'; parent?: EnvironmentParentRef }
}

export interface RemoteServerRuntime {
  status: 'connecting' | 'online' | 'offline' | 'error'
  message?: string
}

export interface RemoteServersState {
  servers: readonly RemoteServer[]
  /** By connection key. */
  runtime: Readonly<Record<string, RemoteServerRuntime>>
  rehydrate: () => Promise<void>
  pairServer: (request: { endpoint: string; token: string }) => Promise<RemoteServer>
  reconnectServer: (connectionKey: string) => Promise<void>
  ensureStandaloneOwner: (attach: unknown) => Promise<RemoteServer>
}

export const useRemoteServersStore = create<RemoteServersState>()(() => ({
  servers: [],
  runtime: {},
  rehydrate: () => notBuilt('paired hosts'),
  pairServer: () => notBuilt('pairing'),
  reconnectServer: () => notBuilt('reconnecting to a host'),
  ensureStandaloneOwner: () => notBuilt('windows of a standalone server'),
}))
