import { getModelControlOptions, resolveEffort, resolveModelId } from '../modelOptions.ts'
import { normalizeProviderModelId } from '../providerManifest.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { carefulPolicy, type ProviderCapabilities } from '../../contracts/records/agents/capabilities.ts'
import type { ConversationMode } from '../../contracts/records/threads/threadConfig.ts'

/* Most of these functions take a requested value and return one that the agent accepts. */

export function resolveModelForAgent({ kind, capabilities }: AgentStatus, model = ''): string {
  return resolveModelId(capabilities, normalizeProviderModelId(kind, model, capabilities.models))
}

export function resolveEffortForModel({ capabilities }: AgentStatus, model: string, effort?: string): string {
  return resolveEffort(capabilities, model, effort)
}

export function resolveContextSize(
  { capabilities }: AgentStatus,
  model: string,
  contextSize?: string,
): string | undefined {
  const sizes = capabilities.modelContextSizes?.[model]
  if (!sizes) return capabilities.defaultContextSize
  return contextSize && sizes.includes(contextSize) ? contextSize : sizes[0]
}

export function isFastAvailable(capabilities: ProviderCapabilities, model: string): boolean {
  return getModelControlOptions(capabilities, model).fast.available
}

export function resolveFastForModel(
  { capabilities }: AgentStatus,
  model: string,
  requested?: boolean,
): boolean {
  return requested === true && isFastAvailable(capabilities, model)
}

export function resolveThinking({ capabilities }: AgentStatus, model: string, requested?: boolean): boolean {
  return requested === true && isThinkingModel(capabilities, model)
}

export function isThinkingModel(capabilities: ProviderCapabilities, model: string): boolean {
  return capabilities.thinkingModels?.includes(model) ?? false
}

export function resolveAgentMode({ capabilities }: AgentStatus, mode?: ConversationMode): ConversationMode {
  const { modes } = capabilities
  return mode && modes.includes(mode) ? mode : (modes[0] ?? 'agent')
}

/**
 * Replaces an unknown policy with the agent's default, because an agent must never run with a policy that it
 * doesn't know. Only `read-only` is always kept.
 */
export function resolveApprovalPolicy({ capabilities }: AgentStatus, policy?: string): string {
  const { approvalPolicies, defaultApprovalPolicy, bypassPermissions } = capabilities
  if (policy === 'read-only') return policy
  if (approvalPolicies.length === 0) {
    const isKnown = policy === defaultApprovalPolicy || policy === bypassPermissions?.approvalPolicy
    return policy && isKnown ? policy : ''
  }
  const ids = approvalPolicies.map(({ id }) => id)
  const wanted = [policy, defaultApprovalPolicy, carefulPolicy(capabilities)].find(
    (id) => id && ids.includes(id),
  )
  return wanted ?? ids[0] ?? ''
}

/** Returns an empty string for an unknown mode, which lets the agent decide. */
export function resolveSandboxMode({ capabilities }: AgentStatus, mode?: string): string {
  const { sandboxModes, defaultSandboxMode, bypassPermissions } = capabilities
  if (sandboxModes.length === 0) {
    const isKnown = mode === defaultSandboxMode || mode === bypassPermissions?.sandboxMode
    return mode && isKnown ? mode : ''
  }
  const ids = sandboxModes.map(({ id }) => id)
  if (mode) return ids.includes(mode) ? mode : ''
  return defaultSandboxMode && ids.includes(defaultSandboxMode) ? defaultSandboxMode : (ids[0] ?? '')
}
