import type { ModelPick, SelectionUsage } from '../../records/agents/modelPicks.ts'
import type { PresentationMode } from '../../records/threads/threadConfig.ts'
import { modelPickKey } from '../agentKindReferences.ts'
import { withCrewLastUsedAt } from '../crewList.ts'
import type { SharedSettings } from '../sharedSettings.ts'

type Change = Partial<SharedSettings>
type PickKey = Pick<ModelPick, 'agentKind' | 'modelId' | 'presentationMode'>

export const MAX_RECENT_MODELS = 20
const MAX_SELECTION_USAGES = 200

export const modelChanges = {
  /**
   * Records that a thread was started with this model, for the list of recent models and for sorting models
   * by use. If the thread has a crew, also records when that crew was last used.
   */
  pushRecentModel(
    settings: SharedSettings,
    agentKind: string,
    modelId: string,
    presentationMode: PresentationMode,
    effort?: string,
    fast = false,
    crewId?: string,
    now = Date.now(),
  ): Change {
    const pick = { agentKind, modelId, presentationMode, lastUsedAt: now }
    const others = settings.recentModels.filter((other) => modelPickKey(other) !== modelPickKey(pick))
    return {
      recentModels: [pick, ...others].slice(0, MAX_RECENT_MODELS),
      agentSelectionUsage: countSelection(settings.agentSelectionUsage, {
        agentKind,
        modelId,
        ...(effort && { effort }),
        fast,
        count: 1,
        lastUsedAt: now,
      }),
      ...(crewId && { crews: withCrewLastUsedAt(settings.crews, crewId, now) }),
    }
  },

  removeRecentModels(settings: SharedSettings, picks: readonly PickKey[]): Change {
    const removed = new Set(picks.map(modelPickKey))
    return { recentModels: settings.recentModels.filter((pick) => !removed.has(modelPickKey(pick))) }
  },

  toggleFavoriteModel(
    settings: SharedSettings,
    agentKind: string,
    modelId: string,
    presentationMode: PresentationMode,
  ): Change {
    const pick = { agentKind, modelId, presentationMode }
    const others = settings.favoriteModels.filter((other) => modelPickKey(other) !== modelPickKey(pick))
    const wasFavorite = others.length < settings.favoriteModels.length
    return { favoriteModels: wasFavorite ? others : [...others, pick] }
  },

  /** Reorders the given favourites among themselves. All others keep their positions. */
  reorderFavoriteModels(settings: SharedSettings, order: readonly PickKey[]): Change {
    const byKey = new Map(settings.favoriteModels.map((pick) => [modelPickKey(pick), pick]))
    const keys = [...new Set(order.map(modelPickKey))].filter((key) => byKey.has(key))
    const reordered = keys.flatMap((key) => byKey.get(key) ?? [])
    const moved = new Set(keys)
    return {
      favoriteModels: settings.favoriteModels.flatMap((pick) =>
        moved.has(modelPickKey(pick)) ? (reordered.shift() ?? []) : pick,
      ),
    }
  },
}

/**
 * Adds the model to the favourites, or removes it. For buttons that don't distinguish between the terminal
 * and the graphical view: a model that is a favourite in either view is removed.
 */
export function toggleFavoriteInAnyMode(
  favorites: readonly ModelPick[],
  agentKind: string,
  modelId: string,
  presentationMode: PresentationMode,
): { favoriteModels: ModelPick[]; isFavorite: boolean } {
  const others = favorites.filter((pick) => pick.agentKind !== agentKind || pick.modelId !== modelId)
  const isFavorite = others.length === favorites.length
  return {
    isFavorite,
    favoriteModels: isFavorite ? [...others, { agentKind, modelId, presentationMode }] : others,
  }
}

function countSelection(usages: readonly SelectionUsage[], launch: SelectionUsage): SelectionUsage[] {
  const isSame = (usage: SelectionUsage) =>
    usage.agentKind === launch.agentKind &&
    usage.modelId === launch.modelId &&
    usage.effort === launch.effort &&
    usage.fast === launch.fast
  const before = usages.find(isSame)?.count ?? 0
  return [{ ...launch, count: before + 1 }, ...usages.filter((usage) => !isSame(usage))].slice(
    0,
    MAX_SELECTION_USAGES,
  )
}
