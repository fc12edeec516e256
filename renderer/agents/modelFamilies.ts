import type { ModelFamily, ProviderCapabilities } from '../contracts/records/agents/capabilities.ts'
import { isKnownMessageKey } from '../frame/text/translateMessageKey.ts'

/*
 * A family consists of several models that a picker shows as a single entry. Options such as speed and size
 * select one of its members. Hosts declare the families, so each declaration is validated, and inconsistent
 * ones are left out.
 */

export type ModelFamilyMember = ModelFamily['members'][number]
export type FamilyMember = { family: ModelFamily; member: ModelFamilyMember }

/**
 * Returns the valid model families in their declared order, with the members that the agent currently lists.
 */
export function listModelFamilies(capabilities: ProviderCapabilities): ModelFamily[] {
  const listed = new Set(capabilities.models.map(({ id }) => id))
  const families: ModelFamily[] = []
  const takenModels = new Set<string>()
  for (const declared of capabilities.modelFamilies ?? []) {
    const family = validateFamily(declared, listed)
    if (!family || families.some(({ model }) => model === family.model)) continue
    if (family.members.some(({ model }) => takenModels.has(model))) continue
    families.push(family)
    for (const { model } of family.members) takenModels.add(model)
  }
  return families
}

export function findModelFamily(capabilities: ProviderCapabilities, model: string): ModelFamily | undefined {
  return findFamilyMember(listModelFamilies(capabilities), model)?.family
}

export function findFamilyMember(
  families: readonly ModelFamily[],
  model: string | undefined,
): FamilyMember | undefined {
  if (!model) return undefined
  for (const family of families) {
    const member = family.members.find((each) => each.model === model)
    if (member) return { family, member }
  }
  return undefined
}

function validateFamily(declared: ModelFamily, listed: ReadonlySet<string>): ModelFamily | undefined {
  const { label, bindings, selectors, members } = declared
  const bindsEffort = bindings?.effort === 'model'
  const bindsFast = bindings?.fast === 'model'
  const isBound = (binding: unknown) => binding === 'model' || binding === 'config'
  const holds =
    isText(declared.model) &&
    isText(label) &&
    isBound(bindings?.effort) &&
    isBound(bindings?.fast) &&
    hasDistinct(selectors, ({ id }) => id) &&
    selectors.every(
      (selector) =>
        isKnownMessageKey(selector.labelKey) &&
        selector.options.length > 0 &&
        selector.options.every((option) => isText(option.label)) &&
        hasDistinct(selector.options, ({ id }) => id),
    ) &&
    hasDistinct(members, ({ model }) => model) &&
    members.every(
      (member) =>
        Object.keys(member.selections ?? {}).length === selectors.length &&
        selectors.every(({ id, options }) => options.some((option) => option.id === member.selections[id])) &&
        (!bindsEffort || isText(member.effort)) &&
        (!bindsFast || typeof member.fast === 'boolean'),
    ) &&
    hasDistinct(members, (member) => choicesKey(member, bindsEffort, bindsFast))
  if (!holds || !members.some(({ model }) => model === declared.model)) return undefined

  const available = members.filter(({ model }) => listed.has(model))
  const [first] = available
  if (!first) return undefined
  return {
    ...declared,
    selectors,
    model: listed.has(declared.model) ? declared.model : first.model,
    members: available.map(({ model, selections, effort, fast }) => ({
      model,
      selections: selections ?? {},
      ...(bindsEffort && { effort }),
      ...(bindsFast && { fast }),
    })),
  }
}

/**
 * Returns a key of the options that select this model in its family. Two models with the same key would be
 * indistinguishable in the picker.
 */
function choicesKey(member: ModelFamilyMember, bindsEffort: boolean, bindsFast: boolean): string {
  const selections = Object.entries(member.selections ?? {}).sort(([a], [b]) => (a < b ? -1 : 1))
  return JSON.stringify([selections, bindsEffort && member.effort, bindsFast && member.fast])
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}

function hasDistinct<T>(items: readonly T[], keyOf: (item: T) => unknown): boolean {
  const keys = items.map(keyOf)
  return keys.every(isText) && new Set(keys).size === keys.length
}
