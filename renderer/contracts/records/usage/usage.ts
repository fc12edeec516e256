import { groupAntigravityUsageWindows } from './antigravityUsage.ts'
import type { UsageWindow } from './usageSnapshot.ts'

/**
 * The usage meter shows two limits as rings. Contains the ids of the limits that each ring can show, in order
 * of preference. The first available one is shown.
 */
export type UsageRings = { outer: readonly string[]; inner: readonly string[] }
export type UsageRingGroup = UsageRings & { key: string; label: string }

/**
 * How the usage of one provider's plans is read, and which of its limits the ring-shaped usage meter shows.
 */
export type UsageProviderDescriptor = {
  id: string
  label: string
  mechanism: 'oauth-endpoint' | 'cli-jsonrpc' | 'cookie' | 'api-key' | 'local-log'
  /** Whether the user has to sign in to the provider in this app, in addition to the agent's own sign-in. */
  needsLogin: boolean
  /** Ids of the provider's usage limits, in display order. */
  windowIds: readonly string[]
  rings?: UsageRings
  /** The ways in which the usage rings can group the provider's limits. The user chooses one. */
  ringGroups?: readonly UsageRingGroup[] | ((windows: readonly UsageWindow[]) => readonly UsageRingGroup[])
  browserSessionForDetails?: boolean
  /** Whether the usage can also be read with an API key if the provider's cookies aren't available. */
  apiKeyFallback?: boolean
  refreshPolicy?: { defaultIntervalMinutes: number; rateLimitBackoffMs: readonly number[] }
}

const session = ['session-5h']
const longTerm = ['weekly', 'monthly']
const models = ['weekly-opus', 'weekly-sonnet']
const standardWindows = [...session, ...longTerm]
const standardRings: UsageRings = { outer: session, inner: longTerm }

const minutes = (count: number) => count * 60_000
/**
 * Longer intervals between requests, for providers that block an account if its usage is requested too often.
 */
const patientRefresh = {
  defaultIntervalMinutes: 15,
  rateLimitBackoffMs: [minutes(15), minutes(30), minutes(60)],
}

const providers: readonly UsageProviderDescriptor[] = [
  {
    id: 'claude',
    label: 'Claude',
    mechanism: 'oauth-endpoint',
    needsLogin: false,
    windowIds: [...session, 'weekly', ...models, 'weekly-fable', 'monthly'],
    rings: { outer: session, inner: [...longTerm, ...models, 'weekly-fable'] },
  },
  {
    id: 'codex',
    label: 'Codex',
    mechanism: 'oauth-endpoint',
    needsLogin: false,
    windowIds: [...session, 'weekly'],
    rings: { outer: session, inner: [...longTerm, ...models] },
  },
  {
    id: 'copilot',
    label: 'GitHub Copilot',
    mechanism: 'oauth-endpoint',
    needsLogin: false,
    windowIds: ['monthly'],
  },
  {
    id: 'cursor',
    label: 'Cursor',
    mechanism: 'oauth-endpoint',
    needsLogin: false,
    windowIds: [...longTerm, 'cursor-auto', 'cursor-api', 'extra-usage'],
    rings: { outer: ['weekly', 'cursor-auto'], inner: ['cursor-api'] },
  },
  { id: 'grok', label: 'Grok', mechanism: 'oauth-endpoint', needsLogin: false, windowIds: ['monthly'] },
  { id: 'gemini', label: 'Gemini', mechanism: 'oauth-endpoint', needsLogin: false, windowIds: [] },
  {
    id: 'commandcode',
    label: 'Command Code',
    mechanism: 'oauth-endpoint',
    needsLogin: false,
    windowIds: standardWindows,
    rings: standardRings,
  },
  {
    id: 'muse',
    label: 'Muse Code',
    mechanism: 'oauth-endpoint',
    needsLogin: true,
    windowIds: [...session, 'weekly'],
    rings: { outer: session, inner: ['weekly'] },
    browserSessionForDetails: true,
    refreshPolicy: patientRefresh,
  },
  {
    id: 'factory',
    label: 'Droid',
    mechanism: 'cookie',
    needsLogin: true,
    windowIds: standardWindows,
    rings: standardRings,
  },
  {
    id: 'zai',
    label: 'Z.ai',
    mechanism: 'api-key',
    needsLogin: true,
    windowIds: standardWindows,
    rings: { outer: session, inner: ['weekly'] },
  },
  {
    id: 'devin',
    label: 'Devin',
    mechanism: 'oauth-endpoint',
    needsLogin: false,
    windowIds: ['daily', 'weekly'],
    rings: { outer: ['daily'], inner: ['weekly'] },
  },
  {
    id: 'kimi',
    label: 'Kimi Code',
    mechanism: 'api-key',
    needsLogin: true,
    windowIds: [...session, 'weekly'],
    rings: { outer: session, inner: ['weekly'] },
  },
  {
    id: 'qwen',
    label: 'Alibaba Token Plan',
    mechanism: 'cookie',
    needsLogin: true,
    windowIds: standardWindows,
    rings: standardRings,
    apiKeyFallback: true,
  },
  {
    id: 'qoder',
    label: 'Qoder',
    mechanism: 'cookie',
    needsLogin: true,
    windowIds: ['monthly'],
    apiKeyFallback: true,
  },
  {
    id: 'antigravity',
    label: 'Antigravity',
    mechanism: 'cli-jsonrpc',
    needsLogin: false,
    windowIds: [],
    ringGroups: groupAntigravityUsageWindows,
    refreshPolicy: patientRefresh,
  },
  {
    id: 'opencode',
    label: 'OpenCode',
    mechanism: 'cookie',
    needsLogin: true,
    windowIds: standardWindows,
    rings: standardRings,
  },
  {
    id: 'fx',
    label: 'fx',
    mechanism: 'cli-jsonrpc',
    needsLogin: false,
    windowIds: [...standardWindows, 'daily', 'extra-usage'],
    rings: { outer: session, inner: [...longTerm, 'daily'] },
  },
]

export function listUsageProviders(): readonly UsageProviderDescriptor[] {
  return providers
}

/**
 * Returns the provider that an account belongs to. The account of an agent profile has the id
 * `<provider>:<profile>`, and its usage is read like that of the provider's own account.
 */
export function findUsageProvider(id: string): UsageProviderDescriptor | undefined {
  const base = id.split(':', 1)[0]
  return (
    providers.find((provider) => provider.id === id) ?? providers.find((provider) => provider.id === base)
  )
}

/** Returns the provider's label, or the id if the provider is unknown. */
export function providerDisplayLabel(id: string): string {
  return findUsageProvider(id)?.label ?? id
}
