import * as z from 'zod'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { repositoryKeyOf } from '../../../contracts/wire/gitRemote.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { getProjectGroups } from '../../../projects/groups/useProjectGroups.ts'
import { withClient } from '../../../remote/clients/withClient.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { useMemorySyncStore } from './useMemorySyncStore.ts'

export type MemorySyncResult = {
  syncedHosts: number
  /** Whether this machine received new memories. */
  changed: boolean
  onlineHosts: number
  /** Hosts on which the user has turned off the memory or its syncing. */
  skippedDisabledHosts: string[]
  failedHosts: { label: string; message: string }[]
  failure?: { error: unknown }
}

const MergeSchema = z.object({ changed: z.boolean(), state: z.unknown() })

let running: Promise<MemorySyncResult> | undefined

/** Syncs the memory with all paired hosts that are online. Calls during a sync share its result. */
function runMemorySync(): Promise<MemorySyncResult> {
  running ??= runMemorySyncPass().finally(() => (running = undefined))
  return running
}

export async function syncMemoryAcrossEnvironments(): Promise<
  Pick<MemorySyncResult, 'syncedHosts' | 'changed'>
> {
  const { syncedHosts, changed } = await runMemorySync()
  return { syncedHosts, changed }
}

/** Syncs at the user's request. Rejects if a host failed and no other could be synced. */
export async function syncMemoryWithDetails(): Promise<Omit<MemorySyncResult, 'failure'>> {
  const { failure, ...result } = await runMemorySync()
  if (!failure || result.syncedHosts > 0) return result
  throw failure.error instanceof Error ? failure.error : new Error(t('Failed to sync with paired hosts.'))
}

export function isMemoryShared(): boolean {
  const { enabled, syncEnabled } = useSharedSettingsStore.getState().memory
  return enabled && syncEnabled
}

async function runMemorySyncPass(): Promise<MemorySyncResult> {
  const result: MemorySyncResult = {
    syncedHosts: 0,
    changed: false,
    onlineHosts: 0,
    skippedDisabledHosts: [],
    failedHosts: [],
  }
  if (isRemoteHttpWebsocketTransport() || !isMemoryShared()) return result
  const hosts = onlineHosts()
  result.onlineHosts = hosts.length
  if (hosts.length === 0) return result

  const { setSyncing, setSyncProgress } = useMemorySyncStore.getState()
  const total = hosts.length
  setSyncing(true)
  try {
    setSyncProgress({ phase: 'exporting', current: 0, total })
    const projectRepoKeys = collectProjectRepoKeys()
    let state = await callHost('memoryCommand', { action: 'sync-export', projectRepoKeys })
    const synced: typeof hosts = []
    for (const [index, host] of hosts.entries()) {
      setSyncProgress({ phase: 'syncing', current: index + 1, total, hostLabel: host.label })
      try {
        const answer = await withClient(host.key, (client) => client.memorySync(state))
        if (!answer.synced) {
          result.skippedDisabledHosts.push(host.label)
          continue
        }
        synced.push(host)
        const merge = { action: 'sync-merge' as const, state: answer.state, projectRepoKeys }
        const merged = MergeSchema.parse(await callHost('memoryCommand', merge))
        if (!merged.changed) continue
        result.changed = true
        state = merged.state
      } catch (error) {
        result.failure = { error }
        result.failedHosts.push({ label: host.label, message: translateErrorMessage(error) })
      }
    }
    result.syncedHosts = synced.length
    if (!result.changed || synced.length < 2) return result

    // Send the merged memory to all hosts, because the first ones haven't received the memories of the last
    // ones yet.
    for (const [index, { key, label }] of synced.entries()) {
      setSyncProgress({ phase: 'propagating', current: index + 1, total: synced.length, hostLabel: label })
      // Ignore a failure, because the next sync includes this host again.
      await withClient(key, (client) => client.memorySync(state)).catch(() => undefined)
    }
    return result
  } finally {
    setSyncing(false)
  }
}

function onlineHosts(): { key: string; label: string }[] {
  const { servers, runtime } = remoteServers.getState()
  return servers
    .map((server) => ({
      key: remoteServerConnectionKey(server),
      label: server.label.trim() || server.desktopId,
    }))
    .filter(({ key }) => runtime[key]?.status === 'online')
}

/**
 * Returns the keys by which hosts recognize the same project on another host, by project id. Includes the
 * projects of paired hosts, which this window's host ignores.
 */
export function collectProjectRepoKeys(): Record<string, string> {
  const { statuses } = useGitStatusStore.getState()
  const keys = getProjectGroups().groups.flatMap(({ members, syncKeys }) =>
    members.flatMap(({ id }) => {
      const remote = statuses[id]?.remoteInfo
      const key = (remote && repositoryKeyOf(remote.url)) ?? syncKeys[id]
      return key && !key.startsWith('solo:') ? [[id, key] as const] : []
    }),
  )
  return Object.fromEntries(keys)
}
