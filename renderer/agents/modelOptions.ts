import type { CapabilityOption, ProviderCapabilities } from '../contracts/records/agents/capabilities.ts'

/* What an agent offers for one of its models. */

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

/** An agent that nobody has asked yet may have one. */
export function hasPlanMode(capabilities: ProviderCapabilities | undefined): boolean {
  return !capabilities?.modes.length || capabilities.modes.includes('plan')
}

export function isWorkflowModel(capabilities: ProviderCapabilities, model: string): boolean {
  return capabilities.workflowModels?.includes(model) ?? false
}

/** The model when the agent has it, else its first one; empty when it has none. */
export function resolveModelId(capabilities: ProviderCapabilities, model?: string): string {
  const { models } = capabilities
  return models.some(({ id }) => id === model) ? (model ?? '') : (models[0]?.id ?? '')
}

/** The effort when the model offers it, else the model's default; empty when it offers none. */
export function resolveEffort(capabilities: ProviderCapabilities, model: string, effort?: string): string {
  const { values, default: initial } = getModelControlOptions(capabilities, model).reasoning
  return effort && values.includes(effort) ? effort : (initial ?? '')
}

/** Without the models that the user hid, or those that the agent hides while the user hid none. */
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

/** A hidden model stays in the list while it is the one in use. */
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

/** Model ids come from outside and may be the name of an inherited member. */
function ownValue<T>(map: Record<string, T> | undefined, key: string): T | undefined {
  return map && Object.hasOwn(map, key) ? map[key] : undefined
}
