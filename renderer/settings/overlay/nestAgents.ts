import { normalizeProviderKind } from '../../contracts/records/agents/providerKind.ts'

/** Groups profiles under the agent that they run, if that agent is installed, too. */
export function nestAgents<Agent extends { kind: string }>(
  agents: readonly Agent[],
): { agent: Agent; children: Agent[] }[] {
  const kinds = new Set(agents.map(({ kind }) => kind))
  function parentOf({ kind }: Agent) {
    const base = normalizeProviderKind(kind)
    return base !== kind && kinds.has(base) ? base : undefined
  }
  return agents
    .filter((agent) => !parentOf(agent))
    .map((agent) => ({ agent, children: agents.filter((child) => parentOf(child) === agent.kind) }))
}

/** Shortens the name of a profile below its agent: "Codex (Work)" becomes "Work". */
export function labelUnderParent(label: string, parentLabel: string): string {
  if (!label.startsWith(parentLabel)) return label
  const [, afterSign, inBrackets] =
    /^\s*[·:–—-]\s+(.+)|^\s+\((.+)\)$/.exec(label.slice(parentLabel.length)) ?? []
  return afterSign ?? inBrackets ?? label
}
