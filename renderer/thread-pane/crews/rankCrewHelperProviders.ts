/*
 * Works out which agents and models may help a crew's lead, and which helper to suggest. Statuses
 * are put in order, filtered by `canHelp`, and turned by `helperEntry` into menu entries whose
 * hidden and unranked models are removed. The remaining models form the candidates for the default
 * helper. The returned functions close over these lists, so they answer for the statuses and
 * settings of this one call.
 */
import { supportsPresentationMode } from '../../agents/choosePresentationMode.ts'
import { buildComposerCapabilities } from '../../agents/composerCapabilities.ts'
import { hiddenModelsKeyOfEntry, type ModelPickerProvider } from '../../agents/menu/providerEntries.ts'
import { removeHiddenModels } from '../../agents/modelOptions.ts'
import { pickFallbackCandidateByTier } from '../../agents/modelTiers.ts'
import {
  resolveComposerModelSelection,
  type SelectionIntent,
} from '../../composer/controls/crew/crewMembers.ts'
import { composerModelLabel } from '../../composer/controls/crew/crewTexts.ts'
import { providerEntryForMode } from '../../composer/controls/model/pickerEntries.ts'
import type { CrewHelperOptions } from '../../composer/types.ts'
import type { CrossagentRouting } from '../../contracts/procedures/groups/agents.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { SharedSettings } from '../../contracts/settings/sharedSettings.ts'

export type CrewHelperSettings = Pick<
  SharedSettings,
  'disabledAgents' | 'hiddenModels' | 'crossagentPausedProviders' | 'crossagentHiddenModels'
>

/**
 * Returns the agents and models that can work as helpers. `routing` is the host's ranking: if it is set, only
 * returns those that it contains, in its order.
 */
export function rankCrewHelperProviders(
  statuses: readonly AgentStatus[],
  settings: CrewHelperSettings,
  routing?: CrossagentRouting,
): CrewHelperOptions {
  // `?? []` makes `flatMap` drop a kind that the host ranks but that has no status. A ranking
  // without providers therefore yields no helpers; the agents' own order is used only if `routing`
  // is undefined.
  const inOrder =
    routing?.providers.flatMap(({ kind }) => statuses.find((one) => one.kind === kind) ?? []) ?? statuses
  const providers = inOrder
    .filter((status) => canHelp(status, settings))
    .map((status) => helperEntry(status, settings, routing))
    .filter(({ capabilities }) => capabilities.models.length > 0)
  const offered = providers.flatMap(({ kind, capabilities }) =>
    capabilities.models.map(({ id, label }) => ({ agentKind: kind, model: id, label })),
  )
  // The ranking orders single models across agents, which the grouped `offered` list can't
  // express. Ranked models that were filtered out above are dropped here too.
  const candidates =
    routing?.ranked.flatMap(
      ({ provider, model }) =>
        offered.find((one) => one.agentKind === provider && one.model === model.id) ?? [],
    ) ?? offered

  // Returns undefined for an agent that isn't offered as a helper.
  function selectionFor(agentKind: string, model: string, intent?: SelectionIntent) {
    const provider = providers.find(({ kind }) => kind === agentKind)
    return provider && resolveComposerModelSelection(provider.capabilities, agentKind, model, intent)
  }
  return {
    providers,
    selectionFor,
    // Looks in all statuses instead of the offered providers, because a crew may contain a model
    // that is no longer offered.
    modelLabelOf: (selection) => composerModelLabel(statuses, selection),
    defaultSelectionFor(current) {
      // Without a suitable candidate, the result is undefined. With the candidates a-max, gemini,
      // b-pro, b-mini and b-lite, the lead 'b-mini' gets 'b-lite'.
      const pick = pickFallbackCandidateByTier(candidates, current)
      return pick && selectionFor(pick.agentKind, pick.model)
    },
  }
}

/** An unknown sign-in state is accepted, because most agents report it only once they are given work. */
function canHelp(
  { kind, installed, authState, requiredRegistryAgentId }: AgentStatus,
  settings: CrewHelperSettings,
): boolean {
  const isOff = settings.disabledAgents.includes(kind) || settings.crossagentPausedProviders.includes(kind)
  return installed && !requiredRegistryAgentId && authState !== 'missing' && !isOff
}

function helperEntry(
  status: AgentStatus,
  settings: CrewHelperSettings,
  routing?: CrossagentRouting,
): ModelPickerProvider {
  const { kind } = status
  // Helpers use the conversation mode where the agent supports it, and the terminal mode
  // otherwise.
  const entry = providerEntryForMode(status, supportsPresentationMode(status, 'gui') ? 'gui' : 'terminal')
  const all = buildComposerCapabilities(kind, entry.capabilities, undefined)
  // Hidden models can be stored for the specific entry or for the agent's kind. An entry's own
  // list wins even if it is empty, and the two are not merged.
  const shown = removeHiddenModels(
    all,
    settings.hiddenModels[hiddenModelsKeyOfEntry(entry)] ?? settings.hiddenModels[kind],
  )
  // Without a ranking, every model counts as ranked, so none is removed for that reason.
  const isRanked = (id: string) =>
    routing?.ranked.some((one) => one.provider === kind && one.model.id === id) ?? true
  // Models can only be taken away by listing them, so the ranking is inverted. If 'b' shows b-pro,
  // b-mini and b-lite and only b-lite is ranked, `left` is b-pro and b-mini.
  const left = shown.models.map(({ id }) => id).filter((id) => !isRanked(id))
  return {
    ...entry,
    capabilities: removeHiddenModels(shown, [...left, ...(settings.crossagentHiddenModels[kind] ?? [])]),
  }
}
