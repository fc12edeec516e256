import type { ModelFamily, ProviderCapabilities } from '../contracts/records/agents/capabilities.ts'
import type { ThreadConfig } from '../contracts/records/threads/threadConfig.ts'
import { sortEfforts } from './threadConfig/effortNames.ts'
import { findFamilyMember, listModelFamilies, type ModelFamilyMember } from './modelFamilies.ts'
import { getModelControlOptions } from './modelOptions.ts'

/*
 * Applies a change in a model picker to the configuration. The members of a model family may each have a
 * fixed effort or fast mode. Changing that setting then selects another member.
 */

/** The part of a thread's configuration that determines the model and its settings. */
export type ModelConfig = Partial<
  Pick<ThreadConfig, 'model' | 'effort' | 'fast' | 'thinking' | 'contextSize' | 'workflows'>
>

export type ModelPickerChange =
  | { kind: 'model'; model: string }
  /** `model` is the model that represents the family. */
  | { kind: 'family'; model: string }
  | { kind: 'selector'; selectorId: string; value: string }
  | { kind: 'effort'; value: string }
  | { kind: 'fast'; value: boolean }

/**
 * Returns the fields of the configuration to change, which may be none. Returns undefined if the change isn't
 * possible.
 */
export function applyModelPickerChange(
  capabilities: ProviderCapabilities,
  config: ModelConfig,
  change: ModelPickerChange,
): ModelConfig | undefined {
  const families = listModelFamilies(capabilities)
  const current = findFamilyMember(families, config.model)
  const takeMember = (family: ModelFamily, member: ModelFamilyMember | undefined) =>
    member && canEditFamilySelection(family, config) ? familyMemberPatch(family, member) : undefined

  switch (change.kind) {
    case 'model': {
      const target = findFamilyMember(families, change.model)
      if (target) return takeMember(target.family, target.member)
      return capabilities.models.some(({ id }) => id === change.model) ? { model: change.model } : undefined
    }
    case 'family': {
      const family = families.find(({ model }) => model === change.model)
      if (family && current?.family === family) return {}
      return (
        family &&
        takeMember(
          family,
          family.members.find(({ model }) => model === family.model),
        )
      )
    }
    case 'selector': {
      const selector = current?.family.selectors.find(({ id }) => id === change.selectorId)
      if (!current || !selector?.options.some(({ id }) => id === change.value)) return undefined
      const selections = { ...current.member.selections, [selector.id]: change.value }
      return takeMember(current.family, findMember(current.family, { ...current.member, selections }))
    }
    case 'effort':
      if (current?.family.bindings.effort !== 'model') return { effort: change.value }
      return takeMember(
        current.family,
        findMember(current.family, { ...current.member, effort: change.value }),
      )
    case 'fast':
      if (current?.family.bindings.fast !== 'model') return { fast: change.value }
      return takeMember(current.family, findMember(current.family, { ...current.member, fast: change.value }))
  }
}

/**
 * Whether the current settings allow models of this family. Models with a fixed effort or fast mode support
 * neither thinking nor another context size.
 */
export function canEditFamilySelection({ bindings }: ModelFamily, config: ModelConfig): boolean {
  if (bindings.effort !== 'model' && bindings.fast !== 'model') return true
  return config.thinking !== true && isDefault(config.contextSize)
}

/** Selects a model of a family. Clears the settings that have a fixed value for that model. */
export function familyMemberPatch({ bindings }: ModelFamily, member: ModelFamilyMember): ModelConfig {
  return {
    model: member.model,
    ...(bindings.effort === 'model' && { effort: '' }),
    ...(bindings.fast === 'model' && { fast: false }),
  }
}

/**
 * Returns the model, effort and fast mode that are really used if the selected model belongs to a family.
 * Returns undefined for other models, and if the settings contradict the model's fixed ones.
 */
export function resolveFamilyBoundConfig(
  capabilities: ProviderCapabilities,
  config: ModelConfig,
): Pick<ModelConfig, 'model' | 'effort' | 'fast'> | undefined {
  const current = findFamilyMember(listModelFamilies(capabilities), config.model)
  if (!current || !leavesBoundValuesAlone(current.family, config)) return undefined
  const { family, member } = current
  const effort = family.bindings.effort === 'model' ? member.effort : config.effort
  const fast = family.bindings.fast === 'model' ? member.fast : config.fast
  return { model: member.model, ...(effort !== undefined && { effort }), ...(fast !== undefined && { fast }) }
}

/**
 * Returns those options of a selector for which the family has a model. The user can select them without
 * changing any other setting.
 */
export function listSelectorOptions(
  capabilities: ProviderCapabilities,
  config: ModelConfig,
  selectorId: string,
): { id: string; label: string }[] {
  const current = findFamilyMember(listModelFamilies(capabilities), config.model)
  const selector = current?.family.selectors.find(({ id }) => id === selectorId)
  if (!current || !selector) return []
  const { family, member } = current
  return selector.options.filter(({ id }) =>
    findMember(family, { ...member, selections: { ...member.selections, [selectorId]: id } }),
  )
}

export function listAvailableEfforts(capabilities: ProviderCapabilities, config: ModelConfig): string[] {
  const current = findFamilyMember(listModelFamilies(capabilities), config.model)
  if (current?.family.bindings.effort !== 'model') {
    return getModelControlOptions(capabilities, config.model ?? '').reasoning.values
  }
  const { family, member } = current
  const efforts = family.members.flatMap((each) =>
    each.effort !== undefined && findMember(family, { ...member, effort: each.effort }) === each
      ? each.effort
      : [],
  )
  return sortEfforts([...new Set(efforts)])
}

export function canToggleFast(capabilities: ProviderCapabilities, config: ModelConfig): boolean {
  const current = findFamilyMember(listModelFamilies(capabilities), config.model)
  if (current?.family.bindings.fast !== 'model') {
    return getModelControlOptions(capabilities, config.model ?? '').fast.available
  }
  const { family, member } = current
  return findMember(family, { ...member, fast: !member.fast }) !== undefined
}

/**
 * Finds the model of a family that has these settings. Only compares effort and fast mode if the family has a
 * separate model for each of their values.
 */
export function findMember(
  { members, bindings }: ModelFamily,
  wanted: Omit<ModelFamilyMember, 'model'>,
): ModelFamilyMember | undefined {
  return members.find(
    ({ selections, effort, fast }) =>
      Object.entries(selections).every(([id, value]) => wanted.selections[id] === value) &&
      (bindings.effort !== 'model' || effort === wanted.effort) &&
      (bindings.fast !== 'model' || fast === wanted.fast),
  )
}

/**
 * Whether the configuration is valid for a family whose models have a fixed effort or fast mode. It must
 * leave those settings at their defaults.
 */
export function leavesBoundValuesAlone({ bindings }: ModelFamily, config: ModelConfig): boolean {
  return (
    (bindings.effort !== 'model' || isDefault(config.effort)) && (bindings.fast !== 'model' || !config.fast)
  )
}

export function isDefault(value: string | undefined): boolean {
  return !value || value === 'default'
}
