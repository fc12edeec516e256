import type { ModelPick } from '../records/agents/modelPicks.ts'
import type { SelectionBinding } from '../records/threads/threadConfig.ts'
import {
  mapAllCrews,
  mapGenerators,
  mapMachines,
  mapRoutingTargets,
  modelPickKey,
  usesAgentKind,
} from './agentKindReferences.ts'
import { mapValues, moveKey, moveVariantKeys, renameInList, unique } from './collections.ts'
import { GENERATORS } from './generatorSettings.ts'
import type { SharedSettings } from './sharedSettings.ts'

/*
 * There used to be two agents for OpenCode. The newer one, `opencode2`, has replaced the older one and now
 * has its id, `opencode`. If the user had settings for both, those for the newer one take precedence.
 */

const ALIAS = 'opencode2'
const KIND = 'opencode'

export function migrateOpencodeAlias(settings: SharedSettings): SharedSettings {
  const hasSecondAgent = usesAgentKind(settings, ALIAS)

  const moveOrder = (order: readonly string[]) =>
    renameInList(order.includes(ALIAS) ? order.filter((kind) => kind !== KIND) : order, ALIAS, KIND)
  // Users of the newer OpenCode agent may have disabled the older one, whose id it now has. For these users,
  // the agent only stays disabled if the newer one was disabled, too.
  const moveSwitchedOff = (kinds: readonly string[]) =>
    renameInList(
      hasSecondAgent && !kinds.includes(ALIAS) ? kinds.filter((kind) => kind !== KIND) : kinds,
      ALIAS,
      KIND,
    )
  const moveHidden = (hidden: Record<string, string[]>) =>
    moveKey(hidden, ALIAS, KIND, (moved, inPlace) => unique([...inPlace, ...moved]))

  return {
    ...settings,
    providerOrder: moveOrder(settings.providerOrder),
    disabledAgents: moveSwitchedOff(settings.disabledAgents),
    crossagentPausedProviders: moveSwitchedOff(settings.crossagentPausedProviders),
    machineSettings: mapMachines(settings, (machine) => ({
      ...machine,
      ...(machine.providerOrder && { providerOrder: moveOrder(machine.providerOrder) }),
      ...(machine.disabledAgents && { disabledAgents: moveSwitchedOff(machine.disabledAgents) }),
      ...(machine.hiddenModels && { hiddenModels: moveHidden(machine.hiddenModels) }),
      ...(machine.agentSettings && { agentSettings: moveKey(machine.agentSettings, ALIAS, KIND, takeMoved) }),
    })),
    providerConfigs: mapValues(moveKey(settings.providerConfigs, ALIAS, KIND, takeMoved), renameBindingOwner),
    providerModelPreferences: moveKey(settings.providerModelPreferences, ALIAS, KIND, (moved, inPlace) => ({
      ...inPlace,
      ...moved,
    })),
    lastPresentationModeByAgent: moveKey(settings.lastPresentationModeByAgent, ALIAS, KIND, takeMoved),
    agentSettings: moveKey(settings.agentSettings, ALIAS, KIND, takeMoved),
    hiddenModels: moveHidden(settings.hiddenModels),
    crossagentHiddenModels: moveHidden(settings.crossagentHiddenModels),
    agentHookSupport: moveVariantKeys(settings.agentHookSupport, ALIAS, KIND, takeMoved),
    acpRegistryInstalledAgents: mapValues(settings.acpRegistryInstalledAgents, (agent) =>
      agent.adapterKind === ALIAS ? { ...agent, adapterKind: KIND } : agent,
    ),
    favoriteModels: latestOfEachPick(settings.favoriteModels.map(renameKind)),
    recentModels: latestOfEachPick(settings.recentModels.map(renameKind)),
    agentSelectionUsage: settings.agentSelectionUsage.map(renameKind),
    crossagentSelectionUsage: settings.crossagentSelectionUsage.map(renameKind),
    crossagentRoutingOverrides: settings.crossagentRoutingOverrides.map((override) =>
      mapRoutingTargets(override, renameKind),
    ),
    ...mapAllCrews(settings, renameKind),
    ...mapGenerators(settings, (choice) =>
      choice.provider === ALIAS ? { ...choice, provider: KIND } : choice,
    ),
    ...renameSelectionOwners(settings),
  }
}

const takeMoved = <T>(moved: T) => moved

function renameKind<T extends { agentKind: string }>(entry: T): T {
  return entry.agentKind === ALIAS ? { ...entry, agentKind: KIND } : entry
}

function renameBindingOwner<T extends { selectionBinding?: SelectionBinding | undefined }>(config: T): T {
  const binding = config.selectionBinding
  return binding?.owner.agentKind === ALIAS
    ? { ...config, selectionBinding: { ...binding, owner: renameKind(binding.owner) } }
    : config
}

function renameSelectionOwners(settings: SharedSettings): Partial<SharedSettings> {
  return Object.fromEntries(
    GENERATORS.flatMap((generator) => {
      const selection = settings[`${generator}Selection`]
      return selection ? [[`${generator}Selection`, renameBindingOwner(selection)]] : []
    }),
  )
}

/**
 * Removes repeated models from a list of the user's choices. Keeps the latest use of each, at the position of
 * its first entry.
 */
function latestOfEachPick(picks: readonly ModelPick[]): ModelPick[] {
  const latest = new Map<string, ModelPick>()
  for (const pick of picks) {
    const key = modelPickKey(pick)
    const other = latest.get(key)
    if (!other || (pick.lastUsedAt ?? -1) > (other.lastUsedAt ?? -1)) latest.set(key, pick)
  }
  return [...latest.values()]
}
