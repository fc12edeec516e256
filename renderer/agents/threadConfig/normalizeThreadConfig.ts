import { findModelFamily } from '../modelFamilies.ts'
import { canonicalModelId, parseModelVariantId } from '../modelVariantId.ts'
import { getProviderConfigResolver } from '../providerConfigResolvers.ts'
import { isFastDefaultEnabled, normalizeProviderModelConfig } from '../providerManifest.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { normalizeProviderKind } from '../../contracts/records/agents/providerKind.ts'
import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import {
  isFastAvailable,
  isThinkingModel,
  resolveAgentMode,
  resolveApprovalPolicy,
  resolveContextSize,
  resolveEffortForModel,
  resolveFastForModel,
  resolveModelForAgent,
  resolveSandboxMode,
  resolveThinking,
} from './threadConfigFields.ts'

/**
 * Returns a configuration that the agent accepts, as close as possible to the requested one. Only contains
 * the fields that depend on the agent, so callers must keep all others themselves.
 */
export function normalizeThreadConfig(agent: AgentStatus, requested?: Partial<ThreadConfig>): ThreadConfig {
  const { kind, capabilities } = agent
  const request = adaptRequest(agent, requested ?? {})
  const model = resolveModelForAgent(agent, request.model)
  const family = findModelFamily(capabilities, request.model ?? '')
  const bindsFast = family?.bindings.fast === 'model'
  const fastDefault = () => resolveFastForModel(agent, model, isFastDefaultEnabled(kind))
  const declaresFast = capabilities.fastModels !== undefined || capabilities.fastDisabledReason !== undefined
  const hasFast = isFastAvailable(capabilities, model)

  const values = family
    ? {
        effort:
          request.effort ??
          (family.bindings.effort === 'model' ? '' : resolveEffortForModel(agent, model, undefined)),
        contextSize: request.contextSize ?? resolveContextSize(agent, model),
        fast: bindsFast
          ? (request.fast ?? false)
          : declaresFast && !hasFast
            ? false
            : (request.fast ?? fastDefault()),
        thinking: request.thinking ?? resolveThinking(agent, model, true),
      }
    : {
        effort: resolveEffortForModel(agent, model, request.effort),
        contextSize: resolveContextSize(agent, model, request.contextSize),
        fast: request.fast === undefined ? fastDefault() : resolveFastForModel(agent, model, request.fast),
        thinking: resolveThinking(agent, model, request.thinking ?? true),
      }
  const approvalsReviewer = request.approvalsReviewer ?? capabilities.defaultApprovalsReviewer
  const keeps = (field: 'contextSize' | 'fast' | 'thinking') => family && request[field] !== undefined
  return {
    model,
    effort: values.effort,
    ...((values.contextSize || keeps('contextSize')) && { contextSize: values.contextSize }),
    ...((hasFast || bindsFast || keeps('fast')) && { fast: values.fast }),
    ...((isThinkingModel(capabilities, model) || keeps('thinking')) && { thinking: values.thinking }),
    mode: resolveAgentMode(agent, request.mode),
    approvalPolicy: resolveApprovalPolicy(agent, request.approvalPolicy),
    ...(approvalsReviewer && { approvalsReviewer }),
    sandboxMode: resolveSandboxMode(agent, request.sandboxMode),
    ...(request.selectionBinding && { selectionBinding: request.selectionBinding }),
  }
}

/** Replaces the names of the requested model and settings by the ones that the agent uses. */
function adaptRequest(agent: AgentStatus, requested: Partial<ThreadConfig>): Partial<ThreadConfig> {
  const { kind, capabilities } = agent
  const request = normalizeProviderModelConfig(
    kind,
    migrateCursorVariantModel(agent, requested),
    capabilities.models,
  )
  const patch = getProviderConfigResolver(kind)?.({
    capabilities,
    config: { ...request, model: request.model ?? '' },
    presentationMode: capabilities.presentationMode,
  })
  return patch?.approvalPolicy ? { ...request, approvalPolicy: patch.approvalPolicy } : request
}

/** Converts an old model id of Cursor, which used to list each combination of options as a separate model. */
function migrateCursorVariantModel(
  { kind, capabilities }: AgentStatus,
  request: Partial<ThreadConfig>,
): Partial<ThreadConfig> {
  const isListed = (model: string) => capabilities.models.some(({ id }) => id === model)
  if (normalizeProviderKind(kind) !== 'cursor' || !request.model || isListed(request.model)) return request
  const variant = parseModelVariantId(request.model)
  const model = canonicalModelId(variant.baseId)
  if (!isListed(model)) return request
  const effort = request.effort || variant.effort
  const contextSize = request.contextSize || variant.contextSize
  return {
    ...request,
    model,
    ...(effort && { effort }),
    ...(contextSize && { contextSize }),
    fast: request.fast ?? variant.fast,
    thinking: request.thinking ?? variant.thinking,
  }
}
