import { useEffect, useRef } from 'react'
import { findRemoteServer } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { RemoteAgentStatuses, RemoteServer, RemoteServerStatus } from '../../remote/servers/types.ts'
import {
  type RemoteUsageHostEntry,
  useRemoteUsageHost,
  useRemoteUsageStore,
} from '../snapshots/useRemoteUsageStore.ts'
import { takeRefreshRequest } from '../useUsagePanelStore.ts'
import { fetchRemoteProviderUsage } from './remoteUsage.ts'

export type RemoteHostUsageView = {
  /** Undefined if the host is no longer paired. */
  server: RemoteServer | undefined
  status: RemoteServerStatus | undefined
  agents: RemoteAgentStatuses | undefined
  usage: RemoteUsageHostEntry
  canRead: boolean
  canRefresh: boolean
  online: boolean
}

type ReadOptions = {
  /** The `refreshVersion` of the panel. A new value makes the host read the usage again. */
  refreshVersion?: number
  refreshOnShow?: boolean
  /** Whether to load the usage every 30 seconds. */
  autoRead?: boolean
}

const AUTO_READ_MS = 30_000

/** Returns a paired host's usage, and keeps it up to date while mounted. An empty key returns no usage. */
export function useRemoteHostUsage(key: string, options: ReadOptions = {}): RemoteHostUsageView {
  const { refreshVersion = 0, refreshOnShow = false, autoRead = true } = options
  const server = remoteServers((state) => findRemoteServer(state, key))
  const status = remoteServers(({ runtime }) => runtime[key]?.status)
  const agents = remoteServers(({ runtime }) => runtime[key]?.agentStatuses)
  const usage = useRemoteUsageHost(key)
  const canRead = server?.scopes.includes('session:read') ?? false
  const canRefresh = canRead && (server?.scopes.includes('session:operate') ?? false)
  const online = status === 'online'
  const isReadable = canRead && online
  const { pending, updateRequired, lastReadRequest, lastRequestedAt } = usage

  useEffect(() => {
    if (!canRefresh) return
    const isAsked = takeRefreshRequest(refreshVersion)
    if (isAsked || refreshOnShow) void fetchRemoteProviderUsage(key, true, { force: true })
  }, [key, canRefresh, refreshOnShow, refreshVersion])

  const readMark = useRef(0)
  useEffect(() => {
    if (!server || !isReadable) return
    const entry = useRemoteUsageStore.getState().hosts[key]
    readMark.current = entry?.lastReadRequest ?? 0
    if (!entry?.pending) void fetchRemoteProviderUsage(key)
  }, [key, server, isReadable])

  useEffect(() => {
    // A host that is too old can't refresh its usage on request. Load what it has cached instead, but only
    // once.
    const isUnread = lastReadRequest <= readMark.current
    if (updateRequired && !pending && isUnread && isReadable) void fetchRemoteProviderUsage(key)
  }, [key, updateRequired, pending, lastReadRequest, isReadable])

  useEffect(() => {
    if (!autoRead || !server || !isReadable || pending) return
    const readIfDue = () => {
      const entry = useRemoteUsageStore.getState().hosts[key]
      const isDue = !entry || (!entry.pending && Date.now() - entry.lastRequestedAt >= AUTO_READ_MS)
      if (isDue) void fetchRemoteProviderUsage(key)
    }
    const timer = setTimeout(readIfDue, lastRequestedAt + AUTO_READ_MS - Date.now())
    return () => clearTimeout(timer)
  }, [key, autoRead, server, isReadable, pending, lastRequestedAt])

  return { server, status, agents, usage, canRead, canRefresh, online }
}
