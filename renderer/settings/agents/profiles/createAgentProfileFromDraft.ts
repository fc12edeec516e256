import { type AgentProfile, agentProfileKind } from '../../../contracts/records/agents/agentProfile.ts'
import type { LocalModelRoute } from '../../../contracts/records/agents/agentProfileConfig.ts'
import { t } from '../../../frame/text/t.ts'
import type { AgentHostAdapter } from '../host/createAgentHostAdapter.ts'
import { createContextAliasOn } from '../ollama/createOllamaContextAlias.ts'
import { newProfileId } from './profileNames.ts'
import type { ProfileSupport } from './profileSupport.ts'

export type AgentProfileDraft = {
  displayName: string
  field?: string
  /** Set only for a profile that uses a local model. */
  route?: { endpoint: string; model: string; contextLength?: number | undefined } | undefined
}

type Creation = {
  support: ProfileSupport
  settingsHost: AgentHostAdapter
  agentInstances: Readonly<Record<string, AgentProfile>>
  draft: AgentProfileDraft
}

/** Creates a profile and returns its agent kind. Resolves after the host has stored the profile. */
export async function createAgentProfileFromDraft({
  support,
  settingsHost,
  agentInstances,
  draft,
}: Creation): Promise<string> {
  const displayName = draft.displayName.trim()
  const profile = { id: newProfileId(displayName, agentInstances), displayName }
  const field = draft.field?.trim() || (support.field?.placeholderFor?.(profile.id) ?? '')
  const local = support.addProfile?.local
  if (draft.route && !local) throw new Error(t('This harness has no local model route.'))
  const instance = await settingsHost.createProfile(
    draft.route && local
      ? local.createPayload(profile, await prepareLocalRouteDraft(settingsHost, draft.route))
      : support.createPayload({ ...profile, field }),
  )
  await support.onCreated?.({ instance, field, settingsHost })
  return agentProfileKind(instance)
}

async function prepareLocalRouteDraft(
  host: AgentHostAdapter,
  route: NonNullable<AgentProfileDraft['route']>,
): Promise<LocalModelRoute> {
  return withContextLength(
    host,
    { endpoint: route.endpoint.trim(), model: route.model.trim() },
    route.contextLength,
  )
}

/**
 * Returns the route to a profile's local model with another context length, for which Ollama creates a copy
 * of the model. Without a length, returns the route to the original model.
 */
export async function withContextLength(
  host: AgentHostAdapter,
  route: LocalModelRoute,
  contextLength: number | undefined,
): Promise<LocalModelRoute> {
  const { baseModel = route.model, contextLength: _former, ...rest } = route
  if (contextLength === undefined) return { ...rest, model: baseModel }
  return {
    ...rest,
    model: await createContextAliasOn(host, baseModel, contextLength),
    baseModel,
    contextLength,
  }
}
