import type { AgentProfile } from '../../../renderer/contracts/records/agents/agentProfile.ts'
import type { ProviderCapabilities } from '../../../renderer/contracts/records/agents/capabilities.ts'
import {
  CONTEXT_WINDOWS_SETTING,
  parseContextWindow,
  readContextWindows,
  type ContextWindowRules,
} from '../../../renderer/contracts/records/agents/contextWindows.ts'
import type { ThreadConfig } from '../../../renderer/contracts/records/threads/threadConfig.ts'
import type { AgentSettings } from '../../../renderer/contracts/settings/machineSettings.ts'
import type { AgentDefinition } from '../agentTable.ts'

/** The user's settings, secrets and profile for one agent kind. */
export type Chosen = {
  settings: AgentSettings
  secretSettings: Readonly<Record<string, string>>
  profile?: AgentProfile
  /** The config of the thread for which the agent is started. */
  config?: Partial<ThreadConfig>
  /** A folder in the host's data, for this agent kind alone. */
  ownFolder: string
}

/**
 * What the user's settings, secrets and profile change in the definition of an agent. Creating this throws if
 * the profile is invalid.
 */
export type AgentSetup = Pick<
  AgentDefinition,
  'env' | 'secretEnv' | 'sessionMeta' | 'interactiveArgs' | 'withoutTools' | 'home'
> & {
  /** Adapts the agent's reported models and settings to the user's setup, before clients offer them. */
  offer?: (told: ProviderCapabilities) => ProviderCapabilities
  unusedSettings?: string[]
  hasLocalModel?: boolean
}

const OWN_SIZE = { id: 'auto', label: 'Auto' }

/**
 * Offers a choice of context sizes. Choosing another one restarts the agent, because agents only read the
 * size at their start. The first choice leaves the size to the agent.
 */
export function offerContextWindows(
  told: ProviderCapabilities,
  { settings }: Chosen,
  rules: ContextWindowRules,
): ProviderCapabilities {
  const windows = readContextWindows(settings[CONTEXT_WINDOWS_SETTING], rules)
  const contextSizes = [OWN_SIZE, ...windows.map(({ id, label }) => ({ id, label }))]
  const ids = contextSizes.map(({ id }) => id)
  return {
    ...told,
    contextSizes,
    modelContextSizes: Object.fromEntries(told.models.map(({ id }) => [id, ids])),
    defaultContextSize: OWN_SIZE.id,
    contextSizeChangeReloadsSession: true,
    contextSizeReloadStopsSubagents: true,
  }
}

export function chosenContextTokens({ config }: Chosen, rules: ContextWindowRules): number | undefined {
  return parseContextWindow(config?.contextSize ?? '', rules)?.tokens
}

/**
 * Offers only this model. Used if the agent works with a server that runs no other, because the agent's own
 * list has more models.
 */
export function offerOnly(told: ProviderCapabilities, id: string, label = id): ProviderCapabilities {
  return { ...told, models: [{ id, label }] }
}
