/*
 * Derives the view of an agent for one presentation mode from its host-reported status. Sign-in
 * state and capabilities are narrowed to the mode first; then, if exactly one runtime variant can
 * be determined, its installation, sign-in and capability values replace those. Login fields are
 * handled as a group, stripped and then copied from a single source. Inputs are never mutated:
 * functions that remove fields work on a shallow copy.
 */
import type { AgentRuntimeVariant, AgentStatus, AuthState } from '../contracts/records/agents/agentStatus.ts'
import type { ProviderCapabilities } from '../contracts/records/agents/capabilities.ts'
import type { SessionRef } from '../contracts/records/threads/thread.ts'
import type { PresentationMode } from '../contracts/records/threads/threadConfig.ts'

/*
 * A host reports each agent once, together with the differences between its terminal and chat modes. These
 * functions return the status for one mode, or the same object if nothing differs.
 */

/**
 * Returns an agent's status in chat or terminal mode. `session` selects the runtime if several programs can
 * run the agent in this mode.
 */
export function resolveAgentStatusForPresentation(
  status: AgentStatus,
  mode: PresentationMode,
  session?: Pick<SessionRef, 'providerSessionId'>,
): AgentStatus {
  const withAuth = withoutNeedlessAdapter(withPresentationAuth(status, mode), mode)
  const capabilities = resolvePresentationCapabilities(status.capabilities, mode)
  const base = capabilities === withAuth.capabilities ? withAuth : { ...withAuth, capabilities }
  // Selection reads the original status, and undefined means that no single runtime could be
  // determined, so the values for the mode stand as they are.
  const variant = selectRuntimeVariant(status, mode, session)
  if (!variant) return base

  // The agent's own metadata is dropped here so that a variant without metadata doesn't inherit it
  // through the spread below.
  const { providerMetadata: _base, ...rest } = base
  // The entries for this mode are updated along with `authState`, so `presentationAuthState` gives
  // the same answer when it is asked about the result.
  const resolved: AgentStatus = {
    ...rest,
    installed: variant.installed,
    authState: variant.authState,
    presentationAuthStates: { ...status.presentationAuthStates, [mode]: variant.authState },
    presentationAuthUsesProviderLogin: {
      ...status.presentationAuthUsesProviderLogin,
      [mode]: variant.authUsesProviderLogin,
    },
    capabilities: variant.capabilities,
    ...(variant.providerMetadata && { providerMetadata: variant.providerMetadata }),
  }
  const signedOut = stripLoginFields(resolved)
  if (!variant.authUsesProviderLogin) return signedOut
  // Login fields come from one source, never a mixture. A variant that defines at least one
  // supplies them all; otherwise they come from the original `status`, because
  // `withPresentationAuth` may already have removed them from `base`.
  const definesLogin = loginFields.some((field) => variant[field] !== undefined)
  return copyLoginFields(definesLogin ? variant : status, signedOut)
}

/** In a terminal, an agent without its adapter isn't reported as incomplete, because only chats need it. */
function withoutNeedlessAdapter(status: AgentStatus, mode: PresentationMode): AgentStatus {
  if (mode !== 'terminal' || !status.requiredRegistryAgentId) return status
  const { requiredRegistryAgentId: _adapter, ...rest } = status
  return rest
}

export function selectRuntimeVariant(
  status: AgentStatus,
  mode: PresentationMode,
  session?: Pick<SessionRef, 'providerSessionId'>,
): AgentRuntimeVariant | undefined {
  const { runtimeVariants: variants, sessionRuntimeRouting: routing } = status
  if (!variants) return undefined
  // Without a session id or routing there is nothing to choose by, so a variant is returned only
  // if it is the sole one for the mode. With two chat variants the result is undefined.
  if (!session?.providerSessionId || !routing) {
    const ofMode = Object.values(variants).filter((variant) => variant.presentationMode === mode)
    return ofMode.length === 1 ? ofMode[0] : undefined
  }
  // The longest matching prefix wins, whatever the order of the entries. With prefixes "a-" and
  // "a-b-", the session "a-b-1" goes to the runtime of "a-b-". An empty prefix never matches,
  // since its length must exceed 0.
  let longest = ''
  let name = routing.fallbackRuntime
  for (const [prefix, runtime] of Object.entries(routing.prefixes)) {
    const isRunnable = variants[runtime]?.presentationMode === mode
    if (isRunnable && session.providerSessionId.startsWith(prefix) && prefix.length > longest.length) {
      longest = prefix
      name = runtime
    }
  }
  const variant = name === undefined ? undefined : variants[name]
  // Matches from the loop already have the right mode, but the fallback runtime hasn't been
  // checked until here.
  return variant?.presentationMode === mode ? variant : undefined
}

/**
 * Returns an agent's capabilities in chat or terminal mode. If the agent declares anything separately for
 * that mode, the general information about models isn't used, even to fill gaps.
 */
export function resolvePresentationCapabilities(
  capabilities: ProviderCapabilities,
  mode: PresentationMode,
): ProviderCapabilities {
  const declared = capabilities.presentationCapabilities?.[mode]
  if (!declared) return capabilities
  // The deletions below need this copy, or they would alter the capabilities object of the caller.
  const base = { ...capabilities }
  for (const field of declaredPerMode) delete base[field]
  return {
    ...base,
    ...declared,
    models: declared.models ?? [],
    efforts: declared.efforts ?? [],
    modelEfforts: declared.modelEfforts ?? {},
    modes: declared.modes ?? capabilities.modes,
    approvalPolicies: declared.approvalPolicies ?? capabilities.approvalPolicies,
    sandboxModes: declared.sandboxModes ?? capabilities.sandboxModes,
    supportsResume: declared.supportsResume ?? capabilities.supportsResume,
    supportsDirectInput: declared.supportsDirectInput ?? capabilities.supportsDirectInput,
    liveInputMode: declared.liveInputMode ?? capabilities.liveInputMode,
    presentationMode: declared.presentationMode ?? capabilities.presentationMode,
    settingDefs: declared.settingDefs ?? capabilities.settingDefs,
    presentationCapabilities: capabilities.presentationCapabilities,
  }
}

/**
 * Fields removed from the general capabilities before a mode's own are applied. A field missing
 * from this list, and not given a default in the result, would leak its general value into the
 * mode.
 */
const declaredPerMode = [
  'defaultEffort',
  'modelDefaultEfforts',
  'defaultHiddenModels',
  'contextSizes',
  'modelContextSizes',
  'defaultContextSize',
  'fastModels',
  'thinkingModels',
  'workflowModels',
  'workflowLabel',
  'subProviders',
  'modelSubProvider',
  'modelFamilies',
] as const satisfies (keyof ProviderCapabilities)[]

export function presentationAuthState(status: AgentStatus, mode: PresentationMode): AuthState {
  return status.presentationAuthStates?.[mode] ?? status.authState
}

/** Whether an installed agent can't be used because it isn't signed in. */
export function agentAuthMissing(status: AgentStatus): boolean {
  if (!status.installed) return false
  // Once a variant is installed, the variants decide alone: one authenticated variant is enough,
  // and every other state counts as not signed in. Without installed variants, only the state
  // 'missing' does.
  const installed = Object.values(status.runtimeVariants ?? {}).filter((variant) => variant.installed)
  return installed.length > 0
    ? installed.every(({ authState }) => authState !== 'authenticated')
    : status.authState === 'missing'
}

export function withPresentationAuth(status: AgentStatus, mode: PresentationMode): AgentStatus {
  const authState = presentationAuthState(status, mode)
  // Only an explicit false removes the login fields; an undefined entry keeps them.
  if (status.presentationAuthUsesProviderLogin?.[mode] === false) {
    return { ...stripLoginFields(status), authState }
  }
  return authState === status.authState ? status : { ...status, authState }
}

const loginFields = [
  'loginCommand',
  'loginCommandDisplay',
  'authMethods',
  'authLogoutSupported',
  'preferTerminalLogin',
] as const satisfies (keyof AgentStatus & keyof AgentRuntimeVariant)[]

export function stripLoginFields(status: AgentStatus): AgentStatus {
  if (!loginFields.some((field) => field in status)) return status
  const stripped = { ...status }
  for (const field of loginFields) delete stripped[field]
  return stripped
}

/**
 * Undefined fields are skipped so that they don't overwrite the target. Fields that the source
 * lacks stay as they are in the target, so strip it first to replace the whole group.
 */
export function copyLoginFields(source: AgentStatus | AgentRuntimeVariant, target: AgentStatus): AgentStatus {
  const defined = loginFields.filter((field) => source[field] !== undefined)
  return { ...target, ...Object.fromEntries(defined.map((field) => [field, source[field]])) }
}
