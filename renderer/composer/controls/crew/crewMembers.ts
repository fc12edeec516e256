import { findModelFamily } from '../../../agents/modelFamilies.ts'
import { getModelControlOptions, resolveEffort } from '../../../agents/modelOptions.ts'
import {
  applyModelPickerChange,
  canToggleFast,
  listAvailableEfforts,
  type ModelConfig,
  resolveFamilyBoundConfig,
} from '../../../agents/modelPickerChange.ts'
import { normalizeProviderModelConfig } from '../../../agents/providerManifest.ts'
import type {
  CapabilityOption,
  ProviderCapabilities,
} from '../../../contracts/records/agents/capabilities.ts'
import type { AgentSelection } from '../../../contracts/records/threads/threadConfig.ts'
import { compactAgentSelection } from './crewEdits.ts'

/*
 * Applies a selected model, effort or speed to one member of a crew. Also lists the efforts and context sizes
 * that this agent can use.
 */

export type SelectionIntent = 'family' | 'exact'
export type CrewMemberPick =
  | { kind: 'model'; model: string; selectionIntent?: SelectionIntent }
  | { kind: 'effort'; value: string }
  | { kind: 'fast'; value: boolean }

/**
 * Returns the selection for a newly added model, with its default effort. Undefined if the agent doesn't
 * offer the model.
 */
export function resolveComposerModelSelection(
  capabilities: ProviderCapabilities,
  agentKind: string,
  model: string,
  selectionIntent: SelectionIntent = 'exact',
): AgentSelection | undefined {
  return applyCrewMemberPick(
    capabilities,
    { agentKind, model: '' },
    { kind: 'model', model, selectionIntent },
  )
}

/**
 * Applies a selected model, effort or speed to a member of a crew. Returns undefined if that isn't possible,
 * and the same selection if nothing changes.
 */
export function applyCrewMemberPick(
  capabilities: ProviderCapabilities,
  selection: AgentSelection,
  pick: CrewMemberPick,
  agentKind = selection.agentKind,
): AgentSelection | undefined {
  const picked =
    pick.kind === 'model'
      ? normalizeProviderModelConfig<ModelConfig>(agentKind, { model: pick.model }, capabilities.models)
      : {}
  const change =
    pick.kind === 'model'
      ? {
          kind: pick.selectionIntent === 'family' ? ('family' as const) : ('model' as const),
          model: picked.model ?? pick.model,
        }
      : pick
  const patch = applyModelPickerChange(capabilities, selection, change)
  if (!patch) return undefined
  if (Object.keys(patch).length === 0) return selection
  return applyCrewMemberPatch(
    capabilities,
    { ...selection, agentKind },
    { ...patch, fast: patch.fast ?? picked.fast },
  )
}

/** Changes the settings of a crew member. A new model keeps the previous settings that it supports. */
function applyCrewMemberPatch(
  capabilities: ProviderCapabilities,
  old: AgentSelection,
  patch: ModelConfig,
): AgentSelection {
  const { model = old.model } = patch
  const next = { ...old, model }
  if (patch.model !== undefined) {
    const bindings = findModelFamily(capabilities, model)?.bindings
    if (bindings?.effort !== 'model') next.effort = resolveEffort(capabilities, model, old.effort)
    if (bindings?.fast !== 'model') next.fast &&= getModelControlOptions(capabilities, model).fast.available
    if (!contextIds(capabilities, model).includes(old.contextSize ?? '')) delete next.contextSize
  }
  return compactAgentSelection({
    ...next,
    effort: patch.effort ?? next.effort,
    fast: patch.fast ?? next.fast,
  })
}

export function crewMemberEffortState(capabilities: ProviderCapabilities, selection: AgentSelection) {
  const bound = resolveFamilyBoundConfig(capabilities, selection)
  const { reasoning, fast } = getModelControlOptions(capabilities, selection.model)
  return {
    efforts: listAvailableEfforts(capabilities, selection),
    effortValue: bound?.effort || selection.effort || reasoning.default,
    fastAvailable: canToggleFast(capabilities, selection),
    fastSelected: bound?.fast ?? selection.fast === true,
    fastDisabledReason: fast.disabledReason,
  }
}

/** Returns the context sizes that the user can choose from, or an empty list if there is only one. */
export function crewMemberContextSizes(
  capabilities: ProviderCapabilities,
  model: string,
): CapabilityOption[] {
  const ids = contextIds(capabilities, model)
  const sizes = capabilities.contextSizes?.filter(({ id }) => ids.includes(id)) ?? []
  return sizes.length > 1 ? sizes : []
}

export function crewMemberContextValue(
  capabilities: ProviderCapabilities,
  { model, contextSize }: AgentSelection,
) {
  const ids = contextIds(capabilities, model)
  return [contextSize, capabilities.defaultContextSize].find((id) => id && ids.includes(id)) ?? ids[0]
}

function contextIds({ modelContextSizes = {} }: ProviderCapabilities, model: string): readonly string[] {
  return Object.hasOwn(modelContextSizes, model) ? modelContextSizes[model]! : []
}
