import type { ModelPick } from '../../contracts/records/agents/modelPicks.ts'
import { msg, t } from '../../frame/text/t.ts'
import { matchesWords } from '../../frame/util/matchesWords.ts'
import { modelDisplayName } from '../modelLabels.ts'
import { parseModelVariantId, stripBracketOptions } from '../modelVariantId.ts'
import { getProviderOrder, normalizeProviderModelId } from '../providerManifest.ts'
import { formatPriceRange } from './formatPriceRange.ts'
import type { MenuHeaderItem, ModelItem, ModelMenuItem, ProviderFields } from './modelMenuItem.ts'
import { getProviderPrimaryModels, parseModelPrice } from './modelMenuRegistries.ts'
import {
  buildModelPickRow,
  distinctSubLabel,
  getModelPickCache,
  type ModelPickCache,
  type ModelPickRow,
  toSearchText,
} from './modelPickRows.ts'
import { mergePriceRanges } from './priceRange.ts'
import {
  findProviderEntry,
  hiddenModelsKeyOfEntry,
  modelPickerKeyOfEntry,
  type ModelPickerProvider,
  providerEntryLabel,
} from './providerEntries.ts'

export type ModelMenuRowsInput = {
  providers: readonly ModelPickerProvider[]
  search: string
  lockedAgentKind?: string
  currentAgentKind?: string
  currentModel?: string
  /** The favourites to list at the top of the menu. */
  favorites?: readonly ModelPick[]
  /**
   * The models whose rows have a filled star. Differs from `favorites` after the user has clicked a star,
   * because rows keep their places while the menu is open. Defaults to `favorites`.
   */
  favoriteStateRefs?: readonly ModelPick[]
  recents?: readonly ModelPick[]
  recentsLimit?: number
  hiddenModels?: Readonly<Record<string, readonly string[] | undefined>>
  providerOrder?: readonly string[]
  /** Whether the menu has other sections above the agents. If so, even a single agent gets a header. */
  hasOtherSections?: boolean
}

export const RECENTS_LIMIT = 5
export const FAVORITES_HEADER: MenuHeaderItem = {
  type: 'header-plain',
  id: 'header:fav',
  label: msg('Favourites'),
}
export const RECENT_HEADER: MenuHeaderItem = {
  type: 'header-plain',
  id: 'header:recent',
  label: msg('Recent'),
}

type Source = {
  entry: ModelPickerProvider
  fields: ProviderFields
  cache: ModelPickCache
  headerLabel: string
  fastModels: ReadonlySet<string>
  /** Contains the provider's name. A search that matches it finds all models of the provider. */
  searchText: string
}

type Menu = ModelMenuRowsInput & { query: string; sources: Source[]; starred: ReadonlySet<string> }

/**
 * Builds the menu: favourites, recent models, then the models of each provider. A search only filters the
 * rows, and doesn't rank them. It also removes the grouping by sub-provider.
 */
export function buildModelMenuRows(input: ModelMenuRowsInput): ModelMenuItem[] {
  const { providers, favorites = [], recents = [], recentsLimit = RECENTS_LIMIT } = input
  const query = input.search.trim()
  const keyOf = (pick: ModelPick) => `${pick.agentKind}:${normalizedPickId(pick, providers)}`
  const sources = listSources(input)
  const menu: Menu = {
    ...input,
    query,
    sources,
    starred: new Set((input.favoriteStateRefs ?? favorites).map(keyOf)),
  }

  const [only] = sources
  if (only && sources.length === 1 && !input.hasOtherSections) {
    const pinned = pickItems(menu, 'fav', favorites).map((item) => pinToProvider(item, only))
    const pinnedIds = new Set(pinned.map(({ id }) => id))
    return [...pinned, ...providerItems(menu, only, pinnedIds)]
  }

  const placed = new Set(favorites.map(keyOf))
  const otherRecents = recents.filter((pick) => !placed.has(keyOf(pick))).slice(0, recentsLimit)
  return [
    ...underHeader(FAVORITES_HEADER, pickItems(menu, 'fav', favorites)),
    ...underHeader(RECENT_HEADER, pickItems(menu, 'recent', otherRecents)),
    ...sources.flatMap((source) => {
      const { fields, headerLabel: label } = source
      const header = {
        type: 'header-provider',
        id: `provider:${fields.providerKey}`,
        label,
        ...fields,
      } as const
      return underHeader(header, providerItems(menu, source))
    }),
  ]
}

export function underHeader(header: MenuHeaderItem, items: readonly ModelMenuItem[]): ModelMenuItem[] {
  return items.length > 0 ? [header, ...items] : []
}

/** Returns the model's id in the agent's current spelling, because stored ids may differ. */
export function normalizedPickId(pick: ModelPick, providers: readonly ModelPickerProvider[]): string {
  const entry = findProviderEntry(providers, pick.agentKind, pick.presentationMode)
  return normalizeProviderModelId(pick.agentKind, pick.modelId, entry?.capabilities.models ?? [])
}

function listSources({ providers, lockedAgentKind, providerOrder = [] }: ModelMenuRowsInput): Source[] {
  const rank = (kind: string) =>
    providerOrder.includes(kind) ? providerOrder.indexOf(kind) : providerOrder.length
  const entries = providers
    .filter(({ kind }) => !lockedAgentKind || kind === lockedAgentKind)
    .sort((a, b) => rank(a.kind) - rank(b.kind) || getProviderOrder(a.kind) - getProviderOrder(b.kind))
  return entries.map((entry) => {
    const headerLabel = headerLabelOf(entry, entries)
    return {
      entry,
      fields: {
        providerKind: entry.kind,
        providerKey: modelPickerKeyOfEntry(entry),
        hiddenModelsKey: hiddenModelsKeyOfEntry(entry),
        providerLabel: entry.label,
        providerIcon: entry.icon,
      },
      cache: getModelPickCache(entry.capabilities),
      headerLabel,
      fastModels: new Set(entry.capabilities.fastModels),
      searchText: toSearchText([entry.kind, entry.label, headerLabel]),
    }
  })
}

/**
 * Returns the text of the header above an agent's models. If the agent has several headers with the same
 * name, adds the mode or the runtime.
 */
function headerLabelOf(entry: ModelPickerProvider, entries: readonly ModelPickerProvider[]): string {
  const label = providerEntryLabel(entry)
  const hasTwin = entries.some(
    (other) => other !== entry && other.kind === entry.kind && providerEntryLabel(other) === label,
  )
  if (!hasTwin) return label
  return `${label} · ${entry.presentationMode === 'terminal' ? t('Terminal') : (entry.runtimeVariant ?? t('Chat'))}`
}

/**
 * Builds the rows of stored favourites or recent models. Includes models that the agent no longer lists, but
 * not hidden ones.
 */
function pickItems(menu: Menu, section: 'fav' | 'recent', picks: readonly ModelPick[]): ModelItem[] {
  const entries = menu.sources.map(({ entry }) => entry)
  const items = new Map<string, ModelItem>()
  for (const pick of picks) {
    const entry = findProviderEntry(entries, pick.agentKind, pick.presentationMode)
    const source = menu.sources.find((each) => each.entry === entry)
    const modelId = normalizedPickId(pick, entries)
    const id = `${section}:${pick.agentKind}:${modelId}`
    const row = source && !items.has(id) && resolveModelMenuRef(menu, source, pick, modelId)
    if (!row || !isFound(menu, source, row)) continue
    items.set(id, {
      ...modelItem(menu, source, row, true),
      id,
      modelId: pick.modelId,
      presentationMode: pick.presentationMode,
      [section === 'fav' ? 'favoriteRef' : 'recentRef']: pick,
    })
  }
  return [...items.values()]
}

const isFound = ({ query }: Menu, source: Source, row: ModelPickRow) =>
  matchesWords(query, `${source.searchText}\n${row.searchText}`)

function resolveModelMenuRef(
  menu: Menu,
  source: Source,
  pick: ModelPick,
  modelId: string,
): ModelPickRow | undefined {
  const { cache, entry, fields } = source
  const row = cache.modelById.get(modelId)
  const label = cache.memberLabels.get(modelId)
  if (row)
    return label
      ? { ...row, label, subLabel: undefined, searchText: toSearchText([row.searchText, label]) }
      : row
  const hidden = menu.hiddenModels?.[fields.hiddenModelsKey] ?? entry.capabilities.defaultHiddenModels ?? []
  const spellings = [pick.modelId, modelId, stripBracketOptions(modelId), parseModelVariantId(modelId).baseId]
  return spellings.some((id) => hidden.includes(id)) ? undefined : unlistedRow(source, modelId)
}

/**
 * Turns a favourite into a row of its provider. With a single provider, the menu has no section for
 * favourites, and lists them first.
 */
function pinToProvider(item: ModelItem, { entry, cache, fields }: Source): ModelItem {
  const modelId = normalizeProviderModelId(entry.kind, item.modelId, entry.capabilities.models)
  const prefix = cache.memberLabels.has(modelId) ? 'model-exact' : 'model'
  return { ...item, id: `${prefix}:${fields.providerKey}:${modelId}`, showProviderIcon: false }
}

function providerItems(menu: Menu, source: Source, pinnedIds?: ReadonlySet<string>): ModelMenuItem[] {
  const { entry, cache, fields } = source
  const { currentAgentKind, currentModel, query } = menu
  const isCurrentUnlisted =
    entry.kind === currentAgentKind && currentModel && !cache.modelById.has(currentModel)
  const rows = [...cache.pickRows, ...(isCurrentUnlisted ? [unlistedRow(source, currentModel)] : [])].filter(
    (row) => isFound(menu, source, row) && !pinnedIds?.has(itemId(source, row)),
  )
  const toItems = (some: ModelPickRow[]) =>
    query ? some.map((row) => modelItem(menu, source, row, true)) : groupBySubProvider(menu, source, some)

  const primaryIds = getProviderPrimaryModels(entry.kind, entry.capabilities)
  const primary = primaryIds.flatMap((id) => rows.find((row) => row.id === id) ?? [])
  if (primary.length === 0) return toItems(rows)
  const header = {
    type: 'header-plain',
    id: `models:${fields.providerKey}`,
    label: msg('More models'),
  } as const
  return [
    ...primary.map((row) => modelItem(menu, source, row, query !== '')),
    ...underHeader(header, toItems(rows.filter((row) => !primary.includes(row)))),
  ]
}

function groupBySubProvider(menu: Menu, source: Source, rows: readonly ModelPickRow[]): ModelMenuItem[] {
  const { entry, fields } = source
  const declared = entry.capabilities.subProviders?.map(({ id }) => id) ?? []
  const groups = new Map(['', ...declared].map((subId): [string, ModelPickRow[]] => [subId, []]))
  for (const row of rows) {
    const group = groups.get(row.subId ?? '')
    if (group) group.push(row)
    else groups.set(row.subId ?? '', [row])
  }
  return [...groups].flatMap(([subId, group]) => {
    const items = group.map((row) => modelItem(menu, source, row, false))
    const [first] = group
    if (!first?.subLabel || (group.length === 1 && !distinctSubLabel(first))) return items
    const id = `sub:${fields.providerKey}:${subId}`
    return underHeader({ type: 'header-sub', id, subId, label: first.subLabel, ...fields }, items)
  })
}

/**
 * Builds the row of a model. Set `standsAlone` for favourites, recent models and search results. They lack
 * some of the usual headers, so the row itself has to name the provider.
 */
function modelItem(menu: Menu, source: Source, row: ModelPickRow, standsAlone: boolean): ModelItem {
  const { entry, fields } = source
  const isAmbiguous =
    menu.query !== '' && menu.sources.some((other) => other !== source && other.cache.modelById.has(row.id))
  const origin =
    standsAlone && [distinctSubLabel(row), isAmbiguous && source.headerLabel].filter(Boolean).join(' · ')
  return {
    type: 'model',
    id: itemId(source, row),
    ...fields,
    modelId: row.id,
    label: row.label,
    presentationMode: entry.presentationMode,
    subProviderLabel: origin || undefined,
    contextDescription: row.contextDescription,
    tooltipDescription: row.tooltipDescription,
    priceLine: priceLineOf(source, row),
    showProviderIcon: standsAlone,
    supportsFast: source.fastModels.has(row.id),
    familyModelIds: row.familyModelIds,
    isFavorite: menu.starred.has(`${entry.kind}:${row.id}`),
  }
}

function priceLineOf({ entry, cache }: Source, row: ModelPickRow): string | undefined {
  if (!row.familyModelIds) return parseModelPrice(entry.kind, row.tooltipDescription)?.hint
  const prices = row.familyModelIds.flatMap(
    (id) => parseModelPrice(entry.kind, cache.modelById.get(id)?.tooltipDescription)?.price ?? [],
  )
  // Only show a price range if the price of every model in the family is known.
  const range = prices.length === row.familyModelIds.length ? mergePriceRanges(prices) : undefined
  return range && formatPriceRange(range)
}

const itemId = ({ fields }: Source, row: ModelPickRow) => `model:${fields.providerKey}:${row.id}`

const unlistedRow = ({ entry }: Source, id: string) =>
  buildModelPickRow({ id, label: modelDisplayName(id) }, entry.capabilities)
