/*
 * Finds the counterpart of a model selection in another set of capabilities and returns it as a
 * patch. The model leads to its family and member, the family's selectors to a target family, and
 * the selections with effort and speed to a target member. If one of these steps finds no
 * counterpart, the result is a refusal, not an approximation.
 */
import type { ProviderCapabilities } from '../contracts/records/agents/capabilities.ts'
import { findFamilyMember, listModelFamilies } from './modelFamilies.ts'
import { getModelControlOptions } from './modelOptions.ts'
import {
  canEditFamilySelection,
  familyMemberPatch,
  findMember,
  isDefault,
  leavesBoundValuesAlone,
  type ModelConfig,
} from './modelPickerChange.ts'

export type FamilyTranslation =
  | { kind: 'translated'; patch: ModelConfig }
  /** The model doesn't belong to a family, so there is nothing to convert. */
  | { kind: 'no-family' }
  | { kind: 'refused' }

const refused: FamilyTranslation = { kind: 'refused' }

/**
 * Converts a selection within a model family to the matching family of another presentation mode or agent.
 */
export function translateFamilySelection(
  source: ProviderCapabilities,
  target: ProviderCapabilities,
  config: ModelConfig,
): FamilyTranslation {
  const targetFamilies = listModelFamilies(target)
  const current = findFamilyMember(listModelFamilies(source), config.model)
  if (!current) return findFamilyMember(targetFamilies, config.model) ? refused : { kind: 'no-family' }
  const { family, member } = current
  if (!leavesBoundValuesAlone(family, config)) return refused

  // Families correspond if they have the same selector ids, in whatever order. The first such
  // target family is used.
  const selectorIds = new Set(family.selectors.map(({ id }) => id))
  const targetFamily = targetFamilies.find(
    ({ selectors }) =>
      selectors.length === selectorIds.size && selectors.every(({ id }) => selectorIds.has(id)),
  )
  if (!targetFamily || !canEditFamilySelection(targetFamily, config)) return refused

  const sourceDefault = getModelControlOptions(source, member.model).reasoning.default ?? ''
  // The source's default is resolved to its value, because the target may have a different
  // default.
  const chosenEffort = isDefault(config.effort) ? sourceDefault : (config.effort ?? '')
  const effort = family.bindings.effort === 'model' ? (member.effort ?? '') : chosenEffort
  const fast = (family.bindings.fast === 'model' ? member.fast : config.fast) ?? false
  const targetMember = findMember(targetFamily, { selections: member.selections, effort, fast })
  if (!targetMember) return refused

  const patch = familyMemberPatch(targetFamily, targetMember)
  const options = getModelControlOptions(target, targetMember.model)
  if (targetFamily.bindings.effort === 'config') {
    // An effort that the target doesn't offer is refused. An empty one passes and takes the
    // target's default instead.
    if (effort && !options.reasoning.values.includes(effort)) return refused
    patch.effort = effort || (options.reasoning.default ?? '')
  }
  if (targetFamily.bindings.fast === 'config') {
    if (fast && !options.fast.available) return refused
    patch.fast = fast
  }
  return { kind: 'translated', patch }
}
