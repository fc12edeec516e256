import { findModelFamily } from '../modelFamilies.ts'
import { resolveAgentStatusForPresentation } from '../presentationStatus.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ProviderCapabilities } from '../../contracts/records/agents/capabilities.ts'
import type { ModelPreference } from '../../contracts/records/agents/modelPicks.ts'
import type {
  DraftSelection,
  PresentationMode,
  ThreadConfig,
} from '../../contracts/records/threads/threadConfig.ts'
import { withFields } from '../../state/app/recordKeys.ts'
import { isFastAvailable } from './threadConfigFields.ts'
import { withoutFullAccess } from './withoutFullAccess.ts'

/*
 * Determines the settings of a new thread: the last ones in the project, otherwise the user's last ones for
 * the agent.
 */

type StartConfig = Partial<DraftSelection>
/** The user's last settings for each agent, keyed by agent kind. */
type ProviderConfigs = Partial<Record<string, StartConfig>>
/** The last used settings, keyed by agent kind and model. */
type ModelPreferences = Partial<Record<string, Partial<Record<string, ModelPreference>>>>

export function resolveAgentStartSelection(
  agentKind: string,
  last: StartConfig | undefined,
  providerConfigs: ProviderConfigs,
  modelPreferences: ModelPreferences,
  capabilities?: ProviderCapabilities,
): StartConfig | undefined {
  const remembered = outOfPlanMode(providerConfigs[agentKind])
  const defaults = remembered && withoutFullAccess(remembered)
  const used = outOfPlanMode(last)
  const recall = (config: StartConfig): StartConfig => {
    const remembered = recallModelPreference(agentKind, config.model ?? '', providerConfigs, modelPreferences)
    return {
      ...config,
      ...(remembered?.effort !== undefined && { effort: remembered.effort }),
      ...(remembered?.fast !== undefined && { fast: remembered.fast }),
    }
  }
  if (used?.agentKind === agentKind && used.model?.trim()) {
    if (isFamilyMember(capabilities, used.model)) {
      return withFields(used, { contextSize: used.contextSize ?? defaults?.contextSize })
    }
    const contextSize = used.contextSize || defaults?.contextSize
    return recall(withFields(used, { effort: undefined, fast: undefined, contextSize }))
  }
  if (!defaults || isFamilyMember(capabilities, defaults.model)) return defaults
  return recall(defaults)
}

/** Returns the user's last settings for a model. */
export function recallModelPreference(
  agentKind: string,
  model: string,
  providerConfigs: ProviderConfigs,
  modelPreferences: ModelPreferences,
): ModelPreference | undefined {
  const remembered = modelPreferences[agentKind]?.[model]
  if (remembered) return remembered
  const defaults = providerConfigs[agentKind]
  if (!defaults || defaults.model !== model) return undefined
  return {
    ...(defaults.effort && { effort: defaults.effort }),
    ...(defaults.fast !== undefined && { fast: defaults.fast }),
  }
}

/** Returns only the part of a thread's configuration that concerns the model and its settings. */
export function toModelSelection(config: ThreadConfig, capabilities?: ProviderCapabilities): ThreadConfig {
  const { model, effort, contextSize, fast, thinking, selectionBinding } = config
  if (isFamilyMember(capabilities, model)) {
    return withFields<ThreadConfig>({ model }, { effort, contextSize, fast, thinking, selectionBinding })
  }
  return {
    model,
    ...(effort && { effort }),
    ...(contextSize && { contextSize }),
    ...(capabilities && isFastAvailable(capabilities, model) && { fast: fast ?? false }),
    ...(thinking && { thinking }),
  }
}

export function resolveAgentForPresentation(agent: AgentStatus, mode: PresentationMode): AgentStatus {
  return resolveAgentStatusForPresentation(agent, mode)
}

/** Leaves plan mode, because the user usually wants the next thread to do the work. */
function outOfPlanMode(config: StartConfig | undefined): StartConfig | undefined {
  return config?.mode === 'plan' ? { ...config, mode: 'agent' } : config
}

function isFamilyMember(capabilities: ProviderCapabilities | undefined, model: string | undefined): boolean {
  return capabilities !== undefined && findModelFamily(capabilities, model ?? '') !== undefined
}
