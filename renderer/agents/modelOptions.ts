import type { CapabilityOption, ProviderCapabilities } from '../contracts/records/agents/capabilities.ts'

/* What an agent supports for each of its models. */

export type ModelControlOptions = {
  reasoning: { values: string[]; default?: string }
  fast: { supported: boolean; available: boolean; disabledReason?: string }
}

export function getModelControlOptions(
  capabilities: ProviderCapabilities,
  model: string,
): ModelControlOptions {
  const { modelEfforts, efforts, modelDefaultEfforts, defaultEffort, fastDisabledReason } = capabilities
  const values = ownValue(modelEfforts, model) ?? efforts ?? []
  const candidates = [ownValue(modelDefaultEfforts, model), defaultEffort]
  const initial = candidates.find((effort) => effort && values.includes(effort)) ?? values[0]
  const supported = capabilities.fastModels?.includes(model) ?? false
  return {
    reasoning: { values, ...(initial !== undefined && { default: initial }) },
    fast: {
      supported,
      available: supported && !fastDisabledReason,
      ...(supported && fastDisabledReason && { disabledReason: fastDisabledReason }),
    },
  }
}

export function hasEffortChoice(capabilities: ProviderCapabilities | undefined, model: string): boolean {
  return capabilities !== undefined && getModelControlOptions(capabilities, model).reasoning.values.length > 1
}

/** Whether the agent can make a plan before it works. Also true if the agent's modes aren't known yet. */
export function hasPlanMode(capabilities: ProviderCapabilities | undefined): boolean {
  return !capabilities?.modes.length || capabilities.modes.includes('plan')
}

export function isWorkflowModel(capabilities: ProviderCapabilities, model: string): boolean {
  return capabilities.workflowModels?.includes(model) ?? false
}

/** Returns the model if the agent has it, otherwise the agent's first one. Empty if there is none. */
export function resolveModelId(capabilities: ProviderCapabilities, model?: string): string {
  const { models } = capabilities
  return models.some(({ id }) => id === model) ? (model ?? '') : (models[0]?.id ?? '')
}

/**
 * Returns the effort if the model supports it, otherwise the model's default. Empty if the model has none.
 */
export function resolveEffort(capabilities: ProviderCapabilities, model: string, effort?: string): string {
  const { values, default: initial } = getModelControlOptions(capabilities, model).reasoning
  return effort && values.includes(effort) ? effort : (initial ?? '')
}

/**
 * Removes the models that the user has hidden. If the user has never changed that, removes those that the
 * agent hides by default.
 */
export function removeHiddenModels(
  capabilities: ProviderCapabilities,
  hiddenModels: readonly string[] = capabilities.defaultHiddenModels ?? [],
): ProviderCapabilities {
  if (hiddenModels.length === 0) return capabilities
  return { ...capabilities, models: capabilities.models.filter(({ id }) => !hiddenModels.includes(id)) }
}

export function removeHiddenModelsUnlessEmpty(
  capabilities: ProviderCapabilities,
  hiddenModels?: readonly string[],
): ProviderCapabilities {
  const filtered = removeHiddenModels(capabilities, hiddenModels)
  return filtered.models.length > 0 ? filtered : capabilities
}

/** Adds the selected model back to the list if it is hidden. */
export function keepSelectedModel(
  filtered: ProviderCapabilities,
  all: ProviderCapabilities,
  selected?: string,
): ProviderCapabilities {
  const isSelected = ({ id }: CapabilityOption) => id === selected
  if (!selected || filtered.models.some(isSelected) || !all.models.some(isSelected)) return filtered
  const shown = new Set(filtered.models.map(({ id }) => id))
  return { ...filtered, models: all.models.filter((model) => isSelected(model) || shown.has(model.id)) }
}

/** Reads own properties only, because a model id may be the name of an inherited one. */
function ownValue<T>(map: Record<string, T> | undefined, key: string): T | undefined {
  return map && Object.hasOwn(map, key) ? map[key] : undefined
}
