/*
 * Decides whether a model starts in fast mode by trying sources in turn: a saved preference for
 * the model, the mode its id implies, the provider's last configuration and finally the provider's
 * default.
 */
import type { CapabilityOption } from '../../contracts/records/agents/capabilities.ts'
import type { SharedSettings } from '../../contracts/settings/sharedSettings.ts'
import type { ModelConfig } from '../modelPickerChange.ts'
import { isFastDefaultEnabled, normalizeProviderModelConfig } from '../providerManifest.ts'

/** Whether selecting the model would enable fast mode. */
export function startsFast(
  kind: string,
  modelId: string,
  models: readonly CapabilityOption[],
  {
    providerModelPreferences,
    providerConfigs,
  }: Pick<SharedSettings, 'providerModelPreferences' | 'providerConfigs'>,
): boolean {
  const normalize = (config: ModelConfig) => normalizeProviderModelConfig(kind, config, models)
  const { model = modelId, fast: implied } = normalize({ model: modelId })
  const preference = providerModelPreferences[kind]?.[model]
  const last = normalize(providerConfigs[kind] ?? {})
  // A preference without a fast value falls back to the implied one and skips the last
  // configuration, which only counts for the same model. A stored `false` is final, because `??`
  // only passes over missing values.
  const remembered = preference
    ? (preference.fast ?? implied)
    : (implied ?? (last.model === model ? last.fast : undefined))
  return remembered ?? isFastDefaultEnabled(kind)
}
