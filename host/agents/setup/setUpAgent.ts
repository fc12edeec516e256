import { join } from 'node:path'
import { agentProfileKind } from '../../../renderer/contracts/records/agents/agentProfile.ts'
import { parseGeminiProfileConfig } from '../../../renderer/contracts/records/agents/agentProfileConfig.ts'
import type { AgentStatus } from '../../../renderer/contracts/records/agents/agentStatus.ts'
import {
  DEEPSEEK_SETTING_KEYS,
  MODEL_PROVIDERS_KEY,
} from '../../../renderer/contracts/records/agents/deepseekSettings.ts'
import { SECRET_MASK } from '../../../renderer/contracts/settings/agentSecrets.ts'
import type { HostContext } from '../../hostContext.ts'
import { profileSecretScope } from '../../settings/agentProfiles.ts'
import { settingsSecretScope } from '../../settings/saveSettings.ts'
import type { AgentDefinition } from '../agentTable.ts'
import { type Located, locateAgent } from '../locateAgent.ts'
import type { AgentSetup, Chosen } from './agentSetup.ts'
import { claudeSetup } from './claudeSetup.ts'
import { codexSetup } from './codexSetup.ts'
import { resolveFromHome } from './homeFolder.ts'
import { opencodeSetup } from './opencodeSetup.ts'

type Host = Pick<HostContext, 'settings' | 'secrets' | 'dataDir'>

const SETUPS: Record<string, (chosen: Chosen, definition: AgentDefinition) => AgentSetup> = {
  claude: claudeSetup,
  codex: codexSetup,
  opencode: opencodeSetup,
  gemini({ profile }) {
    if (!profile) return {}
    const path = resolveFromHome(parseGeminiProfileConfig(profile.config).homeDir)
    return { home: { path }, env: { GEMINI_CLI_HOME: path } }
  },
  // The key in the settings is for Cursor's SDK. The host runs Cursor's program instead, which takes the same
  // key.
  cursor: ({ secretSettings: { sdkApiKey } }) => ({
    ...(sdkApiKey && { secretEnv: { CURSOR_API_KEY: sdkApiKey } }),
    unusedSettings: ['structuredRuntime'],
  }),
  deepseek: () => ({ unusedSettings: [...DEEPSEEK_SETTING_KEYS, MODEL_PROVIDERS_KEY] }),
}

/** Adds a definition for each enabled agent profile to the end of the list. */
export function withProfiles({ settings }: Host, agents: readonly AgentDefinition[]): AgentDefinition[] {
  const profiles = Object.values(settings.read().agentInstances).flatMap((profile) => {
    const driver = agents.find(({ kind }) => kind === profile.driver)
    if (!driver || profile.enabled === false) return []
    const label = `${driver.label} · ${profile.displayName || profile.id}`
    return [{ ...driver, kind: agentProfileKind(profile), label, profile }]
  })
  return [...agents, ...profiles]
}

/**
 * Like `locateAgent`, but with the user's settings. For a profile, `mark`, which identifies the installed
 * programs, also contains the profile's config and, at its end, the profile's account.
 */
export function locateSetUp(
  host: HostContext,
  definition: AgentDefinition,
  config?: Chosen['config'],
): Located {
  const setUp = setUpAgent(host, definition, config)
  if (!setUp) return { state: 'absent', mark: '' }
  const located = locateAgent(host, setUp)
  const { profile } = definition
  if (!profile || located.state === 'absent') return located
  return { ...located, mark: `${located.mark} ${JSON.stringify(profile.config)} ${accountOf(setUp)}` }
}

/**
 * Whether the user has given the agent a key or another secret. The settings contain a mask in place of each
 * secret, so it is enough to look for a mask.
 */
export function hasSecrets({ settings }: Host, { kind, profile }: AgentDefinition): boolean {
  const variables = Object.values(profile?.environment ?? {}).map(({ value }) => value)
  return [...Object.values(settings.read().agentSettings[kind] ?? {}), ...variables].includes(SECRET_MASK)
}

/** Identifies the account of a profile, as far as the host can tell. */
export function accountOf({ home, profile }: AgentDefinition): string {
  return profile ? JSON.stringify([home?.path, profile.environment]) : ''
}

/**
 * Returns the agent with the user's settings and its profile's variables. Undefined if the profile is
 * invalid, because the agent would then use another account, or send data to its maker that must stay on this
 * machine.
 */
export function setUpAgent(
  host: Host,
  definition: AgentDefinition,
  config?: Chosen['config'],
): AgentDefinition | undefined {
  const setup = readSetup(host, definition, config)
  if (!setup) return undefined
  const { profile } = definition
  // Some providers need an empty variable in place of a key. It contains no secret, even if the user has
  // marked it as one.
  const open = Object.entries(profile?.environment ?? {}).filter(
    ([, { value, sensitive }]) => !sensitive || value === '',
  )
  return {
    ...definition,
    home: setup.home,
    sessionMeta: setup.sessionMeta ?? definition.sessionMeta,
    interactiveArgs: setup.interactiveArgs,
    withoutTools: setup.withoutTools ?? definition.withoutTools,
    env: {
      ...definition.env,
      ...setup.env,
      ...Object.fromEntries(open.map(([name, { value }]) => [name, value])),
    },
    secretEnv: {
      ...definition.secretEnv,
      ...setup.secretEnv,
      ...(profile && host.secrets.read(profileSecretScope(profile.id))),
    },
  }
}

/**
 * Returns the agent's status for clients, with the user's settings applied. The stored status doesn't include
 * them, because the host would then have to start the agent again whenever a setting changes.
 */
export function offerAgent(host: Host, definition: AgentDefinition, status: AgentStatus): AgentStatus {
  const { offer, unusedSettings, hasLocalModel } = readSetup(host, definition) ?? {}
  return {
    ...status,
    label: definition.label,
    ...(offer && status.installed && { capabilities: offer(status.capabilities) }),
    ...(unusedSettings && { unusedSettings }),
    ...(hasLocalModel && { hasLocalModel }),
  }
}

function readSetup(
  host: Host,
  definition: AgentDefinition,
  config?: Chosen['config'],
): AgentSetup | undefined {
  const { kind, profile } = definition
  const chosen = {
    // All profiles of Codex share the settings of Codex itself.
    settings: host.settings.read().agentSettings[profile?.driver === 'codex' ? 'codex' : kind] ?? {},
    secretSettings: host.secrets.read(settingsSecretScope(kind)),
    profile,
    config,
    ownFolder: join(host.dataDir, 'profiles', profile?.id ?? kind),
  }
  try {
    return SETUPS[profile?.driver ?? kind]?.(chosen, definition) ?? {}
  } catch {
    // Ignore the error, because the profile's page in the settings shows what is wrong.
    return undefined
  }
}
