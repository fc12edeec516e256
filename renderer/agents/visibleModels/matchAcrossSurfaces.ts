import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ModelItem } from '../menu/modelMenuItem.ts'
import { toSearchText } from '../menu/modelPickRows.ts'
import { hiddenModelsKeyOfEntry, type ModelPickerProvider } from '../menu/providerEntries.ts'
import type { VisibleModelRow } from './visibleModelsGroup.ts'

export type SurfaceModel = Pick<
  ModelItem,
  'modelId' | 'familyModelIds' | 'label' | 'contextDescription' | 'supportsFast'
> & { isPrimary: boolean; subId: string | undefined; subLabel: string | undefined }

export type SurfaceSource = { entry: ModelPickerProvider; label: string; models: readonly SurfaceModel[] }

/** A model in one of the agent's modes or runtimes (its surfaces). */
type Sighting = { source: SurfaceSource; model: SurfaceModel }

/**
 * Groups the models of an agent's modes and runtimes (its surfaces), so that the same model gets only one
 * row. Returns the groups by the id of that row.
 */
export function matchAcrossSurfaces(
  kind: string,
  sources: readonly SurfaceSource[],
): Map<string, Sighting[]> {
  const rows = new Map<string, Sighting[]>()
  for (const source of sources) {
    // The rows to which a model of this `source` (a mode or runtime) can still be added. Each row takes only
    // one model from each source.
    const open = new Set(rows.values())
    for (const model of source.models) {
      const alike = [...open].filter(([first]) => !first!.model.familyModelIds === !model.familyModelIds)
      const match = alike.find((row) => sharesId(row, model)) ?? alike.find((row) => readsTheSame(row, model))
      if (match) {
        match.push({ source, model })
        open.delete(match)
        continue
      }
      const wanted = `unified:${kind}:${model.familyModelIds ? 'family' : 'model'}:${model.modelId}`
      let id = wanted
      for (let count = 2; rows.has(id); count++) id = `${wanted}:${count}`
      rows.set(id, [{ source, model }])
    }
  }
  return rows
}

/** Creates the row for a model that the agent may offer in several modes or runtimes. */
export function joinedRow(
  id: string,
  agent: Pick<AgentStatus, 'kind' | 'label'>,
  sightings: readonly Sighting[],
  surfaces: readonly SurfaceSource[],
): VisibleModelRow {
  const models = sightings.map(({ model }) => model)
  const holders = surfaces.filter((surface) => sightings.some(({ source }) => source === surface))
  const { subId, subLabel } = subProviderOf(sightings) ?? {}
  const tokens = sightings.flatMap(({ source, model }) => [
    source.label,
    ...knownIds(model),
    model.label,
    model.subLabel,
    model.contextDescription,
    model.supportsFast ? 'fast' : undefined,
  ])
  return {
    type: 'model',
    id,
    label: models[0]!.label,
    contextDescription: models.find((model) => model.contextDescription)?.contextDescription,
    supportsFast: models.some((model) => model.supportsFast) || undefined,
    subId,
    subLabel,
    surfaceBadges: holders.length < surfaces.length ? holders.map(({ label }) => label) : [],
    searchText: toSearchText([...new Set([agent.kind, agent.label, ...tokens])]),
    targets: sightings.map(({ source, model }) => ({
      hiddenModelsKey: hiddenModelsKeyOfEntry(source.entry),
      modelIds: model.familyModelIds ?? [model.modelId],
    })),
  }
}

const knownIds = ({ modelId, familyModelIds = [] }: SurfaceModel) =>
  [modelId, ...familyModelIds].map((id) => id.toLowerCase())

function sharesId(row: readonly Sighting[], model: SurfaceModel): boolean {
  const ids = knownIds(model)
  return row.some((seen) => knownIds(seen.model).some((id) => ids.includes(id)))
}

function readsTheSame(row: readonly Sighting[], model: SurfaceModel): boolean {
  if (labelKey(row[0]!.model) !== labelKey(model)) return false
  const subId = subProviderOf(row)?.subId
  return !subId || !model.subId || subId.toLowerCase() === model.subId.toLowerCase()
}

const labelKey = ({ label, contextDescription = '' }: SurfaceModel) =>
  `${label}\n${contextDescription}`.toLowerCase().replace(/[ _-]+/g, ' ')

/**
 * Returns the model whose sub-provider (the provider behind a model) is used as the header above this row.
 * Primary models are listed first and without a header, so returns undefined if any mode has the model as a
 * primary one.
 */
function subProviderOf(row: readonly Sighting[]): SurfaceModel | undefined {
  if (row.some(({ model }) => model.isPrimary)) return undefined
  return row.find(({ model }) => model.subId && model.subLabel)?.model
}
