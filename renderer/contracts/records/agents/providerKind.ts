/** The agents that we know by name. Others come from a public registry and share one kind. */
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

/** Kinds under which stored data may still name an agent. */
const formerKinds: ReadonlyMap<string, ProviderKind> = new Map([
  ['acp-generic:antigravity-acp', 'antigravity'],
  ['opencode2', 'opencode'],
])

/**
 * The kind by which everything about an agent is looked up. A profile (`codex:work`) gives the kind it runs, a
 * registry agent (`acp-generic:goose`) the shared kind. What follows the result and one colon is the profile's or
 * agent's own id.
 */
export function normalizeProviderKind(kind: string): string {
  return formerKinds.get(kind) ?? kind.slice(0, (kind + ':').indexOf(':'))
}

/** Registry agents without a module of their own: one icon for all, told apart by a letter. */
export function isGenericAgentKind(kind: string): boolean {
  return normalizeProviderKind(kind) === REGISTRY_AGENT_KIND
}

/** Registries mark agents by their protocol, which says nothing to a reader. May leave nothing. */
export function genericAgentDisplayName(label: string, kind: string): string {
  const name = label.trim().replace(/\s*\(?\bACP\)?$/i, '')
  return name === kind ? '' : name
}
