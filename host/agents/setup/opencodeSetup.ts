import { parseOpencodeProfileConfig } from '../../../renderer/contracts/records/agents/agentProfileConfig.ts'
import type { AgentDefinition } from '../agentTable.ts'
import { offerOnly, type AgentSetup, type Chosen } from './agentSetup.ts'

const ANSWER_TOKENS = 8192

export function opencodeSetup({ profile }: Chosen, { withoutTools }: AgentDefinition): AgentSetup {
  const route = profile && parseOpencodeProfileConfig(profile.config)
  if (route?.connection !== 'local') return {}
  const { endpoint, model, baseModel, contextLength: context } = route
  const id = `local/${model}`
  const limit = context && { limit: { context, output: Math.min(ANSWER_TOKENS, Math.floor(context / 4)) } }
  const local = {
    npm: '@ai-sdk/openai-compatible',
    options: { baseURL: endpoint },
    models: { [model]: { ...limit } },
  }
  // `small_model` writes titles and summaries, which must stay on this machine too.
  const config = { model: id, small_model: id, enabled_providers: ['local'], provider: { local } }
  const forErrands = JSON.parse(withoutTools?.env?.OPENCODE_CONFIG_CONTENT ?? '{}') as object
  return {
    hasLocalModel: true,
    env: { OPENCODE_CONFIG_CONTENT: JSON.stringify(config) },
    withoutTools: {
      ...withoutTools,
      env: { OPENCODE_CONFIG_CONTENT: JSON.stringify({ ...config, ...forErrands }) },
    },
    offer: (told) => offerOnly(told, id, baseModel ?? model),
  }
}
