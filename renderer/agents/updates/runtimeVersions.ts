import type { ProviderRuntime } from '../../composer/registries.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { callHostByKey } from '../../remote/clients/callHostByKey.ts'
import { isVersionNewer } from '../runs/versions.ts'
import { listAcpRegistryCached } from './listAcpRegistryCached.ts'

/** Validates versions, because they come from a registry and may become part of a command line. */
const PLAIN_VERSION = /^[a-z\d][a-z\d.+-]*$/i

export async function fetchLatestRuntimeVersion(
  { kind: agentKind }: AgentStatus,
  { channel }: Pick<ProviderRuntime, 'channel'>,
  hostId: string | undefined,
): Promise<string | undefined> {
  const found =
    channel.kind === 'acp-registry'
      ? (await listAcpRegistryCached(hostId)).agents.find(({ id }) => id === channel.agentId)
      : await callHostByKey(hostId, 'getLatestAgentVersion', {
          agentKind,
          ...(channel.kind === 'npm-package' && { npmPackage: channel.query }),
        })
  return PLAIN_VERSION.test(found?.version ?? '') ? found?.version : undefined
}

const KEPT_MS = 3_600_000
const kept = new Map<string, { askedAt: number; version: string | undefined }>()

/**
 * Returns the latest version of a runtime. Cached for an hour, because `fetchLatestRuntimeVersion` usually
 * starts an npm process on the host.
 */
export async function fetchLatestVersionNowAndThen(
  status: AgentStatus,
  runtime: ProviderRuntime,
  hostId: string | undefined,
): Promise<string | undefined> {
  const key = runtimeVersionKey(status, runtime, hostId)
  const known = kept.get(key)
  if (known && Date.now() - known.askedAt < KEPT_MS) return known.version
  const version = await fetchLatestRuntimeVersion(status, runtime, hostId)
  kept.set(key, { askedAt: Date.now(), version })
  return version
}

/**
 * Returns the cache key for the latest version of a runtime (a program that runs an agent). Installations
 * that get their updates from the same place share a key.
 */
export function runtimeVersionKey(
  { kind }: AgentStatus,
  { channel }: ProviderRuntime,
  hostId = 'local',
): string {
  if (channel.kind === 'npm-package') return `${hostId}\0npm-package:${JSON.stringify(channel.query)}`
  return `${hostId}\0${kind}:${channel.kind}${channel.kind === 'acp-registry' ? `:${channel.agentId}` : ''}`
}

export function canUpdateRuntime({ installed, installedVersion, channel }: ProviderRuntime): boolean {
  const hasWay = channel.kind !== 'npm-package' || channel.commandForVersion !== undefined
  return installed && installedVersion !== undefined && hasWay
}

export function isRuntimeUpdateAvailable(
  runtime: ProviderRuntime,
  latest: string | undefined,
): latest is string {
  return (
    canUpdateRuntime(runtime) && latest !== undefined && isVersionNewer(latest, runtime.installedVersion!)
  )
}
