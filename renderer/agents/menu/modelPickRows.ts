import type {
  CapabilityOption,
  ModelFamily,
  ProviderCapabilities,
} from '../../contracts/records/agents/capabilities.ts'
import { i18n } from '../../frame/text/i18n.ts'
import { translateMessageKey } from '../../frame/text/translateMessageKey.ts'
import { effortDisplayName } from '../modelLabels.ts'
import { type FamilyMember, findFamilyMember, listModelFamilies } from '../modelFamilies.ts'

/** A row for one model, or for a whole family of similar models. */
export type ModelPickRow = {
  id: string
  label: string
  subId?: string
  subLabel?: string
  contextDescription?: string
  tooltipDescription?: string
  /** Lowercase. */
  searchText: string
  /** The ids of the models in the family, if the row represents a model family. */
  familyModelIds?: string[]
}

export type ModelPickCache = {
  locale: string
  /** All models, including those that don't have a row of their own because they belong to a model family. */
  modelById: ReadonlyMap<string, ModelPickRow>
  pickRows: readonly ModelPickRow[]
  memberLabels: ReadonlyMap<string, string>
}

const caches = new WeakMap<ProviderCapabilities, ModelPickCache>()

/** Returns the rows and names of an agent's models. Computed once per capabilities object and language. */
export function getModelPickCache(capabilities: ProviderCapabilities): ModelPickCache {
  const cached = caches.get(capabilities)
  if (cached?.locale === i18n.locale) return cached

  const modelById = new Map<string, ModelPickRow>()
  for (const model of capabilities.models) {
    if (!modelById.has(model.id)) modelById.set(model.id, buildModelPickRow(model, capabilities))
  }
  const families = listModelFamilies(capabilities)
  const memberLabels = new Map(
    families.flatMap((family) =>
      family.members.map(
        (member) => [member.model, `${family.label} · ${describeMember({ family, member })}`] as const,
      ),
    ),
  )
  const pickRows = [...modelById.values()].flatMap((row) => {
    if (!memberLabels.has(row.id)) return row
    const family = families.find(({ model }) => model === row.id)
    return family ? buildFamilyRow(family, row) : []
  })
  const cache = { locale: i18n.locale, modelById, pickRows, memberLabels }
  caches.set(capabilities, cache)
  return cache
}

export function buildModelPickRow(model: CapabilityOption, capabilities: ProviderCapabilities): ModelPickRow {
  const { id, label, description } = model
  const { subProviders, modelSubProvider, contextSizes, modelContextSizes } = capabilities
  const subId = modelSubProvider && Object.hasOwn(modelSubProvider, id) ? modelSubProvider[id] : undefined
  const subLabel = subId && labelOf(subProviders, subId)
  const sizes = modelContextSizes && Object.hasOwn(modelContextSizes, id) ? modelContextSizes[id] : undefined
  const contextDescription = sizes?.map((size) => labelOf(contextSizes, size)).join(' / ')
  return {
    id,
    label,
    subId,
    subLabel,
    contextDescription,
    tooltipDescription: model.tooltipDescription ?? description,
    searchText: toSearchText([id, label, subId, subLabel, contextDescription, description]),
  }
}

export type ModelFamilySummary = { familyLabel: string; selectorSummary: string; representativeModel: string }

/** Returns undefined if the model doesn't belong to a family. */
export function modelFamilyDisplay(
  capabilities: ProviderCapabilities | undefined,
  model: string | undefined,
): ModelFamilySummary | undefined {
  const found = capabilities?.modelFamilies && findFamilyMember(listModelFamilies(capabilities), model)
  if (!found) return undefined
  const { label, model: representativeModel } = found.family
  return { familyLabel: label, selectorSummary: describeMember(found), representativeModel }
}

/**
 * Splits a label into name and hint: both "Opus (1M context)" and "Opus · 1M context" have the name "Opus".
 */
export function splitModelLabel(label: string): { name: string; hint?: string } {
  const [, name, hint] = /^(.+?) · (.+)$/.exec(label) ?? /^(.+?) \(([^()]+)\)$/.exec(label) ?? []
  return name ? { name, hint } : { name: label }
}

/**
 * Returns the name of the sub-provider (the provider behind a model), unless the model's label contains it.
 */
export function distinctSubLabel({
  label,
  subLabel,
}: Pick<ModelPickRow, 'label' | 'subLabel'>): string | undefined {
  return subLabel && !label.toLowerCase().includes(subLabel.toLowerCase()) ? subLabel : undefined
}

export const toSearchText = (parts: readonly (string | undefined)[]): string =>
  parts.filter(Boolean).join('\n').toLowerCase()

function buildFamilyRow(family: ModelFamily, { subId, subLabel }: ModelPickRow): ModelPickRow {
  const choices = family.selectors.flatMap(({ labelKey, options }) => [
    translateMessageKey(labelKey),
    ...options.flatMap(({ id, label }) => [id, label]),
  ])
  const fast = family.bindings.fast === 'model' ? 'fast' : undefined
  return {
    id: family.model,
    label: family.label,
    subId,
    subLabel,
    searchText: toSearchText([family.model, family.label, ...choices, fast, subId, subLabel]),
    familyModelIds: family.members.map(({ model }) => model),
  }
}

function describeMember({ family, member }: FamilyMember): string {
  const choices = family.selectors.map(({ id, options }) => labelOf(options, member.selections[id] ?? ''))
  return [choices.join(' + '), member.effort && effortDisplayName(member.effort), member.fast && 'Fast']
    .filter(Boolean)
    .join(' · ')
}

const labelOf = (options: readonly CapabilityOption[] | undefined, id: string) =>
  options?.find((option) => option.id === id)?.label ?? id
