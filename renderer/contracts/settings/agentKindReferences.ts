/*
 * Walks the parts of a settings document that refer to agents, so that a migration can supply just
 * the change to a single reference. The mapping functions build new objects and return the changed
 * part, which the caller spreads over its settings. A separate check searches the same kinds of
 * places for one agent, and a key function identifies model picks.
 */
import type { ModelPick, RoutingOverride, RoutingTarget } from '../records/agents/modelPicks.ts'
import type { AgentSelection, Crew } from '../records/threads/threadConfig.ts'
import { GENERATORS } from './generatorSettings.ts'
import { mapValues } from './collections.ts'
import type { MachineOverrides } from './machineSettings.ts'
import type { SharedSettings } from './sharedSettings.ts'

/* The places in a settings document that name an agent or a model, for migrations that rename one. */

export function mapCrewSelections(crew: Crew, change: <S extends AgentSelection>(selection: S) => S): Crew {
  // `fallbacks` is written only if the role has it, so a role without fallbacks doesn't gain an
  // undefined member.
  return {
    ...crew,
    lead: change(crew.lead),
    roles: crew.roles.map((role) => ({
      ...role,
      selection: change(role.selection),
      ...(role.fallbacks && { fallbacks: role.fallbacks.map((fallback) => change(fallback)) }),
    })),
  }
}

/** Changes the agents in all crews, including those for WSL distributions. */
export function mapAllCrews(
  settings: SharedSettings,
  change: <S extends AgentSelection>(selection: S) => S,
): Pick<SharedSettings, 'crews' | 'wslCrews'> {
  // One function serves both the main list and the lists per distribution, so they can't be
  // migrated differently.
  const mapList = (crews: readonly Crew[]) => crews.map((crew) => mapCrewSelections(crew, change))
  return { crews: mapList(settings.crews), wslCrews: mapValues(settings.wslCrews, mapList) }
}

export function mapRoutingTargets(
  override: RoutingOverride,
  change: <T extends RoutingTarget>(target: T) => T,
): RoutingOverride {
  // The override is itself a target, so `change` gets it whole and must keep its other members,
  // such as tags. Its result still holds the old fallbacks, so the changed ones have to come after
  // it.
  return {
    ...change(override),
    ...(override.fallbacks && { fallbacks: override.fallbacks.map((fallback) => change(fallback)) }),
  }
}

/**
 * The settings store these as three flat members per generator. They are grouped here because a
 * change of provider can also affect the model and the effort.
 */
export interface GeneratorChoice {
  provider: string
  model: string
  effort: string
}

export function mapGenerators(
  settings: SharedSettings,
  change: (choice: GeneratorChoice) => GeneratorChoice,
): Partial<SharedSettings> {
  // Merges the members of all generators into one object. For a generator called `titleGen`, these
  // are `titleGenProvider`, `titleGenModel` and `titleGenEffort`.
  return Object.assign(
    {},
    ...GENERATORS.map((generator) => {
      const choice = change({
        provider: settings[`${generator}Provider`],
        model: settings[`${generator}Model`],
        effort: settings[`${generator}Effort`],
      })
      return {
        [`${generator}Provider`]: choice.provider,
        [`${generator}Model`]: choice.model,
        [`${generator}Effort`]: choice.effort,
      }
    }),
  ) as Partial<SharedSettings>
}

/**
 * The result of `change` replaces a machine's overrides, so it has to include the members that it
 * doesn't touch.
 */
export function mapMachines(
  settings: SharedSettings,
  change: (overrides: MachineOverrides) => MachineOverrides,
): SharedSettings['machineSettings'] {
  return mapValues(settings.machineSettings, change)
}

/** Whether the settings contain any choice for this agent. The list of disabled agents doesn't count. */
export function usesAgentKind(settings: SharedSettings, kind: string): boolean {
  const isKind = (entry: { agentKind: string }) => entry.agentKind === kind
  // In the maps, having the key is enough, even with an empty value. Paused providers and hook
  // support are not searched either, so a caller that cares about them must check them itself.
  // Machine overrides are optional, hence the fallbacks to empty objects.
  return (
    [
      settings.providerConfigs,
      settings.providerModelPreferences,
      settings.lastPresentationModeByAgent,
      settings.agentSettings,
      settings.hiddenModels,
      settings.crossagentHiddenModels,
    ].some((byKind) => Object.hasOwn(byKind, kind)) ||
    settings.providerOrder.includes(kind) ||
    [
      settings.favoriteModels,
      settings.recentModels,
      settings.agentSelectionUsage,
      settings.crossagentSelectionUsage,
    ].some((list) => list.some(isKind)) ||
    [settings.crews, ...Object.values(settings.wslCrews)]
      .flat()
      .some((crew) => crewSelections(crew).some(isKind)) ||
    settings.crossagentRoutingOverrides.some((override) =>
      [override, ...(override.fallbacks ?? [])].some(isKind),
    ) ||
    GENERATORS.some((generator) => settings[`${generator}Provider`] === kind) ||
    Object.values(settings.machineSettings).some(
      (machine) =>
        machine.providerOrder?.includes(kind) ||
        Object.hasOwn(machine.hiddenModels ?? {}, kind) ||
        Object.hasOwn(machine.agentSettings ?? {}, kind),
    )
  )
}

/**
 * Must cover the same selections as `mapCrewSelections`. Otherwise a place could be migrated
 * without being detected, or the reverse.
 */
function crewSelections(crew: Crew): AgentSelection[] {
  return [crew.lead, ...crew.roles.flatMap((role) => [role.selection, ...(role.fallbacks ?? [])])]
}

/**
 * JSON quotes the parts, so ids that contain commas or colons can't run together. The effort isn't
 * part of the key: two picks that differ in nothing else count as the same.
 */
export function modelPickKey(pick: Pick<ModelPick, 'agentKind' | 'modelId' | 'presentationMode'>): string {
  return JSON.stringify([pick.agentKind, pick.modelId, pick.presentationMode])
}
