import { findModelFamily } from '../../../agents/modelFamilies.ts'
import { getModelControlOptions, resolveEffort } from '../../../agents/modelOptions.ts'
import {
  applyModelPickerChange,
  type ModelConfig,
  type ModelPickerChange,
} from '../../../agents/modelPickerChange.ts'
import { canonicalModelId, parseModelVariantId } from '../../../agents/modelVariantId.ts'
import { isFastDefaultEnabled } from '../../../agents/providerManifest.ts'
import type { ProviderCapabilities } from '../../../contracts/records/agents/capabilities.ts'
import { normalizeProviderKind } from '../../../contracts/records/agents/providerKind.ts'
import type { SelectionBinding, ThreadConfig } from '../../../contracts/records/threads/threadConfig.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import {
  applySelectionBindingEdit,
  SELECTION_BINDING_AXES,
  type SelectionBindingEdit,
} from '../../../agents/threadConfig/selectionBinding.ts'
import { isFastAvailable } from '../../../agents/threadConfig/threadConfigFields.ts'
import type { ConfigEditOrigin } from '../../types.ts'

/* Turns a selection in the controls into the next configuration. */

/**
 * The initial settings of a newly selected model: the preferred ones if the model supports them, otherwise
 * its defaults.
 */
export function defaultModelConfig(
  capabilities: ProviderCapabilities,
  model: string,
  preferred: Pick<ModelConfig, 'effort' | 'contextSize' | 'fast'> = {},
  kind = '',
): Required<Omit<ModelConfig, 'workflows'>> {
  const sizes = capabilities.modelContextSizes?.[model]
  const contextSize = sizes
    ? (sizes.find((size) => size === preferred.contextSize) ?? sizes[0])
    : capabilities.defaultContextSize
  return {
    model,
    effort: resolveEffort(capabilities, model, preferred.effort),
    contextSize: contextSize ?? '',
    fast: isFastAvailable(capabilities, model) && (preferred.fast ?? isFastDefaultEnabled(kind)),
    thinking: capabilities.thinkingModels?.includes(model) ?? false,
  }
}

/**
 * Returns the settings that change when the user selects a model, effort or speed. If the selection isn't
 * possible, for example because no model of a family has this combination, returns undefined and shows a
 * toast.
 */
export function resolveFamilySelection(
  capabilities: ProviderCapabilities,
  config: ModelConfig,
  change: ModelPickerChange,
  { showFailureToast = true } = {},
): ModelConfig | undefined {
  const patch = applyModelPickerChange(capabilities, config, change)
  if (!patch && showFailureToast) toast.danger(t("This combination isn't available."))
  const losesFast =
    patch?.model && patch.fast === undefined && config.fast && !isFastAvailable(capabilities, patch.model)
  return losesFast ? { ...patch, fast: false } : patch
}

export function classifyConfigEdit(
  patch: Partial<ThreadConfig>,
  origin: ConfigEditOrigin | undefined,
  capabilities: ProviderCapabilities,
): SelectionBindingEdit {
  if ('model' in patch) {
    const relation =
      origin === 'family-resolved' ? findModelFamily(capabilities, patch.model ?? '') : undefined
    return relation ? { type: 'family-member-edit', relation } : { type: 'exact-model-edit' }
  }
  const axes = SELECTION_BINDING_AXES.filter((axis) => axis in patch)
  return axes.length > 0 ? { type: 'independent-carrier-edit', axes } : { type: 'unrelated-edit' }
}

export function applyConfigPatch(edit: {
  previous: ThreadConfig
  /** The previous configuration as the controls displayed it. */
  effective: Partial<ThreadConfig>
  patch: Partial<ThreadConfig>
  origin?: ConfigEditOrigin
  capabilities: ProviderCapabilities
  owner: SelectionBinding['owner']
}): ThreadConfig {
  const { previous, patch, capabilities, owner } = edit
  const next = { ...previous, ...edit.effective, ...patch }
  if (next.fast && refusesFast(capabilities, next.model)) next.fast = false
  return applySelectionBindingEdit({
    previous,
    next,
    owner,
    event: classifyConfigEdit(patch, edit.origin, capabilities),
  })
}

function refusesFast(capabilities: ProviderCapabilities, model: string): boolean {
  const gatesFast = capabilities.fastModels !== undefined || Boolean(capabilities.fastDisabledReason)
  const isBound = findModelFamily(capabilities, model)?.bindings.fast === 'model'
  return gatesFast && !isBound && !getModelControlOptions(capabilities, model).fast.available
}

/**
 * Maps a stored configuration to the current list of models. Older configurations for Cursor may contain a
 * model id that includes options, such as the effort.
 */
export function resolveThreadModelConfig(
  kind: string,
  config: ThreadConfig | undefined,
  { models }: ProviderCapabilities,
): ThreadConfig {
  const isListed = (model: string) => models.some(({ id }) => id === model)
  const first = models[0]?.id
  if (!config) return { model: first ?? 'auto' }
  if (normalizeProviderKind(kind) !== 'cursor' || isListed(config.model)) return config

  const variant = parseModelVariantId(config.model)
  const model = canonicalModelId(variant.baseId)
  if (!isListed(model)) {
    return first
      ? { ...config, model: first, effort: undefined, contextSize: undefined, fast: false, thinking: false }
      : config
  }
  return {
    ...config,
    model,
    effort: config.effort || variant.effort,
    contextSize: config.contextSize || variant.contextSize,
    fast: config.fast ?? variant.fast,
    thinking: config.thinking ?? variant.thinking,
  }
}
