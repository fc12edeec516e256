/*
 * Builds the rows of the menu for a search text from settings, hidden models and crews, and writes
 * the user's changes back. `favorites`, `recents` and `localCrews` are snapshots from the first
 * render, while `favoriteModels` and `crews` stay live. Toggling a favourite leaves the snapshots
 * alone, whereas reordering favourites and removing a recent entry update store and snapshot
 * together.
 */
import { useCallback, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { ModelPick } from '../../contracts/records/agents/modelPicks.ts'
import { providerOrderForMachine } from '../../contracts/settings/machineSettings.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { settingsMachineKey } from '../../remote/browserClient/settingsMachineKey.ts'
import { useHostSetting } from '../../remote/settings/hostSettings.ts'
import { crewScopeOf, useCrewsForScope } from '../../thread-pane/crews/useCrewsForScope.ts'
import { buildModelMenuRows, normalizedPickId } from './buildModelMenuRows.ts'
import { buildOptionScopeRows } from './buildOptionScopeRows.ts'
import { buildCrewItems, mergeCrewMenuRows, type SavedCrew } from './mergeCrewMenuRows.ts'
import type { CrewItem, ModelItem, ModelMenuItem } from './modelMenuItem.ts'
import type { ModelMenuProps } from './modelMenuProps.ts'
import { findProviderEntry } from './providerEntries.ts'
import { startsFast } from './startsFast.ts'

/**
 * The rows of an open menu, and the actions that change them. Rows keep their initial order, so that a new
 * favourite doesn't move them below the pointer. Only dragging and removing have an immediate effect.
 */
export function useModelMenuItems(props: ModelMenuProps, currentModel: string, menuLabel: string) {
  const { providers, currentAgentKind, lockedAgentKind, presentationMode, optionScope, crewSection } = props
  const { machineKey = 'local' } = props
  // The selector returns a new object on each call, so it needs the shallow comparison to tell
  // real changes from unrelated ones.
  const settings = useSharedSettingsStore(
    useShallow((state) => ({
      favoriteModels: state.favoriteModels,
      providerConfigs: state.providerConfigs,
      providerModelPreferences: state.providerModelPreferences,
      providerOrder: providerOrderForMachine(state, settingsMachineKey(machineKey)),
    })),
  )
  const { favoriteModels, providerOrder } = settings
  const hiddenModels = useHostSetting(crewScopeOf(machineKey).host, 'hiddenModels')
  const { crews, setCrewFavorite, setCrewLastUsedAt } = useCrewsForScope(machineKey)
  // `useState` only uses its argument on the first render, so later changes to the stored
  // favourites don't get in here.
  const [favorites, setFavorites] = useState(favoriteModels)
  // Read once without subscribing, so that a change to the stored recents doesn't render the menu
  // again.
  const [recents, setRecents] = useState(() => useSharedSettingsStore.getState().recentModels)
  // Keep the crews as they were when the menu was opened, so that their rows don't move. This is only done
  // for this machine's crews, because those of another machine may still be loading.
  const [localCrews, setLocalCrews] = useState<readonly SavedCrew[] | undefined>(
    machineKey === 'local' ? crews : undefined,
  )

  const buildItems = useCallback(
    (search: string): ModelMenuItem[] => {
      // An option scope replaces the whole menu: neither models nor crews are added.
      if (optionScope)
        return buildOptionScopeRows(optionScope.options, search, currentAgentKind ?? '', menuLabel)
      const inMode = (picks: ModelPick[]) =>
        picks.filter((pick) => !presentationMode || pick.presentationMode === presentationMode)
      // The snapshot and the live favourites are passed separately. A model that is no longer a
      // favourite is still in the first list but missing from the second.
      const models = buildModelMenuRows({
        providers: crewSection?.onlyCrews ? [] : providers,
        search,
        lockedAgentKind,
        currentAgentKind,
        currentModel,
        favorites: inMode(favorites),
        favoriteStateRefs: inMode(favoriteModels),
        recents: inMode(recents),
        hiddenModels,
        providerOrder,
        hasOtherSections: crewSection !== undefined,
      })
      // `localCrews` is undefined for another machine, so its live crews are used instead.
      return crewSection
        ? mergeCrewMenuRows(models, buildCrewItems(crewSection, search, crews), localCrews ?? crews)
        : models
    },
    [
      optionScope,
      crewSection,
      providers,
      lockedAgentKind,
      currentAgentKind,
      currentModel,
      presentationMode,
      menuLabel,
      favorites,
      favoriteModels,
      recents,
      hiddenModels,
      providerOrder,
      crews,
      localCrews,
    ],
  )

  // The same model may be stored under different ids, so the normalized ids are compared.
  const isSameModel = (a: ModelPick, b: ModelPick) =>
    a.agentKind === b.agentKind && normalizedPickId(a, providers) === normalizedPickId(b, providers)

  function toggleFavorite(item: ModelItem | CrewItem): void {
    if (item.type === 'crew') return setCrewFavorite(item.crewId, !item.isFavorite)
    const mode = item.presentationMode ?? presentationMode ?? 'terminal'
    const pick = item.favoriteRef ?? {
      agentKind: item.providerKind,
      modelId: item.modelId,
      presentationMode: mode,
    }
    // Searches the live favourites, so that a second click sees the result of the first. If a
    // model is stored under two ids, both are toggled, as the remaining one would otherwise keep
    // it a favourite. If there is none, the pick itself is toggled.
    const spellings = favoriteModels.filter(
      (each) => each.presentationMode === pick.presentationMode && isSameModel(each, pick),
    )
    for (const each of spellings.length > 0 ? spellings : [pick]) {
      useSharedSettingsStore
        .getState()
        .toggleFavoriteModel(each.agentKind, each.modelId, each.presentationMode)
    }
  }

  function removeRecent(item: ModelItem | CrewItem): void {
    if (item.type === 'crew') {
      setCrewLastUsedAt(item.crewId, null)
      // The snapshot doesn't follow the live crews, so the time is cleared here too. For another
      // machine there is no snapshot to change.
      setLocalCrews(
        localCrews?.map((crew) => (crew.id === item.crewId ? { ...crew, lastUsedAt: undefined } : crew)),
      )
      return
    }
    const { recentRef } = item
    // Matches nothing if the row has no `recentRef`. In a menu without a presentation mode, the
    // model's entries for all modes match.
    const isRemoved = (pick: ModelPick) =>
      recentRef &&
      (!presentationMode || pick.presentationMode === presentationMode) &&
      isSameModel(pick, recentRef)
    const store = useSharedSettingsStore.getState()
    // The store is filtered from its current list and the menu from its snapshot, because the two
    // may have diverged since the menu was opened.
    store.removeRecentModels(store.recentModels.filter(isRemoved))
    setRecents(recents.filter((pick) => !isRemoved(pick)))
  }

  function reorderFavorites(order: ModelPick[]): void {
    useSharedSettingsStore.getState().reorderFavoriteModels(order)
    const queue = [...order]
    // Only the places of picks in `order` are refilled; others, such as those of another
    // presentation mode, stay put. With favourites a, x, b and the order b, a, the result is b, x,
    // a. `includes` compares by identity, so `order` must contain the same objects as the
    // snapshot.
    setFavorites(favorites.map((pick) => (order.includes(pick) ? (queue.shift() ?? pick) : pick)))
  }

  // An unknown provider counts as one without models.
  const modelFastEnabled = (kind: string, modelId: string) =>
    startsFast(
      kind,
      modelId,
      findProviderEntry(providers, kind, undefined)?.capabilities.models ?? [],
      settings,
    )

  return { buildItems, toggleFavorite, removeRecent, reorderFavorites, modelFastEnabled }
}
