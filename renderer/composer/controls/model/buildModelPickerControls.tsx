/*
 * Turns the current model settings and the agent's capabilities into descriptions of composer
 * controls: the model menu, then effort and related options, then fast mode. The last two are left
 * out when the model has nothing to choose. Context size, thinking and workflows are sent as plain
 * patches, whereas effort and fast mode first go through the family logic, because they may be
 * part of the model id. No state is kept here, so the values shown are those of the options passed
 * in.
 */
import { Zap, SlidersHorizontal } from 'lucide-react'
import { findModelFamily } from '../../../agents/modelFamilies.ts'
import { effortLabel } from '../../../agents/modelLabels.ts'
import { getModelControlOptions, isWorkflowModel } from '../../../agents/modelOptions.ts'
import {
  canToggleFast,
  listAvailableEfforts,
  type ModelConfig,
  resolveFamilyBoundConfig,
} from '../../../agents/modelPickerChange.ts'
import type { ProviderCapabilities } from '../../../contracts/records/agents/capabilities.ts'
import { msg, t } from '../../../frame/text/t.ts'
import type {
  ComposerControl,
  ConfigPatchHandler,
  EffortContextControl,
  ProviderModelControl,
  ToggleControl,
} from '../../types.ts'
import { EffortBarsIcon } from '../EffortBarsIcon.tsx'
import { resolveFamilySelection } from './configEdits.ts'

/**
 * The model settings lie flat among the options, so the whole object can be handed to the family
 * helpers as the current configuration.
 */
export type ModelPickerOptions = ModelConfig &
  Pick<
    ProviderModelControl,
    'providers' | 'presentationMode' | 'lockedAgentKind' | 'machineKey' | 'isDisabled' | 'hideLabelOnWrap'
  > &
  Pick<EffortContextControl, 'confirmContextChange' | 'contextSizeReloadStopsSubagents'> & {
    selectedAgentKind: string
    model: string
    capabilities: ProviderCapabilities
    includeFastToggle?: boolean
    includeWorkflowsToggle?: boolean
    onProviderModelChange: ProviderModelControl['onChange']
    onConfigPatch: ConfigPatchHandler
  }

/** Builds the model menu, and the controls for effort and fast mode if the model supports them. */
export function buildModelPickerControls(options: ModelPickerOptions): ComposerControl[] {
  const {
    providers,
    lockedAgentKind,
    machineKey,
    presentationMode,
    isDisabled,
    hideLabelOnWrap = true,
  } = options
  const menu: ProviderModelControl = {
    kind: 'provider-model',
    providers,
    currentAgentKind: options.selectedAgentKind,
    currentModel: options.model,
    lockedAgentKind,
    machineKey,
    presentationMode,
    isDisabled,
    hideLabelOnWrap,
    tier: 5,
    onChange: options.onProviderModelChange,
  }
  // A builder returns undefined for a control that doesn't apply, and the filter removes it. The
  // menu is present in any case.
  return [menu, effortControl(options), fastToggle(options)].filter((control) => control !== undefined)
}

function effortControl(options: ModelPickerOptions): EffortContextControl | undefined {
  const { capabilities, model, isDisabled, hideLabelOnWrap = true, onConfigPatch } = options
  // A list with one entry becomes empty here. A model whose only effort is "low" therefore gets no
  // effort choice, and no control at all unless one of the other options applies.
  const efforts = asChoice(listAvailableEfforts(capabilities, options))
  const sizeIds = capabilities.modelContextSizes?.[model] ?? []
  // Filtering the agent's list, rather than mapping the model's ids, keeps the agent's order and
  // labels, and ignores ids that the agent doesn't describe.
  const contextSizes = asChoice(capabilities.contextSizes?.filter(({ id }) => sizeIds.includes(id)) ?? [])
  const thinkingSupported = capabilities.thinkingModels?.includes(model) ?? false
  // Workflows must be asked for explicitly, unlike the fast toggle, which is included unless the
  // caller turns it off.
  const hasWorkflows = options.includeWorkflowsToggle === true && isWorkflowModel(capabilities, model)
  if (efforts.length === 0 && contextSizes.length === 0 && !thinkingSupported && !hasWorkflows)
    return undefined

  // In a family the effort may be fixed by the model id, so the value bound to the model takes
  // precedence over the one in the settings.
  const effort = resolveFamilyBoundConfig(capabilities, options)?.effort ?? options.effort
  return {
    kind: 'effort-context',
    efforts: efforts.map((id) => ({ id, label: effortLabel(id) })),
    ...(efforts.length > 0 && { effortValue: effort || undefined }),
    // This icon is all that a narrow bar shows of the control.
    icon:
      efforts.length > 0 ? <EffortBarsIcon effort={effort ?? ''} efforts={efforts} /> : <SlidersHorizontal />,
    // Goes through the family logic, because another effort may mean another model id. The
    // handlers for context size, thinking and workflows patch their one setting directly.
    onEffortChange: (value) => change(options, { kind: 'effort', value }),
    contextSizes,
    ...(contextSizes.length > 0 && { contextValue: options.contextSize || undefined }),
    onContextChange: (contextSize) => onConfigPatch({ contextSize }),
    confirmContextChange: options.confirmContextChange,
    contextSizeReloadStopsSubagents: options.contextSizeReloadStopsSubagents,
    thinkingSupported,
    thinkingValue: options.thinking === true,
    onThinkingChange: (thinking) => onConfigPatch({ thinking }),
    ...(hasWorkflows && {
      workflows: {
        label: capabilities.workflowLabel ?? t('Workflows'),
        value: options.workflows === true,
        onChange: (workflows) => onConfigPatch({ workflows }),
      },
    }),
    isDisabled,
    hideLabelOnWrap,
    tier: 4,
  }
}

function fastToggle(options: ModelPickerOptions): ToggleControl | undefined {
  const { capabilities, model, isDisabled, includeFastToggle = true } = options
  // With this binding, fast mode is a matter of which model is selected. The toggle is then shown
  // even if the current model has no fast counterpart, but with a reason why it is disabled.
  const isBound = findModelFamily(capabilities, model)?.bindings.fast === 'model'
  const { supported, disabledReason } = getModelControlOptions(capabilities, model).fast
  if (!includeFastToggle || !(isBound || supported)) return undefined
  const boundReason = canToggleFast(capabilities, options)
    ? undefined
    : t("Fast mode isn't available for this model.")
  return {
    kind: 'toggle',
    label: 'Fast',
    displayLabel: msg('Fast'),
    icon: <Zap />,
    iconKind: 'fast',
    iconOnly: true,
    fillIconOnSelect: true,
    tier: 3,
    isSelected: (resolveFamilyBoundConfig(capabilities, options)?.fast ?? options.fast) === true,
    isDisabled,
    disabledReason: isBound ? boundReason : disabledReason,
    onChange: (value) => change(options, { kind: 'fast', value }),
  }
}

/**
 * Changes the effort or the speed. This may select another model, because some models have a separate variant
 * for each effort or speed.
 */
function change(
  options: ModelPickerOptions,
  edit: { kind: 'effort'; value: string } | { kind: 'fast'; value: boolean },
): void {
  const { capabilities, onConfigPatch } = options
  const patch = resolveFamilySelection(capabilities, options, edit)
  // Without a patch the edit can't be carried out, and the configuration stays as it is.
  if (!patch) return
  // The origin is passed whenever the capabilities list any family, even if the current model
  // belongs to none of them.
  if (capabilities.modelFamilies?.length) onConfigPatch(patch, 'family-resolved')
  else onConfigPatch(patch)
}

/** A single option isn't worth a control. */
const asChoice = <Option,>(options: Option[]): Option[] => (options.length > 1 ? options : [])
