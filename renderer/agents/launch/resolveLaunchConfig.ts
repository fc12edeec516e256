/*
 * Fits requested settings to what one agent can run in one presentation mode, and looks up the
 * settings remembered for an agent. Callers first narrow the agent with launchCapabilities, then
 * pass the result to resolveLaunchConfig, which builds the config field by field instead of
 * copying the request. The two small helpers at the exported edge split a config into the parts
 * that survive a change of model or agent.
 */
import {
  BUILTIN_AGENT_TOOL_TOGGLES,
  computerUseLaunchMode,
  usesAgentSettingsMcpConfig,
} from '../../composer/builtinAgentTools.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import {
  type CapabilityOption,
  carefulPolicy,
  type ProviderCapabilities,
} from '../../contracts/records/agents/capabilities.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type {
  DraftSelection,
  PresentationMode,
  ThreadConfig,
} from '../../contracts/records/threads/threadConfig.ts'
import type { SharedSettings } from '../../contracts/settings/sharedSettings.ts'
import { resolveAgentStartSelection, toModelSelection } from '../threadConfig/startSelection.ts'
import { isFastAvailable, isThinkingModel } from '../threadConfig/threadConfigFields.ts'
import { hiddenModelsKeyFor } from '../menu/providerEntries.ts'
import { findModelFamily } from '../modelFamilies.ts'
import { removeHiddenModelsUnlessEmpty, resolveEffort, resolveModelId } from '../modelOptions.ts'
import { resolvePresentationCapabilities } from '../presentationStatus.ts'

/**
 * Everything here is optional, so a caller without stored preferences can pass an empty object.
 * The hidden models are keyed by hiddenModelsKeyFor, which combines agent and mode, not by the
 * agent kind alone.
 */
export type LaunchPreferences = Partial<
  Pick<SharedSettings, 'providerConfigs' | 'providerModelPreferences'>
> & {
  lastDraftConfig?: Partial<DraftSelection>
  hiddenModelsByAgent?: Readonly<Record<string, readonly string[] | undefined>>
}

/**
 * Returns the closest configuration that the agent supports. Unknown permissions are replaced by the agent's
 * default, or by its most careful ones if it has no default.
 */
export function resolveLaunchConfig(
  capabilities: ProviderCapabilities,
  presentationMode: PresentationMode,
  requested: Partial<ThreadConfig>,
  location: ProjectLocation | undefined,
): ThreadConfig {
  const { modes, approvalPolicies, sandboxModes, defaultApprovalPolicy, defaultSandboxMode } = capabilities
  const mode = modes.find((each) => each === requested.mode) ?? modes[0]
  // The wishes are tried in this order. With the policies 'yolo' and 'ask' and the default 'ask',
  // a requested 'strict' isn't offered and becomes 'ask'. Without a default, the careful policy is
  // tried before the first option, 'yolo', is used.
  const approvalPolicy = firstOffered(
    approvalPolicies,
    requested.approvalPolicy,
    defaultApprovalPolicy,
    carefulPolicy(capabilities),
  )
  const sandboxMode = firstOffered(sandboxModes, requested.sandboxMode, defaultSandboxMode)
  // The conditional spreads leave a key out when there is no value, so the config never holds
  // these keys as undefined.
  const config: ThreadConfig = {
    ...resolveModelSelection(capabilities, requested),
    ...(mode && { mode }),
    ...(approvalPolicy && { approvalPolicy }),
    ...(requested.approvalsReviewer && { approvalsReviewer: requested.approvalsReviewer }),
    ...(sandboxMode && { sandboxMode }),
  }
  // For such agents no tool flag is set, computerUse included, even if it was requested.
  if (usesAgentSettingsMcpConfig({ capabilities })) return config

  // Flags are only ever set to true; one that is off or unavailable at the location is left out.
  // In WSL the tests lose chromeMcp and computerUse but keep crossagentMcp.
  for (const { configKey, isAvailable } of BUILTIN_AGENT_TOOL_TOGGLES) {
    if (requested[configKey] && isAvailable(location)) config[configKey] = true
  }
  // Gives 'launch' for both modes, so the answer depends on the presentation mode and the
  // location, not on the agent's own scope.
  const everyMode = { mcpScope: { gui: 'launch', terminal: 'launch' } } as const
  if (requested.computerUse && computerUseLaunchMode(everyMode, presentationMode, location) !== 'none')
    config.computerUse = true
  return config
}

/**
 * Returns what the agent supports in terminal or chat mode. Leaves out the models that the user has hidden,
 * unless no model would remain.
 */
export function launchCapabilities(
  { kind, capabilities }: AgentStatus,
  mode: PresentationMode,
  hiddenModelsByAgent: LaunchPreferences['hiddenModelsByAgent'],
): ProviderCapabilities {
  const hidden = hiddenModelsByAgent?.[hiddenModelsKeyFor(kind, mode)]
  // The mode is applied before the hidden models are removed. Whether any model would remain is
  // therefore judged by the models of this mode.
  return removeHiddenModelsUnlessEmpty(resolvePresentationCapabilities(capabilities, mode), hidden)
}

/** Returns the user's last settings for the agent, if there are any. */
export function resolveAgentStartConfig(
  agent: AgentStatus,
  mode: PresentationMode,
  {
    lastDraftConfig,
    providerConfigs = {},
    providerModelPreferences = {},
    hiddenModelsByAgent,
  }: LaunchPreferences,
): Partial<ThreadConfig> | undefined {
  const capabilities = launchCapabilities(agent, mode, hiddenModelsByAgent)
  return resolveAgentStartSelection(
    agent.kind,
    lastDraftConfig,
    providerConfigs,
    providerModelPreferences,
    capabilities,
  )
}

/**
 * Keeps permissions, mode and tools. A new field that depends on the model must be removed here
 * too: withAgent spreads the rest last, so the old model's value would override the new one's.
 */
export function stripModelSelection(config: Partial<ThreadConfig>): Partial<ThreadConfig> {
  const {
    model: _model,
    effort: _effort,
    fast: _fast,
    thinking: _thinking,
    contextSize: _size,
    selectionBinding: _binding,
    ...rest
  } = config
  return rest
}

/**
 * Returns explicit false values, because the result is spread over another agent's remembered
 * settings. If browserMcp is remembered as true but is missing from the current config, false
 * overrides it and the tool stays off.
 */
export function toolTogglesOf({ browserMcp, chromeMcp, crossagentMcp, computerUse }: Partial<ThreadConfig>) {
  return {
    browserMcp: browserMcp === true,
    chromeMcp: chromeMcp === true,
    crossagentMcp: crossagentMcp === true,
    computerUse: computerUse === true,
  }
}

function resolveModelSelection(
  capabilities: ProviderCapabilities,
  requested: Partial<ThreadConfig>,
): ThreadConfig {
  const model = resolveModelId(capabilities, requested.model)
  // A model of a family may have a fixed effort and speed. Default values would contradict them, so keep the
  // requested settings.
  if (model === requested.model && findModelFamily(capabilities, model))
    return toModelSelection({ ...requested, model }, capabilities)

  const effort = resolveEffort(capabilities, model, requested.effort)
  const sizes = capabilities.modelContextSizes?.[model] ?? []
  // With the sizes x and y, a request for y is kept and a request for z becomes x. If the model
  // lists no sizes, the request isn't considered and the agent's default applies.
  const contextSize =
    sizes.find((size) => size === requested.contextSize) ?? sizes[0] ?? capabilities.defaultContextSize
  // Fast mode and thinking are dropped without an error if the model doesn't offer them.
  return {
    model,
    ...(effort && { effort }),
    ...(contextSize && { contextSize }),
    ...(requested.fast && isFastAvailable(capabilities, model) && { fast: true }),
    ...(requested.thinking && isThinkingModel(capabilities, model) && { thinking: true }),
  }
}

function firstOffered(
  options: readonly CapabilityOption[],
  ...wishes: (string | undefined)[]
): string | undefined {
  // A missing wish matches no option and is skipped. The result is undefined only if there are no
  // options.
  return wishes.find((wish) => options.some(({ id }) => id === wish)) ?? options[0]?.id
}
