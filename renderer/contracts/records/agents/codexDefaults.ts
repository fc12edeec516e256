/*
 * Keys of agent settings for Codex. Their values are strings, and an empty one leaves the choice to the
 * agent's own configuration.
 */

export const CODEX_SUBAGENT_MODEL_KEY = 'subagentModel'
export const CODEX_SUBAGENT_EFFORT_KEY = 'subagentEffort'
export const CODEX_MAX_SUBAGENTS_KEY = 'maxSubagents'
/** The key under which the reasoning effort for plan mode is stored. */
export const CODEX_FURTHER_EFFORT_KEY = 'planEffort'
export const CODEX_AGENT_DEFAULT_KEYS = [
  CODEX_SUBAGENT_MODEL_KEY,
  CODEX_SUBAGENT_EFFORT_KEY,
  CODEX_MAX_SUBAGENTS_KEY,
  CODEX_FURTHER_EFFORT_KEY,
] as const

/*
 * Keys under which `getAgentConfigDefaults` returns the values that sub-agents inherit. The app has no
 * settings with these keys.
 */
export const CODEX_PARENT_MODEL_KEY = 'parentModel'
export const CODEX_PARENT_EFFORT_KEY = 'parentEffort'

export const CODEX_MAX_SUBAGENTS_LIMIT = 64

export function parseMaxSubagents(text: string): number | undefined {
  const count = /^\d+$/.test(text) ? Number(text) : 0
  return count >= 1 && count <= CODEX_MAX_SUBAGENTS_LIMIT ? count : undefined
}
