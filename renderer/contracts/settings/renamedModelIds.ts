/*
 * Replaces retired model ids throughout the settings, driven by one table of renames. The loop
 * treats the settings that are keyed by agent kind, and the returned object then treats those
 * whose entries name their agent kind themselves. Both rely on the same lookup, so a rename has to
 * be entered only once.
 */
import { mapAllCrews, mapGenerators, mapRoutingTargets, modelPickKey } from './agentKindReferences.ts'
import { moveKey, unique } from './collections.ts'
import type { SharedSettings } from './sharedSettings.ts'

/** Maps retired model ids to the current ones, for each agent kind. */
const RENAMED_MODELS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  qwen: { 'qwen3.8-max-preview': 'qwen3.8-max' },
}

/**
 * Returns undefined for an id that isn't retired, which callers also use as the test for being
 * current: `qwen3.8-max-preview` of `qwen` gives `qwen3.8-max`, which itself gives undefined.
 */
export function successorModelId(agentKind: string, modelId: string): string | undefined {
  // Checks for own keys, because a kind such as "constructor" would otherwise find a property that
  // every object inherits.
  const renamed = Object.hasOwn(RENAMED_MODELS, agentKind) ? RENAMED_MODELS[agentKind] : undefined
  return renamed && Object.hasOwn(renamed, modelId) ? renamed[modelId] : undefined
}

/**
 * Looks up one step only, so the table must map each retired id directly to a current one.
 */
const currentId = (agentKind: string, modelId: string) => successorModelId(agentKind, modelId) ?? modelId

/**
 * Moves the user's choices from old model ids to the current ones. Recently used models and usage counts
 * under old ids are deleted, because the same model could otherwise be listed twice.
 */
export function migrateRenamedModelIds(settings: SharedSettings): SharedSettings {
  const migrated = { ...settings }
  for (const [kind, renamed] of Object.entries(RENAMED_MODELS)) {
    const config = settings.providerConfigs[kind]
    if (config) {
      // Spreads `migrated` rather than `settings`, so that the results for agent kinds handled
      // earlier in the loop are kept.
      migrated.providerConfigs = {
        ...migrated.providerConfigs,
        [kind]: { ...config, model: currentId(kind, config.model) },
      }
    }
    const preferences = settings.providerModelPreferences[kind]
    if (preferences) {
      migrated.providerModelPreferences = {
        ...migrated.providerModelPreferences,
        [kind]: Object.entries(renamed).reduce(
          (moved, [old, current]) => moveKey(moved, old, current, (_retired, inPlace) => inPlace),
          preferences,
        ),
      }
    }
    const hidden = settings.hiddenModels[kind]
    // Without a retired id, the list stays the same object. If both the old and the current id are
    // hidden, both become the current one, so duplicates are removed.
    if (hidden?.some((id) => successorModelId(kind, id))) {
      migrated.hiddenModels = {
        ...migrated.hiddenModels,
        [kind]: unique(hidden.map((id) => currentId(kind, id))),
      }
    }
  }

  const isCurrent = (entry: { agentKind: string; modelId: string }) =>
    successorModelId(entry.agentKind, entry.modelId) === undefined
  // The lists below can start from `settings` again, because the loop has only replaced
  // `providerConfigs`, `providerModelPreferences` and `hiddenModels`.
  return {
    ...migrated,
    favoriteModels: firstOfEachPick(
      settings.favoriteModels.map((pick) => ({ ...pick, modelId: currentId(pick.agentKind, pick.modelId) })),
    ),
    recentModels: settings.recentModels.filter(isCurrent),
    agentSelectionUsage: settings.agentSelectionUsage.filter(isCurrent),
    crossagentSelectionUsage: settings.crossagentSelectionUsage.filter(isCurrent),
    crossagentRoutingOverrides: settings.crossagentRoutingOverrides.map((override) =>
      mapRoutingTargets(override, (target) =>
        target.modelId ? { ...target, modelId: currentId(target.agentKind, target.modelId) } : target,
      ),
    ),
    ...mapGenerators(settings, (choice) => ({ ...choice, model: currentId(choice.provider, choice.model) })),
    ...mapAllCrews(settings, (selection) => ({
      ...selection,
      model: currentId(selection.agentKind, selection.model),
    })),
  }
}

/**
 * Keeps the user's order. Two favorites can become equal when the old id of one turns into the id
 * of the other, and then the earlier one stays.
 */
function firstOfEachPick(picks: SharedSettings['favoriteModels']): SharedSettings['favoriteModels'] {
  const seen = new Set<string>()
  return picks.filter((pick) => {
    const key = modelPickKey(pick)
    // `add` returns the set, which is truthy, so a new key is recorded and its pick kept in one
    // expression.
    return !seen.has(key) && seen.add(key)
  })
}
