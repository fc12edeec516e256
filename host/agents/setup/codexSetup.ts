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
import { hasCodexOtherService } from './hasOtherService.ts'
import { resolveFromHome } from './homeFolder.ts'

export function codexSetup(chosen: Chosen): AgentSetup {
  const { homeDir, local } = chosen.profile ? parseCodexProfileConfig(chosen.profile.config) : {}
  const own = homeDir === undefined ? undefined : { path: resolveFromHome(homeDir) }
  const home = local ? { path: chosen.ownFolder, config: routeConfig(local) } : own
  const text = (key: string) => String(chosen.settings[key] || '') || undefined
  // Ignore the user's choice of OpenAI's models and efforts if Codex uses a local server, which lacks them.
  const openAiOnly = (key: string) => (local ? undefined : text(key))
  const settings = {
    model_context_window: local ? undefined : chosenContextTokens(chosen, CODEX_CONTEXT_WINDOWS),
    plan_mode_reasoning_effort: openAiOnly(CODEX_FURTHER_EFFORT_KEY),
    'agents.default_subagent_model': openAiOnly(CODEX_SUBAGENT_MODEL_KEY),
    'agents.default_subagent_reasoning_effort': openAiOnly(CODEX_SUBAGENT_EFFORT_KEY),
    'agents.max_concurrent_threads_per_session': parseMaxSubagents(text(CODEX_MAX_SUBAGENTS_KEY) ?? ''),
  }
  // Codex's adapter merges this into the user's own configuration.
  const config = JSON.stringify(settings)
  return {
    home,
    hasLocalModel: local !== undefined || hasCodexOtherService(home),
    env: { ...(home && { CODEX_HOME: home.path }), ...(config !== '{}' && { CODEX_CONFIG: config }) },
    // Don't quote the values, because the scripts that start Codex on Windows would garble the quotes. Codex
    // reads a bare word as text.
    interactiveArgs: Object.entries(settings).flatMap(([key, value]) =>
      value === undefined ? [] : ['-c', `${key}=${value}`],
    ),
    offer: (told) =>
      local
        ? offerOnly(told, local.model, local.baseModel)
        : offerContextWindows(told, chosen, CODEX_CONTEXT_WINDOWS),
  }
}

/**
 * The configuration for a local model. It must be in Codex's own file, because Codex asks for a sign-in
 * before it reads the settings of a session.
 */
const routeConfig = ({ endpoint, model, contextLength }: LocalModelRoute) => ({
  model,
  model_provider: 'local',
  model_context_window: contextLength,
  model_providers: { local: { name: 'Local', base_url: endpoint, wire_api: 'responses' } },
})
