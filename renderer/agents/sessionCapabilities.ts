/*
 * Overlays the options that a live session reports on the capabilities known for its agent, and
 * returns new objects instead of changing the given ones. The model list is folded first. The
 * remaining options describe only the session's current model, so they are stored under its id and
 * the entries of other models stay.
 */
import type { ProviderCapabilities } from '../contracts/records/agents/capabilities.ts'
import type { SessionConfigOption } from '../contracts/records/threads/thread.ts'
import { normalizeEffort, sortEfforts } from './threadConfig/effortNames.ts'
import { listModelFamilies } from './modelFamilies.ts'

/**
 * Merges what a running session offers into the agent's capabilities: its models, and the efforts, context
 * sizes, fast mode and thinking of the current model.
 */
export function foldSessionConfigOptions(
  capabilities: ProviderCapabilities,
  options: readonly SessionConfigOption[] | null | undefined,
): ProviderCapabilities {
  if (!options) return capabilities
  const valuesOf = (role: string) => selectOf(options, role)?.values ?? []
  const modelOption = selectOf(options, 'model')
  const folded = modelOption ? foldModels(capabilities, modelOption) : capabilities
  const model = modelOption?.currentValue
  // Without a current model, there is no id under which to store the other options.
  if (!model) return folded

  const effortOption = selectOf(options, 'effort')
  const efforts = valuesOf('effort').map(({ value }) => normalizeEffort(value))
  // Drops the old default of this model, so that none remains if the session doesn't name one.
  const { [model]: _default, ...otherDefaults } = folded.modelDefaultEfforts ?? {}
  const defaultEffort = effortOption?.currentValue && normalizeEffort(effortOption.currentValue)
  // A missing effort, fast or thinking option means that the model doesn't offer it: its efforts
  // become empty and it leaves the two lists.
  const result: ProviderCapabilities = {
    ...folded,
    modelEfforts: { ...folded.modelEfforts, [model]: sortEfforts([...new Set(efforts)]) },
    modelDefaultEfforts: { ...otherDefaults, ...(defaultEffort && { [model]: defaultEffort }) },
    fastModels: withModel(folded.fastModels, model, valuesOf('fast').length > 0),
    thinkingModels: withModel(folded.thinkingModels, model, valuesOf('thinking').length > 0),
  }
  // Unlike the efforts, the known context sizes are kept if the session has no such option.
  if (!selectOf(options, 'context')) return result
  const sizes = valuesOf('context').map(({ value, name }) => ({ id: value, label: name || value }))
  const sizeIds = sizes.map(({ id }) => id)
  // The session's sizes replace known ones with the same id and go last. With a, b known and b, c
  // reported, the list becomes a, b, c, and the model gets b, c.
  return {
    ...result,
    contextSizes: [...(folded.contextSizes ?? []).filter(({ id }) => !sizeIds.includes(id)), ...sizes],
    modelContextSizes: { ...folded.modelContextSizes, [model]: sizeIds },
  }
}

function foldModels(capabilities: ProviderCapabilities, option: SessionConfigOption): ProviderCapabilities {
  const all = option.values ?? []
  // Keeps the first of several values with the same id, in the session's order.
  const values = all.filter((each, index) => all.findIndex(({ value }) => value === each.value) === index)
  const listed = new Map(capabilities.models.map((model) => [model.id, model]))
  const folded: ProviderCapabilities = {
    ...capabilities,
    models: values.map(({ value, name }) => {
      // Keeps the known details of a model that the session lists again. Known models that it
      // doesn't list are dropped.
      const known = listed.get(value)
      return { ...known, id: value, label: name || known?.label || value }
    }),
    subProviders: (option.groups ?? []).map(({ id, name }) => ({ id, label: name || id })),
    modelSubProvider: Object.fromEntries(
      values.flatMap(({ value, group }) => (group ? [[value, group] as const] : [])),
    ),
  }
  // Families are derived from the models, so they are computed again from the new list, but only
  // for agents that had them.
  return folded.modelFamilies ? { ...folded, modelFamilies: listModelFamilies(folded) } : folded
}

function selectOf(options: readonly SessionConfigOption[], role: string): SessionConfigOption | undefined {
  return options.find((option) => option.type === 'select' && option.role === role)
}

/**
 * Removes the model before adding it, so folding repeatedly never lists it twice.
 */
function withModel(models: string[] | undefined, model: string, isOffered: boolean): string[] {
  const others = (models ?? []).filter((id) => id !== model)
  return isOffered ? [...others, model] : others
}
