import type { CapabilityOption, ProviderCapabilities } from '../contracts/records/agents/capabilities.ts'
import type { ModelConfig } from './modelPickerChange.ts'

/**
 * Converts between the ids of a model and its fast version, for agents that list these as two models. The
 * composer shows a single model with a switch for fast mode instead.
 */
export function createModelVariantSuffix(suffix: string) {
  const isVariantId = (id: string) => id.endsWith(suffix) && id.length > suffix.length
  const standardId = (id: string) => (isVariantId(id) ? id.slice(0, -suffix.length) : id)
  const canonicalId = (id: string, models: readonly CapabilityOption[]) =>
    models.some((model) => model.id === standardId(id)) ? standardId(id) : id

  return {
    isVariantId,
    standardId,
    variantId: (id: string) => `${standardId(id)}${suffix}`,
    canonicalId,

    normalizeConfig: <Config extends ModelConfig>(
      config: Config,
      models: readonly CapabilityOption[],
    ): Config => {
      if (!config.model || !isVariantId(config.model)) return config
      return { ...config, model: canonicalId(config.model, models), fast: config.fast ?? true }
    },

    foldCapabilities: (capabilities: ProviderCapabilities): ProviderCapabilities => {
      const { models, fastModels = [], thinkingModels } = capabilities
      const variants = new Map(
        models.flatMap(({ id }) => {
          const standard = canonicalId(id, models)
          return standard === id ? [] : [[id, standard] as const]
        }),
      )
      if (variants.size === 0) return capabilities
      const toStandard = (id: string) => variants.get(id) ?? id
      /** Moves the values of the fast version to the standard model, unless that already has a value. */
      const fold = <T>(map: Record<string, T>) => {
        const own = Object.entries(map).filter(([id]) => !variants.has(id))
        const moved = Object.entries(map).flatMap(([id, value]) =>
          variants.has(id) ? [[toStandard(id), value] as const] : [],
        )
        return Object.fromEntries([...moved, ...own])
      }
      return {
        ...capabilities,
        models: models.filter(({ id }) => !variants.has(id)),
        fastModels: [...new Set([...fastModels.filter((id) => !variants.has(id)), ...variants.values()])],
        modelEfforts: fold(capabilities.modelEfforts),
        ...(capabilities.modelDefaultEfforts && {
          modelDefaultEfforts: fold(capabilities.modelDefaultEfforts),
        }),
        ...(capabilities.modelContextSizes && { modelContextSizes: fold(capabilities.modelContextSizes) }),
        ...(thinkingModels && { thinkingModels: [...new Set(thinkingModels.map(toStandard))] }),
      }
    },
  }
}
