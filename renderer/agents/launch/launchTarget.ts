/*
 * Computes the next launch target from the current one, the available choices and a single user
 * action. Each transition merges remembered settings, current settings and the new selection into
 * a loose config. For a known agent, commit then narrows that config to what the agent supports
 * and updates the selection binding. Targets are never changed in place, so callers must store the
 * returned object.
 */
import { classifyConfigEdit, resolveFamilySelection } from '../../composer/controls/model/configEdits.ts'
import type { ConfigEditOrigin, ModelPick } from '../../composer/types.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { PresentationMode, ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { applySelectionBindingEdit, type SelectionBindingEdit } from '../threadConfig/selectionBinding.ts'
import { choosePresentationMode, supportsPresentationMode } from '../choosePresentationMode.ts'
import { findModelFamily } from '../modelFamilies.ts'
import { translateFamilySelection } from '../translateFamilySelection.ts'
import {
  launchCapabilities,
  type LaunchPreferences,
  resolveAgentStartConfig,
  resolveLaunchConfig,
  stripModelSelection,
  toolTogglesOf,
} from './resolveLaunchConfig.ts'

/*
 * Functions that change the agent, mode and settings with which a thread will start, after the user has
 * selected something. They return undefined if the agent has no model that matches the selection.
 */

export type LaunchTarget = { agentKind: string; presentationMode: PresentationMode; config: ThreadConfig }

/**
 * The surroundings of a selection, which no transition changes. The last modes by agent and the
 * source mode matter only when a mode has to be chosen, not while the current one is supported.
 */
export type LaunchChoices = LaunchPreferences & {
  agents: readonly AgentStatus[]
  projectLocation: ProjectLocation | undefined
  lastPresentationModeByAgent?: Readonly<Record<string, PresentationMode | undefined>>
  sourcePresentationMode?: PresentationMode
}

/**
 * A failed lookup is reported to the caller as undefined, and useProviderTargetSelection shows its
 * own message for that.
 */
const quietly = { showFailureToast: false }

/**
 * Switches to another agent with the user's last settings for it. Of the current settings, only the selected
 * tools are kept.
 */
export function withAgent(
  target: LaunchTarget,
  choices: LaunchChoices,
  agentKind: string,
  patch: Partial<ThreadConfig> = {},
  intent?: ModelPick['selectionIntent'],
): LaunchTarget | undefined {
  const agent = findAgent(choices, agentKind)
  // Without the agent there are no capabilities to resolve against, so the mode and the config
  // stay as they are.
  if (!agent) return { ...target, agentKind }
  // A supported current mode wins over the mode last used with the new agent.
  const mode = supportsPresentationMode(agent, target.presentationMode)
    ? target.presentationMode
    : choosePresentationMode(agent, choices.lastPresentationModeByAgent, choices.sourcePresentationMode)
  const capabilities = launchCapabilities(agent, mode, choices.hiddenModelsByAgent)
  // With no remembered settings, commit fills the gaps from the agent's defaults.
  const start = resolveAgentStartConfig(agent, mode, choices) ?? {}
  // For another model of the same agent, keep the current settings: the user may have just restricted the
  // permissions.
  const carried =
    agentKind === target.agentKind ? stripModelSelection(target.config) : toolTogglesOf(target.config)

  // Outside a family the spread order decides: the patch overrides the remembered settings, and
  // the carried settings override both. They can't undo the picked model, because they hold no
  // model fields.
  const { model } = patch
  const family = findModelFamily(capabilities, model ?? '')
  if (!model || !family)
    return commit(
      target,
      choices,
      agent,
      mode,
      { ...start, ...patch, ...carried },
      { type: 'owner-retarget' },
    )

  // Leaves the remembered effort and speed out of both the lookup and the config. In the tests,
  // 'b' remembers 'b1' with effort 'high', yet picking the family of 'quick-low' gives an empty
  // effort.
  const { effort: _effort, fast: _fast, ...base } = start
  const change = { kind: intent === 'family' ? 'family' : 'model', model } as const
  const member = resolveFamilySelection(capabilities, { ...base, model: '' }, change, quietly)
  // Only a pick of the family as a whole records the relation. An exact pick counts as a change of
  // owner, even if the model belongs to a family.
  const event: SelectionBindingEdit =
    intent === 'family' ? { type: 'family-member-edit', relation: family } : { type: 'owner-retarget' }
  // The member follows the picked model, so the lookup may replace it with another model of the
  // family. An undefined member is passed on as a refusal.
  return member && commit(target, choices, agent, mode, { ...base, model, ...member, ...carried }, event)
}

export function withModelPick(
  target: LaunchTarget,
  choices: LaunchChoices,
  pick: ModelPick,
): LaunchTarget | undefined {
  const { agentKind, model, selectionIntent } = pick
  const agent = agentKind === target.agentKind ? findAgent(choices, agentKind) : undefined
  const capabilities =
    agent && launchCapabilities(agent, target.presentationMode, choices.hiddenModelsByAgent)
  // The config is edited in place only if the agent stays the same and the new or the current
  // model belongs to a family. In the tests, 'a1' to 'a2' goes through withAgent, while 'b1' to
  // 'quick-low' on agent 'b' continues below.
  if (!capabilities || ![model, target.config.model].some((id) => findModelFamily(capabilities, id))) {
    return withAgent(target, choices, agentKind, { model }, selectionIntent)
  }
  const isFamily = selectionIntent === 'family'
  const patch = resolveFamilySelection(
    capabilities,
    target.config,
    { kind: isFamily ? 'family' : 'model', model },
    quietly,
  )
  // The origin tells classifyConfigEdit whether a family or an exact model was picked, which the
  // patch alone doesn't show.
  return patch && withConfigPatch(target, choices, patch, isFamily ? 'family-resolved' : 'raw-pick')
}

/** Switches between terminal and chat mode. Changes nothing if the agent doesn't support the mode. */
export function withPresentationMode(
  target: LaunchTarget,
  choices: LaunchChoices,
  mode: PresentationMode,
): LaunchTarget | undefined {
  const agent = findAgent(choices, target.agentKind)
  // Return the same object, not a copy: the caller recognises an unchanged mode by identity.
  if (!agent || !supportsPresentationMode(agent, mode)) return target
  const start = resolveAgentStartConfig(agent, mode, choices)
  const capabilitiesIn = (each: PresentationMode) =>
    launchCapabilities(agent, each, choices.hiddenModelsByAgent)
  // The two modes can offer different models, so the current selection is translated from the old
  // mode's capabilities to the new mode's.
  const translation = translateFamilySelection(
    capabilitiesIn(target.presentationMode),
    capabilitiesIn(mode),
    target.config,
  )
  if (translation.kind === 'refused') return undefined
  // If nothing was refused or translated, the current model is kept and commit resolves it for the
  // new mode.
  const patch = translation.kind === 'translated' ? translation.patch : {}
  const relation = findModelFamily(capabilitiesIn(mode), patch.model ?? '')
  const event: SelectionBindingEdit = relation
    ? { type: 'family-member-edit', relation }
    : { type: 'owner-retarget' }
  // Remembered settings only fill in what the current config lacks, and the translation overrides
  // both.
  return commit(target, choices, agent, mode, { ...start, ...target.config, ...patch }, event)
}

export function withConfigPatch(
  target: LaunchTarget,
  choices: LaunchChoices,
  patch: Partial<ThreadConfig>,
  origin?: ConfigEditOrigin,
): LaunchTarget {
  const { agentKind, presentationMode: mode, config } = target
  const agent = findAgent(choices, agentKind)
  if (!agent) return target
  // Classifies the patch alone, before it is merged, so that unchanged fields don't count as
  // edits. The merged config is then resolved as a whole, which means that a new model can also
  // change the effort or context size.
  const event = classifyConfigEdit(
    patch,
    origin,
    launchCapabilities(agent, mode, choices.hiddenModelsByAgent),
  )
  return commit(target, choices, agent, mode, { ...config, ...patch }, event)
}

export const findAgent = (
  { agents }: Pick<LaunchChoices, 'agents'>,
  kind: string | undefined,
): AgentStatus | undefined => agents.find((agent) => agent.kind === kind)

function commit(
  previous: LaunchTarget,
  choices: LaunchChoices,
  agent: AgentStatus,
  presentationMode: PresentationMode,
  requested: Partial<ThreadConfig>,
  event: SelectionBindingEdit,
): LaunchTarget {
  // Resolve first, then bind: resolveLaunchConfig builds a new config, so
  // applySelectionBindingEdit also receives the previous one. The owner is the new agent and mode,
  // not those of the previous target.
  const capabilities = launchCapabilities(agent, presentationMode, choices.hiddenModelsByAgent)
  const next = resolveLaunchConfig(capabilities, presentationMode, requested, choices.projectLocation)
  const owner = { agentKind: agent.kind, presentationMode }
  return { ...owner, config: applySelectionBindingEdit({ previous: previous.config, next, owner, event }) }
}
