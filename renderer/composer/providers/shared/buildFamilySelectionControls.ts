import { Boxes } from 'lucide-react'
import { createElement, type ReactNode } from 'react'
import type {
  ComposerControl,
  ComposerControlsContext,
  ComposerOption,
  FamilySelection,
} from '../../types.ts'
import type { ModelFamily } from '../../../contracts/records/agents/capabilities.ts'
import { translateMessageKey } from '../../../frame/text/translateMessageKey.ts'
import { findFamilyMember, listModelFamilies } from '../../../agents/modelFamilies.ts'
import { effortLabel } from '../../../agents/modelLabels.ts'
import {
  applyModelPickerChange,
  listAvailableEfforts,
  listSelectorOptions,
  type ModelPickerChange,
  resolveFamilyBoundConfig,
} from '../../../agents/modelPickerChange.ts'

type DecodedOption = { model: ComposerOption; effort?: string }

export type FamilySelectionOptions = {
  accepts?: (family: ModelFamily) => boolean
  selectorLabel?: (selectorId: string) => string | undefined
  selectorIcon?: (selectorId: string) => ReactNode
  /**
   * Splits an option that contains both a model and an effort, so that the user can select them separately.
   */
  decode?: (option: ComposerOption) => DecodedOption | undefined
  configEffortScope?: FamilySelection['effortScope']
}

/**
 * Builds the control for a family of two models that work together. Returns nothing if another model is
 * selected.
 */
export function buildFamilySelectionControls(
  { capabilities, config, isDisabled, onConfigChange }: ComposerControlsContext,
  agentKind: string,
  { accepts, selectorLabel, selectorIcon, decode, configEffortScope = 'primary' }: FamilySelectionOptions,
): ComposerControl[] {
  const families = listModelFamilies(capabilities).filter(
    (family) => family.selectors.length === 2 && accepts?.(family) !== false,
  )
  const { family, member } = findFamilyMember(families, config.model) ?? {}
  if (!family || !member) return []

  function apply(change: ModelPickerChange): void {
    const patch = !isDisabled && applyModelPickerChange(capabilities, config, change)
    if (patch) onConfigChange(patch, 'family-resolved')
  }
  const columns = family.selectors.map(({ id, labelKey }) => ({
    id,
    label: selectorLabel?.(id) ?? translateMessageKey(labelKey),
    icon: selectorIcon?.(id) ?? createElement(Boxes),
    ...buildFamilySelectorColumn({
      options: listSelectorOptions(capabilities, config, id),
      value: member.selections[id] ?? '',
      decode,
      onChange: (value) => apply({ kind: 'selector', selectorId: id, value }),
    }),
  }))
  return [
    {
      kind: 'effort-context',
      efforts: listAvailableEfforts(capabilities, config).map(toEffortOption),
      effortValue: resolveFamilyBoundConfig(capabilities, config)?.effort ?? config.effort,
      onEffortChange: (value) => apply({ kind: 'effort', value }),
      contextSizes: [],
      familySelection: {
        agentKind,
        columns,
        effortScope: family.bindings.effort === 'model' ? 'primary' : configEffortScope,
      },
      isDisabled,
      hideLabelOnWrap: true,
      tier: 4,
    },
  ]
}

type Selector = Pick<FamilySelectionOptions, 'decode'> & {
  options: readonly ComposerOption[]
  value: string
  onChange: (optionId: string) => void
}

function buildFamilySelectorColumn({ options, value, decode, onChange }: Selector) {
  const asItself = (option: ComposerOption): DecodedOption & { id: string } => ({
    id: option.id,
    model: option,
  })
  const decoded = options.map((option) => ({ ...asItself(option), ...decode?.(option) }))
  // Don't split the options into model and effort if two of them would then look the same, because one of
  // these couldn't be selected.
  const isDistinct =
    new Set(decoded.map(({ model, effort }) => JSON.stringify([model.id, effort]))).size === options.length
  const choices = isDistinct ? decoded : options.map(asItself)

  const chosen = choices.find(({ id }) => id === value)
  const ofModel = (modelId: string | undefined) => choices.filter(({ model }) => model.id === modelId)
  const select = (choice: { id: string } | undefined) => choice && onChange(choice.id)
  const siblings = ofModel(chosen?.model.id)
  return {
    models: {
      options: [...new Map(choices.map(({ model }) => [model.id, model])).values()],
      value: chosen?.model.id ?? value,
      onChange: (id: string) =>
        select(ofModel(id).find(({ effort }) => effort === chosen?.effort) ?? ofModel(id)[0]),
    },
    ...(chosen?.effort && {
      effort: {
        options: siblings.flatMap(({ effort }) => (effort ? toEffortOption(effort) : [])),
        value: chosen.effort,
        onChange: (id: string) => select(siblings.find(({ effort }) => effort === id)),
      },
    }),
  }
}

const toEffortOption = (id: string) => ({ id, label: effortLabel(id) })
