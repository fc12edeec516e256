/** The agents that the app supports by name. All others come from a public registry and share one kind. */
export const PROVIDER_KINDS = [
  'antigravity',
  'claude',
  'codex',
  'commandcode',
  'copilot',
  'cursor',
  'deepseek',
  'devin',
  'factory',
  'fx',
  'gemini',
  'grok',
  'kimi',
  'muse',
  'opencode',
  'pi',
  'qoder',
  'qwen',
] as const
export type ProviderKind = (typeof PROVIDER_KINDS)[number]

const REGISTRY_AGENT_KIND = 'acp-generic'

/** Maps former agent kinds, which stored data may still contain, to the current ones. */
const formerKinds: ReadonlyMap<string, ProviderKind> = new Map([
  ['acp-generic:antigravity-acp', 'antigravity'],
  ['opencode2', 'opencode'],
])

/**
 * Returns the kind under which everything about an agent is looked up. For a profile (`codex:work`), that is
 * the agent it runs; for a registry agent (`acp-generic:goose`), the shared kind. The rest after the colon is
 * the id of the profile or agent.
 */
export function normalizeProviderKind(kind: string): string {
  return formerKinds.get(kind) ?? kind.slice(0, (kind + ':').indexOf(':'))
}

/**
 * Whether this is a registry agent that the app doesn't support by name. They all share one icon, with a
 * letter to tell them apart.
 */
export function isGenericAgentKind(kind: string): boolean {
  return normalizeProviderKind(kind) === REGISTRY_AGENT_KIND
}

/**
 * Removes "ACP" from a label. Registries add this name of the protocol, but it means nothing to users.
 * Returns an empty text if only the kind is left.
 */
export function genericAgentDisplayName(label: string, kind: string): string {
  const name = label.trim().replace(/\s*\(?\bACP\)?$/i, '')
  return name === kind ? '' : name
}
