import { chooseDraftAgent } from '../../agents/chooseDraftAgent.ts'
import { choosePresentationMode, supportsPresentationMode } from '../../agents/choosePresentationMode.ts'
import { hiddenModelsKeyFor } from '../../agents/menu/providerEntries.ts'
import { findModelFamily } from '../../agents/modelFamilies.ts'
import { removeHiddenModels, removeHiddenModelsUnlessEmpty } from '../../agents/modelOptions.ts'
import type { ModelConfig } from '../../agents/modelPickerChange.ts'
import { getProviderConfigResolver } from '../../agents/providerConfigResolvers.ts'
import { normalizeProviderModelConfig } from '../../agents/providerManifest.ts'
import { translateFamilySelection } from '../../agents/translateFamilySelection.ts'
import {
  classifyConfigEdit,
  defaultModelConfig,
  resolveFamilySelection,
} from '../../composer/controls/model/configEdits.ts'
import type { ConfigEditOrigin, ModelPick, ModelPickOptions } from '../../composer/types.ts'
import { crewBindingFromConfig } from '../../contracts/records/agents/crewBinding.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type {
  CrewBinding,
  DraftSelection,
  PresentationMode,
  ThreadConfig,
} from '../../contracts/records/threads/threadConfig.ts'
import type { SharedSettings } from '../../contracts/settings/sharedSettings.ts'
import { normalizeThreadConfig } from '../../agents/threadConfig/normalizeThreadConfig.ts'
import {
  applySelectionBindingEdit,
  type SelectionBindingEdit,
} from '../../agents/threadConfig/selectionBinding.ts'
import {
  recallModelPreference,
  resolveAgentForPresentation,
  resolveAgentStartSelection,
} from '../../agents/threadConfig/startSelection.ts'
import { resolveContextSize } from '../../agents/threadConfig/threadConfigFields.ts'

/* Determines the agent and configuration of a draft: the initial selection, and the result of each change. */

export type Selection = {
  agentKind: string
  presentationMode: PresentationMode
  config: ThreadConfig
  /** The team of sub-agents. Null if the user has removed it. */
  crew?: CrewBinding | null | undefined
}

export type SelectionDefaults = Pick<
  SharedSettings,
  'providerConfigs' | 'providerModelPreferences' | 'hiddenModels' | 'lastPresentationModeByAgent'
>

export type SelectionContext = {
  agents: readonly AgentStatus[]
  defaults: SelectionDefaults
  /** The draft's project. */
  projectId?: string
  chatOnly?: boolean | undefined
}

/**
 * The agent and configuration after the user has changed one of the draft's controls. `refused` means that
 * the selected model has no variant for this change; undefined means that no agent is available.
 */
export type SelectionStep = Selection | 'refused' | undefined

export function agentInMode(
  agents: readonly AgentStatus[],
  { agentKind, presentationMode }: Pick<Selection, 'agentKind' | 'presentationMode'>,
): AgentStatus | undefined {
  const agent = agents.find(({ kind }) => kind === agentKind)
  return agent && resolveAgentForPresentation(agent, presentationMode)
}

/**
 * Returns the mode (chat or terminal) to which the composer's controls apply. This is the selected mode,
 * unless the agent has nothing to configure in its terminal. Then it is the chat, so that the configuration
 * for the chat is kept.
 */
function configuredMode(
  agents: readonly AgentStatus[],
  selection: Pick<Selection, 'agentKind' | 'presentationMode'>,
): PresentationMode {
  const { models, efforts, modes, approvalPolicies } = agentInMode(agents, selection)?.capabilities ?? {}
  const takesAny = [models, efforts, modes].some((choices = []) => choices.length > 1)
  return takesAny || approvalPolicies?.length ? selection.presentationMode : 'gui'
}

const configuredAgent: typeof agentInMode = (agents, selection) =>
  agentInMode(agents, { ...selection, presentationMode: configuredMode(agents, selection) })

/** Returns the selected agent with the configuration that takes effect in its mode (chat or terminal). */
export function selectionInEffect(selection: Selection, { agents }: SelectionContext): Selection {
  const agent = agentInMode(agents, selection)
  return !agent || configuredMode(agents, selection) === selection.presentationMode
    ? selection
    : { ...selection, config: normalizeThreadConfig(agent) }
}

/**
 * Returns the agent and configuration with which a draft starts, based on the `last` selection. Set `isExact`
 * if the user has made that selection for this very draft. Defaults don't replace it then, and plan mode
 * stays on.
 */
export function startSelection(
  { agents, defaults, chatOnly }: SelectionContext,
  last: DraftSelection | undefined,
  isExact = false,
): Selection | undefined {
  // If the user has hidden all models of an agent, prefer another. If that applies to every agent, offer them
  // all.
  const offered = agents.filter((agent) => isExact || hasShownModels(agent, defaults.hiddenModels))
  const status =
    (isExact && agents.find(({ kind }) => kind === last?.agentKind)) ||
    chooseDraftAgent(offered.length > 0 ? offered : agents, last?.agentKind)
  if (!status) return undefined
  const { kind } = status
  const presentationMode = chatOnly
    ? 'gui'
    : choosePresentationMode(status, defaults.lastPresentationModeByAgent)
  const configured = configuredMode([status], { agentKind: kind, presentationMode })
  const inMode = resolveAgentForPresentation(status, configured)
  const { models } = inMode.capabilities
  const own = last?.agentKind === kind ? last : undefined
  const usable =
    own && models.some(({ id }) => id === normalizeProviderModelConfig(kind, own, models).model)
      ? own
      : undefined
  const hidden = defaults.hiddenModels[hiddenModelsKeyFor(kind, configured)]
  const agent = usable
    ? inMode
    : { ...inMode, capabilities: removeHiddenModelsUnlessEmpty(inMode.capabilities, hidden) }
  const { providerConfigs, providerModelPreferences } = defaults
  const start =
    (isExact && usable) ||
    resolveAgentStartSelection(kind, usable, providerConfigs, providerModelPreferences, agent.capabilities)
  return {
    agentKind: kind,
    presentationMode,
    config: normalizeThreadConfig(agent, start),
    crew: crewBindingFromConfig(own),
  }
}

/** Whether the agent has visible models. True for an agent that reports no models at all. */
function hasShownModels(
  { kind, capabilities }: AgentStatus,
  hidden: SharedSettings['hiddenModels'],
): boolean {
  const { models } = removeHiddenModels(capabilities, hidden[hiddenModelsKeyFor(kind, 'gui')])
  return models.length > 0 || capabilities.models.length === 0
}

/**
 * Replaces the draft's context size with that of the agent's last stored configuration. Only for drafts in
 * which the user hasn't selected a size.
 */
export function followDefaultContextSize(
  selection: Selection,
  { agents, defaults }: SelectionContext,
): Selection {
  const agent = configuredAgent(agents, selection)
  const entry = defaults.providerConfigs[selection.agentKind]
  const { contextSize: size, ...config } = selection.config
  if (!agent || !entry || (size && findModelFamily(agent.capabilities, config.model))) return selection
  const contextSize = resolveContextSize(agent, config.model, entry.contextSize)
  return contextSize === size
    ? selection
    : { ...selection, config: { ...config, ...(contextSize && { contextSize }) } }
}

export function applyDraftConfigPatch(
  selection: Selection,
  { agents }: SelectionContext,
  patch: Partial<ThreadConfig>,
  origin?: ConfigEditOrigin,
): Selection {
  const agent = configuredAgent(agents, selection)
  if (!agent) return selection
  const patched = { ...selection.config, ...patch }
  if (agent.capabilities.models.length === 0) return { ...selection, config: patched }
  const config = normalizeThreadConfig(agent, patched)
  return rebind(selection, { ...selection, config }, classifyConfigEdit(patch, origin, agent.capabilities))
}

export function pickDraftModel(
  current: Selection,
  context: SelectionContext,
  pick: ModelPick,
  { crew, ...asked }: ModelPickOptions = {},
): SelectionStep {
  const presentationMode = context.chatOnly ? 'gui' : (pick.presentationMode ?? current.presentationMode)
  const { agentKind } = pick
  const agent = configuredAgent(context.agents, { agentKind, presentationMode })
  if (!agent) return undefined
  const overrides = {
    ...(asked.effort !== undefined && { effort: asked.effort }),
    ...(asked.fast !== undefined && { fast: asked.fast }),
    ...(asked.contextSize && { contextSize: asked.contextSize }),
  }
  // If the user selects a single model, remove the draft's crew.
  const selection = { ...current, crew: crew ?? (current.crew ? null : current.crew) }
  const target = { ...selection, agentKind, presentationMode }
  // In the terminal, some agents can only be configured in their own interface. So only select the agent, and
  // ignore the model.
  if (configuredMode(context.agents, target) !== presentationMode) {
    const start = agentKind === current.agentKind ? target : startInMode(target, context)
    return start && { ...start, crew: selection.crew }
  }
  if (agentKind !== current.agentKind)
    return pickOtherAgent(selection, target, agent, context, pick, overrides)
  if (presentationMode !== current.presentationMode) {
    const carried = carryFamily(selection, target, context)
    if (carried) return carried
  }

  const { capabilities } = agent
  const picked = normalizeProviderModelConfig<ThreadConfig>(
    agentKind,
    { model: pick.model },
    capabilities.models,
  )
  const { model } = picked
  if (findModelFamily(capabilities, model) ?? findModelFamily(capabilities, current.config.model)) {
    const isFamily = pick.selectionIntent === 'family'
    const patch = resolveFamilySelection(
      capabilities,
      current.config,
      { kind: isFamily ? 'family' : 'model', model },
      quietly,
    )
    if (!patch) return 'refused'
    return applyDraftConfigPatch(
      target,
      context,
      { ...patch, ...overrides },
      isFamily ? 'family-resolved' : 'raw-pick',
    )
  }
  const memory = recall(agentKind, model, context)
  const preferred = {
    effort: memory.effort,
    contextSize: current.config.contextSize,
    fast: memory.fast ?? picked.fast,
  }
  return applyDraftConfigPatch(target, context, {
    ...defaultModelConfig(capabilities, model, preferred, agentKind),
    ...overrides,
  })
}

function pickOtherAgent(
  previous: Selection,
  target: Selection,
  agent: AgentStatus,
  context: SelectionContext,
  { model, selectionIntent }: ModelPick,
  overrides: ModelConfig,
): SelectionStep {
  const { kind, capabilities } = agent
  const { providerConfigs, providerModelPreferences } = context.defaults
  const kept = providerConfigs[kind]
  const last =
    kept?.projectId && kept.projectId === context.projectId ? { ...kept, agentKind: kind } : undefined
  const {
    effort: _effort,
    fast: _fast,
    ...start
  } = resolveAgentStartSelection(kind, last, providerConfigs, providerModelPreferences) ?? {}
  const isFamily = selectionIntent === 'family'
  const picks = findModelFamily(capabilities, model)
    ? resolveFamilySelection(
        capabilities,
        { ...start, model: '' },
        { kind: isFamily ? 'family' : 'model', model },
        quietly,
      )
    : recall(kind, model, context)
  if (!picks) return 'refused'
  const mode = wantsPlan(previous) ? 'plan' : start.mode
  const config = { ...normalizeThreadConfig(agent, { ...start, mode, model, ...picks }), ...overrides }
  return rebind(previous, { ...target, config }, retargetEdit(isFamily ? agent : undefined, config))
}

/** Switches between chat and terminal. Returns undefined if the agent doesn't support the mode. */
export function changeDraftPresentationMode(
  selection: Selection,
  context: SelectionContext,
  presentationMode: PresentationMode,
): SelectionStep {
  const agent = context.agents.find(({ kind }) => kind === selection.agentKind)
  if (!agent || !supportsPresentationMode(agent, presentationMode)) return undefined
  const target = { ...selection, presentationMode }
  if (configuredMode(context.agents, selection) === configuredMode(context.agents, target)) return target
  const { capabilities } = resolveAgentForPresentation(agent, presentationMode)
  const patch = getProviderConfigResolver(agent.kind)?.({
    capabilities,
    config: selection.config,
    presentationMode,
  })
  return carryFamily(selection, target, context) ?? applyDraftConfigPatch(target, context, patch ?? {})
}

/**
 * Returns the default configuration for the agent and mode in `target`. Keeps only plan mode from the
 * configuration in `target`, because the rest may still be that of another agent.
 */
function startInMode(target: Selection, { agents, defaults }: SelectionContext): Selection | undefined {
  const { agentKind, presentationMode } = target
  const lastPresentationModeByAgent = { [agentKind]: presentationMode }
  const start = startSelection(
    {
      agents: agents.filter(({ kind }) => kind === agentKind),
      defaults: { ...defaults, lastPresentationModeByAgent },
    },
    undefined,
  )
  const canPlan = start && configuredAgent(agents, start)?.capabilities.modes.includes('plan')
  return canPlan && wantsPlan(target) ? { ...start, config: { ...start.config, mode: 'plan' } } : start
}

/** Whether the user has selected plan mode, which is kept when they select another agent. */
const wantsPlan = ({ config }: Selection): boolean => config.mode === 'plan'

/**
 * Selects the model of the new agent that belongs to the same family as the previous one. Returns undefined
 * if there is no such family.
 */
function carryFamily(previous: Selection, target: Selection, { agents }: SelectionContext): SelectionStep {
  const source = configuredAgent(agents, previous)
  const agent = agentInMode(agents, target)
  if (!source || !agent) return undefined
  const translation = translateFamilySelection(source.capabilities, agent.capabilities, previous.config)
  if (translation.kind !== 'translated') return translation.kind === 'refused' ? 'refused' : undefined
  const config = normalizeThreadConfig(agent, { ...previous.config, ...translation.patch })
  return rebind(previous, { ...target, config }, retargetEdit(agent, config))
}

function retargetEdit(agent: AgentStatus | undefined, { model }: ThreadConfig): SelectionBindingEdit {
  const relation = agent && findModelFamily(agent.capabilities, model)
  return relation ? { type: 'family-member-edit', relation } : { type: 'owner-retarget' }
}

function rebind(previous: Selection, next: Selection, event: SelectionBindingEdit): Selection {
  const owner = { agentKind: next.agentKind, presentationMode: next.presentationMode }
  return {
    ...next,
    config: applySelectionBindingEdit({ previous: previous.config, next: next.config, owner, event }),
  }
}

function recall(agentKind: string, model: string, { defaults }: SelectionContext): ModelConfig {
  return (
    recallModelPreference(agentKind, model, defaults.providerConfigs, defaults.providerModelPreferences) ?? {}
  )
}

const quietly = { showFailureToast: false }
