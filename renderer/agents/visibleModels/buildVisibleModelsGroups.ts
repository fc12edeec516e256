/*
 * Turns the agents' status into the data that the picker shows. Each agent is split into its
 * surfaces, the modes or runtimes it can run in, and the models of each surface are read from the
 * rows of the model menu. Those models become rows per surface and, merged across surfaces, the
 * agent's unified rows. Headers for sub-providers are inserted last, into a separate list of
 * items, so the plain lists of models contain nothing but rows.
 */
import { providerEntriesForAgent } from '../../composer/controls/model/pickerEntries.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ProviderCapabilities } from '../../contracts/records/agents/capabilities.ts'
import { normalizeProviderKind } from '../../contracts/records/agents/providerKind.ts'
import { t } from '../../frame/text/t.ts'
import { buildModelMenuRows } from '../menu/buildModelMenuRows.ts'
import { distinctSubLabel, getModelPickCache, toSearchText } from '../menu/modelPickRows.ts'
import {
  hiddenModelsKeyOfEntry,
  modelPickerKeyOfEntry,
  type ModelPickerProvider,
  providerEntryLabel,
} from '../menu/providerEntries.ts'
import { getProviderOrder } from '../providerManifest.ts'
import {
  joinedRow,
  matchAcrossSurfaces,
  type SurfaceModel,
  type SurfaceSource,
} from './matchAcrossSurfaces.ts'
import type {
  VisibleModelRow,
  VisibleModelsGroup,
  VisibleModelsItem,
  VisibleModelsSurface,
} from './visibleModelsGroup.ts'

/**
 * `id` is compared with an entry's `runtimeVariant`. `badge` names the runtime if the agent's own
 * status has no label for it.
 */
type RuntimeSlot = { id: string; badge?: string | undefined }

/**
 * Returns a group of models for each agent. Also returns the agents' modes and runtimes, which determine the
 * keys for storing hidden models.
 */
export function buildVisibleModelsGroups(input: {
  agents: readonly AgentStatus[]
  providerOrder: readonly string[]
  runtimeSlotsByBaseKind?: Readonly<Record<string, { runtimes: readonly RuntimeSlot[] } | undefined>>
}): { groups: VisibleModelsGroup[]; surfaceProviders: ModelPickerProvider[] } {
  const { providerOrder, runtimeSlotsByBaseKind } = input
  // Kinds that aren't in `providerOrder` share the rank after the last listed one, and
  // `getProviderOrder` then decides between them. With the order ['b'], b gets 0, while a and c
  // both get 1.
  const rank = ({ kind }: AgentStatus) =>
    providerOrder.includes(kind) ? providerOrder.indexOf(kind) : providerOrder.length
  const listed = input.agents
    .toSorted((a, b) => rank(a) - rank(b) || getProviderOrder(a.kind) - getProviderOrder(b.kind))
    .map((agent) => ({ agent, entries: providerEntriesForAgent(agent) }))
    .filter(({ entries }) => entries.length > 0)
  // Both results come from the same sorted list, so they cover the same agents in the same order.
  return {
    groups: listed.map(({ agent, entries }) =>
      buildGroup(agent, entries, runtimeSlotsByBaseKind?.[normalizeProviderKind(agent.kind)]?.runtimes),
    ),
    surfaceProviders: listed.flatMap(({ entries }) => entries),
  }
}

function buildGroup(
  agent: AgentStatus,
  entries: readonly ModelPickerProvider[],
  slots: readonly RuntimeSlot[] = [],
): VisibleModelsGroup {
  const { kind, label, icon } = agent
  const sources = entries.map((entry): SurfaceSource => {
    // With the agent label "Twin", "Twin ACP" becomes "ACP". The space is part of the comparison,
    // so a label that merely begins with the same letters is left alone.
    const raw = surfaceRawLabel(entry, agent, slots)
    // If several modes or runtimes are listed below the agent's name, their labels needn't repeat it.
    const short = entries.length > 1 && raw.startsWith(`${label} `) ? raw.slice(label.length + 1) : raw
    return { entry, label: short, models: extractSurfaceModels(entry) }
  })
  const surfaces = sources.map((source): VisibleModelsSurface => {
    const id = modelPickerKeyOfEntry(source.entry)
    // Each row has one sighting and one possible surface, so it gets no badges and toggling it
    // changes only this surface's key. The surface id in the row id keeps it distinct from the
    // same model's row in another surface.
    const models = source.models.map((model) =>
      joinedRow(`surface:${id}:model:${model.modelId}`, agent, [{ source, model }], [source]),
    )
    return {
      id,
      label: source.label,
      hiddenModelsKey: hiddenModelsKeyOfEntry(source.entry),
      models,
      items: insertSubProviderHeaders(`surface:${id}`, models, [source.entry.capabilities]),
    }
  })
  const group = { kind, label, icon, searchText: toSearchText([kind, label]), surfaces }
  const [only] = surfaces
  // With a single surface there is nothing to merge, so the unified lists are that surface's own
  // arrays.
  if (only && surfaces.length === 1) return { ...group, unifiedItems: only.items, unifiedModels: only.models }

  const isGui = ({ entry }: SurfaceSource) => Number(entry.presentationMode === 'gui')
  // A merged row takes its label from the first sighting, so the GUI's wording and order win. The
  // sort is stable, and `sources` itself keeps its order, which the badges below follow.
  const guiFirst = sources.toSorted((a, b) => isGui(b) - isGui(a))
  const unifiedModels = [...matchAcrossSurfaces(kind, guiFirst)].map(([id, sightings]) =>
    joinedRow(id, agent, sightings, sources),
  )
  const capabilities = guiFirst.map(({ entry }) => entry.capabilities)
  const unifiedItems = insertSubProviderHeaders(`unified:${kind}`, unifiedModels, capabilities)
  return { ...group, unifiedModels, unifiedItems }
}

/**
 * Tries the most specific name first: the runtime's label, then the slot's badge, then the entry's
 * own label. Only if that label is the same as the agent's is "Chat" or "Terminal" added to tell
 * the modes apart.
 */
function surfaceRawLabel(
  entry: ModelPickerProvider,
  agent: AgentStatus,
  slots: readonly RuntimeSlot[],
): string {
  const { runtimeVariant, presentationMode } = entry
  // Doesn't repeat a word the agent's label already ends with: "Twin ACP" stays as it is for
  // "ACP".
  const agentWith = (word: string) =>
    agent.label.endsWith(` ${word}`) ? agent.label : `${agent.label} ${word}`
  const runtime =
    runtimeVariant &&
    (agent.runtimeVariants?.[runtimeVariant]?.capabilities.runtimeLabel ??
      slots.find(({ id }) => id === runtimeVariant)?.badge)
  if (runtime) return agentWith(runtime)
  const own = providerEntryLabel(entry)
  if (!presentationMode || own !== agent.label) return own
  return agentWith(presentationMode === 'gui' ? t('Chat') : t('Terminal'))
}

/** Uses the rows of the model menu, so that both lists have the same families and order. */
function extractSurfaceModels(entry: ModelPickerProvider): SurfaceModel[] {
  const items = buildModelMenuRows({ providers: [entry], search: '' })
  // Models above this header are the primary ones. Without the header the index is -1, so no model
  // counts as primary.
  const moreAt = items.findIndex(({ type, id }) => type === 'header-plain' && id.startsWith('models:'))
  const { pickRows } = getModelPickCache(entry.capabilities)
  const rowById = new Map(pickRows.map((row) => [row.id, row]))
  return items.flatMap((item, index) => {
    // The "auto" entry gets no row, so it can't be hidden here.
    if (item.type !== 'model' || item.modelId === 'auto') return []
    const isPrimary = index < moreAt
    // Primary models lose their sub-provider on purpose, as they are listed without a header.
    const { subId, subLabel } = (isPrimary ? undefined : rowById.get(item.modelId)) ?? {}
    return { ...item, isPrimary, subId, subLabel }
  })
}

function insertSubProviderHeaders(
  prefix: string,
  rows: readonly VisibleModelRow[],
  capabilities: readonly ProviderCapabilities[],
): VisibleModelsItem[] {
  const declared = capabilities.flatMap(({ subProviders = [] }) => subProviders)
  // Rows lacking an id or a label for the sub-provider share the empty key. Lowercase, so that
  // surfaces that spell an id differently end up under one header.
  const keyOf = ({ subId, subLabel }: VisibleModelRow) => (subId && subLabel ? subId.toLowerCase() : '')
  // The set fixes the order: rows without a header, then the declared sub-providers, then
  // undeclared ones as they first appear in the rows. Declared sub-providers without rows add
  // nothing.
  const keys = new Set(['', ...declared.map(({ id }) => id.toLowerCase()), ...rows.map(keyOf)])
  return [...keys].flatMap((subKey): VisibleModelsItem[] => {
    const modelRows = rows.filter((row) => keyOf(row) === subKey)
    const [first] = modelRows
    if (!subKey || !first?.subLabel) return modelRows
    const label = declared.find(({ id }) => id.toLowerCase() === subKey)?.label ?? first.subLabel
    // A header above a single model is left out if the model's label already names the
    // sub-provider.
    if (modelRows.length === 1 && !distinctSubLabel({ label: first.label, subLabel: label })) return modelRows
    return [{ type: 'header-sub', id: `${prefix}:sub:${subKey}`, subKey, label, modelRows }, ...modelRows]
  })
}
