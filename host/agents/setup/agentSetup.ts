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

/** What the user has chosen for one agent kind. */
export type Chosen = {
  settings: AgentSettings
  secretSettings: Readonly<Record<string, string>>
  profile?: AgentProfile
  /** Of the thread for which it starts. */
  config?: Partial<ThreadConfig>
  /** A folder of the host's for this kind alone. */
  ownFolder: string
}

/** How those choices reach the agent's process. Making one throws for a profile that can't be read. */
export type AgentSetup = Pick<
  AgentDefinition,
  'env' | 'secretEnv' | 'sessionMeta' | 'interactiveArgs' | 'withoutTools' | 'home'
> & {
  /** What threads are offered, from what the agent tells. */
  offer?: (told: ProviderCapabilities) => ProviderCapabilities
  unusedSettings?: string[]
  hasLocalModel?: boolean
}

const OWN_SIZE = { id: 'auto', label: 'Auto' }

/** Agents take the size at their start only. The first choice leaves it to them. */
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

/** A server that runs one model: the agent's own list would name models that aren't there. */
export function offerOnly(told: ProviderCapabilities, id: string, label = id): ProviderCapabilities {
  return { ...told, models: [{ id, label }] }
}
