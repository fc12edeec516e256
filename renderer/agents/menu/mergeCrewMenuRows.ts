/*
 * Works crews into a finished list of model rows. buildCrewItems makes the crew rows that match
 * the search, and mergeCrewMenuRows copies the saved ones into the favourites and recent sections,
 * which it rebuilds from crews and models together. The copies come from the filtered rows, so a
 * crew that the search hides is missing from those sections too.
 */
import { t } from '../../frame/text/t.ts'
import { FAVORITES_HEADER, RECENT_HEADER, RECENTS_LIMIT, underHeader } from './buildModelMenuRows.ts'
import type { CrewItem, CrewMenuSection, ModelItem, ModelMenuItem } from './modelMenuItem.ts'

export type SavedCrew = { id: string; favorite?: boolean; lastUsedAt?: number }

/** Adds crews to the favourites and the recent models, and lists all of them above the providers. */
export function mergeCrewMenuRows(
  modelItems: readonly ModelMenuItem[],
  crewItems: readonly ModelMenuItem[],
  savedCrews: readonly SavedCrew[],
): ModelMenuItem[] {
  const copies = (section: 'fav' | 'recent', crews: readonly SavedCrew[]) =>
    crews.flatMap(({ id, lastUsedAt }): CrewItem | [] => {
      const item = crewItems.find((each) => each.id === `crew:${id}`)
      if (item?.type !== 'crew') return []
      // The prefix keeps ids unique: crew 7 can appear as both `crew:7` and `fav:crew:7`.
      return { ...item, id: `${section}:${item.id}`, isRecent: section === 'recent', lastUsedAt }
    })
  const models = (section: 'fav' | 'recent') =>
    modelItems.filter((item): item is ModelItem => item.id.startsWith(`${section}:`))
  const usedAt = (item: CrewItem | ModelItem) =>
    (item.type === 'crew' ? item : item.recentRef)?.lastUsedAt ?? 0

  const favoriteCrews = savedCrews.filter(({ favorite }) => favorite)
  // Favourites are left out, so a crew is never in both sections.
  const recentCrews = savedCrews.filter(({ favorite, lastUsedAt }) => !favorite && lastUsedAt !== undefined)
  // Crews and models are ranked together before the cut, so they share RECENTS_LIMIT. A missing
  // time counts as 0 and sorts last.
  const recent = [...copies('recent', recentCrews), ...models('recent')].sort((a, b) => usedAt(b) - usedAt(a))
  // The incoming favourite and recent rows are filtered out at the end, because they would
  // otherwise appear twice.
  return [
    ...underHeader(FAVORITES_HEADER, [...copies('fav', favoriteCrews), ...models('fav')]),
    ...underHeader(RECENT_HEADER, recent.slice(0, RECENTS_LIMIT)),
    ...underHeader({ type: 'header-crews', id: 'header-crews' }, crewItems),
    ...modelItems.filter(({ id }) => !/^(?:fav|recent|header):/.test(id)),
  ]
}

/** Returns the crews that match the search, followed by the row that creates a new one. */
export function buildCrewItems(
  { entries, canCreate }: Pick<CrewMenuSection, 'entries' | 'canCreate'>,
  search: string,
  savedCrews: readonly SavedCrew[],
): ModelMenuItem[] {
  const matches = (text: string) => text.toLocaleLowerCase().includes(search.trim().toLocaleLowerCase())
  const items = entries
    .filter(({ name }) => matches(name))
    .map((entry): ModelMenuItem => {
      const isFavorite = savedCrews.some(({ id, favorite }) => id === entry.crewId && favorite)
      return { ...entry, type: 'crew', id: `crew:${entry.crewId}`, isFavorite }
    })
  const label = t('New crew')
  if (canCreate && matches(label))
    items.push({ type: 'new-crew', id: 'crew:new', label, meta: t('Several agents with roles') })
  return items
}
