import {
  parseCodexProfileConfig,
  type LocalModelRoute,
} from '../../../renderer/contracts/records/agents/agentProfileConfig.ts'
import {
  CODEX_FURTHER_EFFORT_KEY,
  CODEX_MAX_SUBAGENTS_KEY,
  CODEX_SUBAGENT_EFFORT_KEY,
  CODEX_SUBAGENT_MODEL_KEY,
  parseMaxSubagents,
} from '../../../renderer/contracts/records/agents/codexDefaults.ts'
import { CODEX_CONTEXT_WINDOWS } from '../../../renderer/contracts/records/agents/contextWindows.ts'
import {
  chosenContextTokens,
  offerContextWindows,
  offerOnly,
  type AgentSetup,
  type Chosen,
} from './agentSetup.ts'
import { resolveFromHome } from './homeFolder.ts'

export function codexSetup(chosen: Chosen): AgentSetup {
  const { homeDir, local } = chosen.profile ? parseCodexProfileConfig(chosen.profile.config) : {}
  const own = homeDir === undefined ? undefined : { path: resolveFromHome(homeDir) }
  const home = local ? { path: chosen.ownFolder, config: routeConfig(local) } : own
  const text = (key: string) => String(chosen.settings[key] || '') || undefined
  // A local server has neither the models nor the efforts of OpenAI.
  const openAiOnly = (key: string) => (local ? undefined : text(key))
  const settings = {
    model_context_window: local ? undefined : chosenContextTokens(chosen, CODEX_CONTEXT_WINDOWS),
    plan_mode_reasoning_effort: openAiOnly(CODEX_FURTHER_EFFORT_KEY),
    'agents.default_subagent_model': openAiOnly(CODEX_SUBAGENT_MODEL_KEY),
    'agents.default_subagent_reasoning_effort': openAiOnly(CODEX_SUBAGENT_EFFORT_KEY),
    'agents.max_concurrent_threads_per_session': parseMaxSubagents(text(CODEX_MAX_SUBAGENTS_KEY) ?? ''),
  }
  // Its adapter lays this over the user's own configuration.
  const config = JSON.stringify(settings)
  return {
    home,
    hasLocalModel: local !== undefined,
    env: { ...(home && { CODEX_HOME: home.path }), ...(config !== '{}' && { CODEX_CONFIG: config }) },
    // Without quotes, which Windows' scripts would garble: Codex takes a bare word for a text.
    interactiveArgs: Object.entries(settings).flatMap(([key, value]) =>
      value === undefined ? [] : ['-c', `${key}=${value}`],
    ),
    offer: (told) =>
      local
        ? offerOnly(told, local.model, local.baseModel)
        : offerContextWindows(told, chosen, CODEX_CONTEXT_WINDOWS),
  }
}

/** In its file, since it asks for a sign-in before it looks at what a session is told. */
const routeConfig = ({ endpoint, model, contextLength }: LocalModelRoute) => ({
  model,
  model_provider: 'local',
  model_context_window: contextLength,
  model_providers: { local: { name: 'Local', base_url: endpoint, wire_api: 'responses' } },
})
