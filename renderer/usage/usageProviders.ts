import { agentLabel } from '../agents/agentLabel.ts'
import { getProviderManifest } from '../agents/providerManifest.ts'
import { type AgentProfile, agentProfileKind } from '../contracts/records/agents/agentProfile.ts'
import { parseClaudeProfileConfig } from '../contracts/records/agents/agentProfileConfig.ts'
import type { AgentStatuses } from '../contracts/records/agents/agentStatus.ts'
import { isDevinLoginOwner, readDevinProfileConfig } from '../contracts/records/agents/devinProfile.ts'
import { normalizeProviderKind } from '../contracts/records/agents/providerKind.ts'
import {
  findUsageProvider,
  listUsageProviders,
  type UsageProviderDescriptor,
} from '../contracts/records/usage/usage.ts'
import type { ProviderUsageSnapshot } from '../contracts/records/usage/usageSnapshot.ts'
import { t } from '../frame/text/t.ts'

/** A usage provider. Its id is an agent's kind, or `kind:profile` for a profile with its own account. */
export type UsageProviderEntry = {
  id: string
  label: string
  supportsBrowserLogin?: true
} & Pick<UsageProviderDescriptor, 'rings' | 'ringGroups'>

export type AgentProfiles = Readonly<Record<string, AgentProfile>>

const BROWSER_LOGIN_PROVIDERS: ReadonlySet<string> = new Set([
  'copilot',
  'factory',
  'grok',
  'opencode',
  'muse',
  'qwen',
  'qoder',
])

export function supportsUsageBrowserLogin(id: string): boolean {
  return BROWSER_LOGIN_PROVIDERS.has(normalizeProviderKind(id))
}

export function supportsUsageApiKey(id: string): boolean {
  const source = findUsageProvider(id)
  return Boolean(source?.needsLogin && (source.mechanism === 'api-key' || source.apiKeyFallback))
}

/** Whether reading the costs requires a sign-in in the browser, while the limits don't. */
export function usesBrowserSessionForDetails(id: string): boolean {
  return findUsageProvider(id)?.browserSessionForDetails === true
}

export function isClaudeUsageProvider(id: string): boolean {
  return normalizeProviderKind(id) === 'claude'
}

function toEntry(id: string, label: string): UsageProviderEntry {
  const { rings, ringGroups } = findUsageProvider(id) ?? {}
  return {
    id,
    label,
    ...(rings && { rings }),
    ...(ringGroups && { ringGroups }),
    ...(supportsUsageBrowserLogin(id) && { supportsBrowserLogin: true }),
  }
}

export const USAGE_PROVIDER_ROWS: readonly UsageProviderEntry[] = listUsageProviders().map(({ id, label }) =>
  toEntry(id, label),
)

/**
 * The agents whose profiles get a separate row if they use a different account. For other agents,
 * `profileUsageLabel` decides about this.
 */
const USAGE_PROFILE_DRIVERS: Readonly<
  Record<string, { labelPrefix: string; hasOwnAccount: (profile: AgentProfile) => boolean }>
> = {
  claude: {
    labelPrefix: 'Claude',
    hasOwnAccount: ({ config }) => {
      parseClaudeProfileConfig(config)
      return true
    },
  },
  cursor: {
    labelPrefix: 'Cursor',
    hasOwnAccount: ({ environment }) => Boolean(environment?.CURSOR_API_KEY?.value),
  },
  devin: { labelPrefix: 'Devin', hasOwnAccount: isDevinLoginOwner },
}

export function profileUsageEntries(profiles: AgentProfiles = {}): UsageProviderEntry[] {
  return Object.values(profiles)
    .filter(({ enabled }) => enabled !== false)
    .flatMap((profile) => {
      const label = profileLabel(profile)
      return label ? toEntry(agentProfileKind(profile), label) : []
    })
    .sort((a, b) => a.label.localeCompare(b.label))
}

function profileLabel(profile: AgentProfile): string | undefined {
  try {
    const driver = USAGE_PROFILE_DRIVERS[profile.driver]
    if (driver?.hasOwnAccount(profile)) {
      const { displayName, id } = profile
      return t('{provider} · {profile}', { provider: driver.labelPrefix, profile: displayName || id })
    }
    return getProviderManifest(profile.driver)?.profileUsageLabel?.(profile)
  } catch {
    // An invalid profile gets no row. It must not break the others.
    return undefined
  }
}

/**
 * Returns the usage provider of a Devin profile. The profile may use the machine's sign-in, a separate one,
 * or that of another profile.
 */
export function devinProfileUsageId(profile: AgentProfile, profiles: AgentProfiles): string | undefined {
  if (profile.driver !== 'devin' || profile.enabled === false) return undefined
  const read = readDevinProfileConfig(profile.config)
  if (read.status !== 'ok') return undefined
  const { auth } = read.config
  if (auth.kind === 'native-default') return 'devin'
  if (auth.kind === 'isolated-owner') return agentProfileKind(profile)
  const owner = Object.values(profiles).find(({ id }) => id === auth.ownerId)
  const isUsable = owner && owner.id !== profile.id && owner.driver === 'devin' && owner.enabled !== false
  return isUsable && isDevinLoginOwner(owner) ? agentProfileKind(owner) : undefined
}

export function usageProviderEntries(profiles?: AgentProfiles): UsageProviderEntry[] {
  const ofProfiles = profileUsageEntries(profiles)
  return USAGE_PROVIDER_ROWS.flatMap((row) => [
    row,
    ...ofProfiles.filter(({ id }) => normalizeProviderKind(id) === row.id),
  ])
}

/**
 * Returns the enabled providers: first in the stored order, then in the catalog's. Disabling an agent doesn't
 * disable its profiles.
 */
export function orderUsageProviders(
  order: readonly string[],
  disabled: readonly string[],
  profiles?: AgentProfiles,
): UsageProviderEntry[] {
  const enabled = usageProviderEntries(profiles).filter(({ id }) => !disabled.includes(id))
  return sortByStoredOrder(enabled, order)
}

/**
 * Returns the rows for another host, based on the providers that it reports. These may include agents that
 * this version doesn't support.
 */
export function usageRowsFromSnapshots(
  snapshots: readonly ProviderUsageSnapshot[],
  order: readonly string[],
  agents?: Pick<AgentStatuses, 'windows'>,
): { id: string; label: string }[] {
  const labels = new Map(
    [...USAGE_PROVIDER_ROWS, ...(agents?.windows.map(({ kind, label }) => ({ id: kind, label })) ?? [])].map(
      ({ id, label }) => [id, label],
    ),
  )
  const offered = snapshots.filter(({ status }) => status !== 'unsupported')
  const rows = offered.map(({ providerId: id }) => ({
    id,
    label: agentLabel(id, (kind) => labels.get(kind)),
  }))
  return sortByStoredOrder(rows, order)
}

function sortByStoredOrder<Row extends { id: string }>(
  rows: readonly Row[],
  order: readonly string[],
): Row[] {
  const rank = new Map([...new Set(order)].map((id, index) => [id, index]))
  const rankOf = ({ id }: Row) => rank.get(id) ?? order.length
  return rows.toSorted((a, b) => rankOf(a) - rankOf(b))
}

export function splitPreferredUsageProvider<Row extends { id: string }>(
  rows: readonly Row[],
  preferredId: string | undefined,
): { current: Row | undefined; rest: readonly Row[] } {
  const current = rows.find(({ id }) => id === preferredId)
  return { current, rest: current ? rows.filter((row) => row !== current) : rows }
}

/** Returns the provider that counts the usage of an agent or profile. */
export function resolveUsageProviderId(
  kindOrId: string,
  profileId?: string,
  profiles: AgentProfiles = {},
): string {
  const kind = normalizeProviderKind(kindOrId)
  const id = profileId || (kindOrId.startsWith(`${kind}:`) ? kindOrId.slice(kind.length + 1) : '')
  if (!id) return getProviderManifest(kind)?.usageProviderId ?? kindOrId
  const profile = Object.values(profiles).find((each) => each.id === id && each.driver === kind)
  return (profile && devinProfileUsageId(profile, profiles)) ?? agentProfileKind({ driver: kind, id })
}
