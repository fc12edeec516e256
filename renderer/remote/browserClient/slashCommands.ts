import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { SlashCommandReport } from '../../contracts/records/agents/agentStatusReport.ts'

/*
 * Slash commands are the largest part of what hosts tell about agents, and change seldom. So hosts are asked for agents
 * without them. Those of an agent that somebody works with are asked for once, and again after each report of agents.
 */

interface AgentLists {
  windows: AgentStatus[]
  wsl: AgentStatus[]
}
type SlashCommands = SlashCommandReport['commands']
type LoadCommands = (agentKind: string) => Promise<SlashCommandReport>

const LOADS_AT_ONCE = 3

/** What one host answered, by agent kind. Each of its reports begins with a new record, so late answers go nowhere. */
interface EndpointCommands {
  commands: Map<string, SlashCommands>
  loads: Map<string, Promise<void>>
}
const byEndpoint = new Map<string, EndpointCommands>()

/** Fills a new report with the commands of the agents that were asked for before. */
export async function refreshAgentSlashCommandCache<Lists extends AgentLists>(
  endpoint: string,
  statuses: Lists,
  load: LoadCommands,
): Promise<Lists> {
  const { commands, loads } = byEndpoint.get(endpoint) ?? {}
  // Answers that are on their way belong to the old report, and nobody would ask for them again.
  const wanted = [...new Set([...(commands?.keys() ?? []), ...(loads?.keys() ?? [])])]
  byEndpoint.delete(endpoint)
  const loadNext = async () => {
    for (let kind = wanted.shift(); kind !== undefined; kind = wanted.shift()) {
      const agent = [...statuses.windows, ...statuses.wsl].find(
        (each) => each.kind === kind && each.installed,
      )
      const known = agent?.capabilities.slashCommands
      if (!agent) continue
      // The agent has no commands until somebody asks again.
      await loadCommands(endpoint, kind, known ? async () => ({ commands: known }) : load).catch(
        () => undefined,
      )
    }
  }
  await Promise.all(Array.from({ length: LOADS_AT_ONCE }, loadNext))
  return withCachedCommands(endpoint, statuses)
}

export function loadCommands(endpoint: string, agentKind: string, load: LoadCommands): Promise<void> {
  const known = byEndpoint.get(endpoint) ?? { commands: new Map(), loads: new Map() }
  byEndpoint.set(endpoint, known)
  const running = known.loads.get(agentKind)
  if (running) return running
  const loading = load(agentKind)
    .then(({ commands }) => void known.commands.set(agentKind, commands))
    .finally(() => known.loads.delete(agentKind))
  known.loads.set(agentKind, loading)
  return loading
}

/** The same lists when there is nothing to fill in. */
export function withCachedCommands<Lists extends AgentLists>(endpoint: string, statuses: Lists): Lists {
  const cached = byEndpoint.get(endpoint)?.commands
  if (!cached?.size) return statuses
  let hasChanged = false
  const fill = (agent: AgentStatus): AgentStatus => {
    const slashCommands = agent.installed ? cached.get(agent.kind) : undefined
    if (!slashCommands || slashCommands === agent.capabilities.slashCommands) return agent
    hasChanged = true
    return { ...agent, capabilities: { ...agent.capabilities, slashCommands } }
  }
  const filled = { ...statuses, windows: statuses.windows.map(fill), wsl: statuses.wsl.map(fill) }
  return hasChanged ? filled : statuses
}
