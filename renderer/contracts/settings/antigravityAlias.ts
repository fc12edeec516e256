/*
 * Moves settings from the former generic Antigravity agent to the current one, and splits old
 * model ids into a model and an effort. The migration first reads from the untouched settings
 * whether the former agent was used or switched off, then rebuilds the affected members from those
 * same settings. Model ids go through one folding function, whose callers must say whether the id
 * dates from the generic agent, because one id has two meanings. Where both agents have settings,
 * the current agent's generally win.
 */
import type { ModelPreference } from '../records/agents/modelPicks.ts'
import {
  mapAllCrews,
  mapGenerators,
  mapMachines,
  mapRoutingTargets,
  usesAgentKind,
} from './agentKindReferences.ts'
import { moveKey, moveVariantKeys, renameInList, unique } from './collections.ts'
import type { SharedSettings } from './sharedSettings.ts'

/*
 * Antigravity used to run as a generic agent from the registry, whose model ids included the effort. Settings
 * from that time are converted to those of the current agent.
 */

const REGISTRY_ID = 'antigravity-acp'
/**
 * The agent kind under which old settings were stored. The registry id above is a different key:
 * it names the installed agent and its profile.
 */
const ALIAS = 'acp-generic:antigravity-acp'
const KIND = 'antigravity'

/** Maps an old model id to its model and effort. */
const FOLDED_MODELS: Readonly<Record<string, readonly [model: string, effort: string]>> = {
  'gemini-4-argon-high': ['gemini-4-argon', 'High'],
  'gemini-4-argon-medium': ['gemini-4-argon', 'Medium'],
  'gemini-4-argon-low': ['gemini-4-argon', 'Low'],
  'gemini-3.8-flash-high': ['gemini-3.8-flash', 'High'],
  'gemini-3.8-flash-medium': ['gemini-3.8-flash', 'Medium'],
  'gemini-3.8-flash-low': ['gemini-3.8-flash', 'Low'],
  'gemini-3.7-flash-high': ['gemini-3.7-flash', 'High'],
  'gemini-3.7-flash-medium': ['gemini-3.7-flash', 'Medium'],
  'gemini-3.7-flash-low': ['gemini-3.7-flash', 'Low'],
  'gemini-3.6-flash-high': ['gemini-3.6-flash', 'High'],
  'gemini-3.6-flash-medium': ['gemini-3.6-flash', 'Medium'],
  'gemini-3.6-flash-low': ['gemini-3.6-flash', 'Low'],
  'gemini-3-flash-agent': ['gemini-3.5-flash', 'High'],
  'gemini-3.5-flash-low': ['gemini-3.5-flash', 'Medium'],
  'gemini-3.5-flash-extra-low': ['gemini-3.5-flash', 'Low'],
  'gemini-pro-agent': ['gemini-3.1-pro', 'High'],
  'gemini-3.1-pro-low': ['gemini-3.1-pro', 'Low'],
}
/**
 * Antigravity's current agent uses this id for another model. So the id is only replaced in older settings,
 * from the time when Antigravity was a generic agent.
 */
const AMBIGUOUS_MODEL = 'gemini-3.5-flash-low'

export function foldAntigravityModel(
  model: string,
  effort: string | undefined,
  generic: boolean,
): { model: string; effort?: string } {
  // `hasOwn` keeps ids such as `constructor` from matching members that objects inherit.
  const isOld = Object.hasOwn(FOLDED_MODELS, model) && (generic || model !== AMBIGUOUS_MODEL)
  const folded = isOld ? FOLDED_MODELS[model] : undefined
  // The effort from the table replaces the given one, because the old id already fixed it:
  // `gemini-3.5-flash-low` with effort Low becomes `gemini-3.5-flash` with Medium.
  if (folded) return { model: folded[0], effort: folded[1] }
  // An empty effort is left out, so callers that need the member must supply it themselves.
  return effort ? { model, effort } : { model }
}

export function migrateAntigravityAcpAlias(settings: SharedSettings): {
  settings: SharedSettings
  acpAliasMigrated: boolean
} {
  const machines = Object.values(settings.machineSettings)
  // Being disabled or paused in any one place, even on a single machine, counts as switched off.
  const paused =
    settings.disabledAgents.includes(ALIAS) ||
    settings.crossagentPausedProviders.includes(ALIAS) ||
    machines.some((machine) => machine.disabledAgents?.includes(ALIAS))
  const installed = settings.acpRegistryInstalledAgents[REGISTRY_ID]
  // Hook support is checked here because `usesAgentKind` doesn't search it. Its keys may carry a
  // suffix, as in `acp-generic:antigravity-acp:wsl`. After a migration none of these conditions
  // holds, so a second run reports false.
  const acpAliasMigrated =
    paused ||
    installed?.adapterKind === ALIAS ||
    usesAgentKind(settings, ALIAS) ||
    Object.keys(settings.agentHookSupport).some((key) => key === ALIAS || key.startsWith(`${ALIAS}:`))

  // Later members override the copied settings, so the spread of `settings` has to stay first. The
  // conversions run even if the flag is false, because old model ids can also be stored under the
  // current kind.
  return {
    acpAliasMigrated,
    settings: {
      ...settings,
      ...(acpAliasMigrated &&
        installed && {
          acpRegistryInstalledAgents: {
            ...settings.acpRegistryInstalledAgents,
            [REGISTRY_ID]: { ...installed, adapterKind: KIND, installKind: 'first-class' },
          },
        }),
      ...(paused && keepSwitchedOff(settings)),
      ...moveConfigAndPreferences(settings),
      agentSettings: moveKey(settings.agentSettings, ALIAS, KIND, newMembersWin),
      lastPresentationModeByAgent: moveKey(settings.lastPresentationModeByAgent, ALIAS, KIND, keepInPlace),
      hiddenModels: moveHiddenModels(settings.hiddenModels),
      crossagentHiddenModels: moveHiddenModels(settings.crossagentHiddenModels),
      agentHookSupport: moveVariantKeys(settings.agentHookSupport, ALIAS, KIND, keepInPlace),
      disabledAgents: withoutAlias(settings.disabledAgents),
      crossagentPausedProviders: withoutAlias(settings.crossagentPausedProviders),
      providerOrder: renameInList(settings.providerOrder, ALIAS, KIND),
      machineSettings: mapMachines(settings, (machine) => ({
        ...machine,
        ...(machine.providerOrder && { providerOrder: renameInList(machine.providerOrder, ALIAS, KIND) }),
        ...(machine.disabledAgents && { disabledAgents: withoutAlias(machine.disabledAgents) }),
        ...(machine.hiddenModels && { hiddenModels: moveHiddenModels(machine.hiddenModels) }),
        ...(machine.agentSettings && {
          agentSettings: moveKey(machine.agentSettings, ALIAS, KIND, newMembersWin),
        }),
      })),
      favoriteModels: settings.favoriteModels.map(foldPick),
      recentModels: settings.recentModels.map(foldPick),
      agentSelectionUsage: settings.agentSelectionUsage.map(foldPick),
      crossagentSelectionUsage: settings.crossagentSelectionUsage.map(foldPick),
      crossagentRoutingOverrides: settings.crossagentRoutingOverrides.map((override) =>
        mapRoutingTargets(override, foldPick),
      ),
      ...mapAllCrews(settings, (selection) => {
        if (!isAntigravity(selection.agentKind)) return selection
        const folded = foldAntigravityModel(selection.model, selection.effort, selection.agentKind === ALIAS)
        // The effort is touched only if the model id changes. Otherwise the selection keeps its
        // own.
        return { ...selection, agentKind: KIND, ...(folded.model !== selection.model && folded) }
      }),
      ...mapGenerators(settings, (choice) => {
        if (!isAntigravity(choice.provider)) return choice
        const folded = foldAntigravityModel(choice.model, choice.effort, choice.provider === ALIAS)
        // The old effort comes first so that the member still exists when folding leaves it out:
        // an empty effort with an unknown model stays an empty string.
        return { effort: choice.effort, ...folded, provider: KIND }
      }),
    },
  }
}

const isAntigravity = (kind: string) => kind === ALIAS || kind === KIND
/**
 * For values that make sense only as a whole: the current agent's entry is kept, and the former
 * one's dropped.
 */
const keepInPlace = <T>(_moved: T, inPlace: T) => inPlace
/**
 * Merges member by member. `{ model: 'a', fast: true }` moved onto `{ model: 'b' }` gives `{
 * model: 'b', fast: true }`.
 */
const newMembersWin = <T extends object>(moved: T, inPlace: T) => ({ ...moved, ...inPlace })
/**
 * Removes the former kind instead of renaming it, which would switch off the current agent.
 */
const withoutAlias = (kinds: readonly string[]) => kinds.filter((kind) => kind !== ALIAS)

/**
 * Changes the settings of users who disabled Antigravity when it was a generic agent: disables that agent's
 * profile, and lists the agent among those that must not be installed automatically.
 */
function keepSwitchedOff(settings: SharedSettings): Partial<SharedSettings> {
  const profile = settings.agentInstances[REGISTRY_ID]
  // No profile is created if there is none. The opt-out is recorded in either case, once.
  return {
    ...(profile && {
      agentInstances: { ...settings.agentInstances, [REGISTRY_ID]: { ...profile, enabled: false } },
    }),
    acpRegistryAutoInstallOptOuts: unique([...settings.acpRegistryAutoInstallOptOuts, REGISTRY_ID]),
  }
}

/**
 * Whether these settings are from the time when Antigravity was a generic agent. Only then do ambiguous model
 * ids have their old meaning.
 */
const cameFromAlias = (map: object) => Object.hasOwn(map, ALIAS) && !Object.hasOwn(map, KIND)

function moveHiddenModels(hidden: Record<string, string[]>): Record<string, string[]> {
  // Read before the move, because afterwards the former key is gone. If both kinds have a list,
  // the ambiguous id keeps its current meaning.
  const generic = cameFromAlias(hidden)
  const moved = moveKey(hidden, ALIAS, KIND, (old, current) => unique([...old, ...current]))
  const ids = moved[KIND]
  // Several old ids can fold to one model, so duplicates are removed again: `gemini-3-flash-agent`
  // and `gemini-3.5-flash-extra-low` both become `gemini-3.5-flash`.
  return ids
    ? { ...moved, [KIND]: unique(ids.map((id) => foldAntigravityModel(id, undefined, generic).model)) }
    : moved
}

/**
 * Handled together because renaming the configured model also moves its effort into the
 * preferences for the new id.
 */
function moveConfigAndPreferences(
  settings: SharedSettings,
): Pick<SharedSettings, 'providerConfigs' | 'providerModelPreferences'> {
  const configs = moveKey(settings.providerConfigs, ALIAS, KIND, newMembersWin)
  const config = configs[KIND]
  const foldedConfig =
    config && foldAntigravityModel(config.model, config.effort, cameFromAlias(settings.providerConfigs))
  const configMoved = foldedConfig && foldedConfig.model !== config.model

  const preferences = moveKey(settings.providerModelPreferences, ALIAS, KIND, newMembersWin)
  const byModel = foldPreferences(preferences[KIND] ?? {}, cameFromAlias(settings.providerModelPreferences))
  if (configMoved) {
    // For a config with `gemini-pro-agent`, the entry for `gemini-3.1-pro` receives the
    // preferences stored under the old id, and then the effort High. The effort comes last so that
    // it agrees with the config.
    byModel[foldedConfig.model] = {
      ...byModel[foldedConfig.model],
      ...preferences[KIND]?.[config.model],
      ...(foldedConfig.effort && { effort: foldedConfig.effort }),
    }
  }
  // An entry for the agent is written only if it had preferences or its config changed, so
  // settings without either don't gain an empty one.
  return {
    providerConfigs: configMoved ? { ...configs, [KIND]: { ...config, ...foldedConfig } } : configs,
    providerModelPreferences:
      Object.hasOwn(preferences, KIND) || configMoved ? { ...preferences, [KIND]: byModel } : preferences,
  }
}

/**
 * Converts preferences for old model ids to the current ids. If a model has preferences under both, those
 * under the current id take precedence.
 */
function foldPreferences(
  preferences: Readonly<Record<string, ModelPreference>>,
  generic: boolean,
): Record<string, ModelPreference> {
  const byModel: Record<string, ModelPreference> = {}
  // Entries that already have a current id wait until the old ones are converted, so the result
  // doesn't depend on the order of the keys.
  const current: [string, ModelPreference][] = []
  for (const [id, preference] of Object.entries(preferences)) {
    const { model, effort } = foldAntigravityModel(id, undefined, generic)
    if (model === id) current.push([id, preference])
    else byModel[model] = { ...byModel[model], ...preference, ...(effort && { effort }) }
  }
  // With `{ fast: true }` under `gemini-pro-agent` and `{ fast: false }` under `gemini-3.1-pro`,
  // the result is `fast: false` with the effort High, which only the old id supplied.
  for (const [id, preference] of current) byModel[id] = { ...byModel[id], ...preference }
  return byModel
}

/**
 * Accepts favorites, usage records and routing targets alike, and returns the same type with its
 * other members intact.
 */
function foldPick<
  Pick extends {
    agentKind: string
    modelId?: string | undefined
    effort?: string | undefined
    presentationMode?: string
  },
>(pick: Pick): Pick {
  if (!isAntigravity(pick.agentKind)) return pick
  const renamed = { ...pick, agentKind: KIND }
  // A routing fallback may name just an agent, in which case there is no model to convert.
  if (!pick.modelId) return renamed
  // A pick with the `gui` presentation gets the old meaning of the ambiguous id even if it is
  // already stored under the current kind.
  const generic = pick.agentKind === ALIAS || pick.presentationMode === 'gui'
  const { model, effort } = foldAntigravityModel(pick.modelId, pick.effort, generic)
  return model === pick.modelId ? renamed : { ...renamed, modelId: model, ...(effort && { effort }) }
}
