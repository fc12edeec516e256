import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import {
  type AgentStatus,
  type AgentStatuses,
  AgentStatusSchema,
  ProviderMetadataSchema,
} from '../../contracts/records/agents/agentStatus.ts'
import {
  AgentSettingDefSchema,
  type ProviderCapabilities,
} from '../../contracts/records/agents/capabilities.ts'

/** `windows` contains the agents of the machine itself, on any operating system. */
export type AgentStatusLists = { windows: AgentStatus[]; wsl: AgentStatus[] }

const OLDEST_FORMAT = 67
const NEWEST_FORMAT = 84

/** For each agent, the oldest version of the status format that is still valid. */
const AGENT_STATUS_MINIMUM_VERSIONS = new Map([
  ['claude', 83],
  ['codex', 82],
  ['commandcode', 76],
  ['cursor', 84],
  ['devin', 80],
  ['gemini', 81],
  ['kimi', 79],
  ['pi', 73],
  ['qoder', 70],
])

/**
 * Returns the valid entries. Removes an invalid account, and all settings if one of them is invalid, but
 * keeps the agent.
 */
export function parseAgentStatusList(list: unknown): AgentStatus[] {
  if (!Array.isArray(list)) return []
  return list.filter(isRecord).flatMap(({ providerMetadata, capabilities, ...rest }) => {
    const account = ProviderMetadataSchema.safeParse(providerMetadata).data
    const entry = {
      ...rest,
      ...(account && { providerMetadata: account }),
      capabilities: isRecord(capabilities) && {
        ...capabilities,
        settingDefs: parseSettingDefs(capabilities.settingDefs),
      },
    }
    return AgentStatusSchema.safeParse(entry).data ?? []
  })
}

type ParsedSnapshot = {
  state: 'available' | 'invalid' | 'incompatible'
  version: number | null
  statuses: AgentStatuses
}

/**
 * Parses a stored list of agents. If an older version of the app wrote it, the format may be too old for some
 * agents. These are left out, and `fromCache` is false.
 */
export function parseAgentStatusSnapshot(snapshot: unknown): ParsedSnapshot {
  const { version, windows = [], wsl = [] } = isRecord(snapshot) ? snapshot : {}
  const none = { windows: [], wsl: [], fromCache: false }
  if (typeof version !== 'number' || !Number.isInteger(version) || version < 1) {
    return { state: 'invalid', version: null, statuses: none }
  }
  if (version < OLDEST_FORMAT || version > NEWEST_FORMAT)
    return { state: 'incompatible', version, statuses: none }
  if (!Array.isArray(windows) || !Array.isArray(wsl)) return { state: 'invalid', version, statuses: none }

  const native = parseAgentStatusList(windows).filter(({ envKind }) => envKind !== 'wsl')
  const inWsl = parseAgentStatusList(wsl)
    .filter(({ envKind = 'wsl' }) => envKind === 'wsl')
    .map((status): AgentStatus => ({ ...status, envKind: 'wsl' }))
  const isCurrent = ({ kind }: AgentStatus) => meetsAgentStatusMinimumVersion(kind, version)
  const fromCache = [...native, ...inWsl].every(isCurrent)
  return {
    state: 'available',
    version,
    statuses: { windows: native.filter(isCurrent), wsl: inWsl.filter(isCurrent), fromCache },
  }
}

/**
 * Compares all fields, not only the versions: an agent may report new policies, modes or models without an
 * update.
 */
export const agentStatusListsEqual = (a: readonly AgentStatus[], b: readonly AgentStatus[]): boolean =>
  isSameData(a, b)

/** The fields that identify an agent and where it is installed. */
export type PlacedAgent = Pick<AgentStatus, 'kind' | 'envKind' | 'envDistro'>

export function sameAgentEnvironment(a: PlacedAgent, b: PlacedAgent): boolean {
  if (a.kind !== b.kind || (a.envKind === 'wsl') !== (b.envKind === 'wsl')) return false
  return a.envKind !== 'wsl' || a.envDistro === b.envDistro
}

export function upsertAgentStatus(list: AgentStatus[], status: AgentStatus): AgentStatus[] {
  const index = list.findIndex((other) => sameAgentEnvironment(other, status))
  if (index < 0) return [...list, status]
  return list[index] === status ? list : list.with(index, status)
}

/** Removes the slash commands, because they are large and hosts report them again. */
export function stripSlashCommands(status: AgentStatus): AgentStatus {
  const variants = Object.entries(status.runtimeVariants ?? {})
  const stripped = withoutCommands(status)
  if (variants.every(([, variant]) => withoutCommands(variant) === variant)) return stripped
  return {
    ...stripped,
    runtimeVariants: Object.fromEntries(variants.map(([id, variant]) => [id, withoutCommands(variant)])),
  }
}

function withoutCommands<T extends { capabilities: ProviderCapabilities }>(owner: T): T {
  const { slashCommands, ...capabilities } = owner.capabilities
  return slashCommands ? { ...owner, capabilities } : owner
}

function meetsAgentStatusMinimumVersion(kind: string, version: number): boolean {
  return version >= (AGENT_STATUS_MINIMUM_VERSIONS.get(kind.split(':', 1)[0] ?? '') ?? 0)
}

function parseSettingDefs(definitions: unknown): unknown[] {
  const repaired = Array.isArray(definitions) ? definitions.map(normalizeSettingDef) : []
  return repaired.every((definition) => AgentSettingDefSchema.safeParse(definition).success) ? repaired : []
}

/** Adds the `type` that older definitions of on/off settings don't have. */
function normalizeSettingDef(definition: unknown): unknown {
  if (!isRecord(definition) || typeof definition.default !== 'boolean') return definition
  const { type, envVar, env } = definition
  if (type === 'toggle' || type === 'select') return definition
  return { ...definition, type: 'toggle', env: typeof envVar === 'string' ? { [envVar]: '1' } : (env ?? {}) }
}
