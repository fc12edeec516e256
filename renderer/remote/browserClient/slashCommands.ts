import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { SlashCommandReport } from '../../contracts/records/agents/agentStatusReport.ts'

/*
 * Slash commands are the largest part of a host's list of agents and rarely change, so this client requests
 * the list without them. The commands of an agent are loaded when the user works with it, and again whenever
 * the list was read anew.
 */

interface AgentLists {
  windows: AgentStatus[]
  wsl: AgentStatus[]
}
type SlashCommands = SlashCommandReport['commands']
type LoadCommands = (agentKind: string) => Promise<SlashCommandReport>

const LOADS_AT_ONCE = 3

/**
 * The slash commands of a host's agents, keyed by agent. This record is replaced whenever the host sends a
 * new list of agents, so that late answers to earlier requests are ignored.
 */
interface EndpointCommands {
  commands: Map<string, SlashCommands>
  loads: Map<string, Promise<void>>
}
const byEndpoint = new Map<string, EndpointCommands>()

/**
 * Adds slash commands to a new list of agents from the host, for all agents whose commands were requested
 * before.
 */
export async function refreshAgentSlashCommandCache<Lists extends AgentLists>(
  endpoint: string,
  statuses: Lists,
  load: LoadCommands,
): Promise<Lists> {
  const { commands, loads } = byEndpoint.get(endpoint) ?? {}
  // Include agents whose commands are still being loaded. The answers to these requests will be ignored,
  // because the list of agents is new, and nothing else would request the commands again.
  const wanted = [...new Set([...(commands?.keys() ?? []), ...(loads?.keys() ?? [])])]
  byEndpoint.delete(endpoint)
  const loadNext = async () => {
    for (let kind = wanted.shift(); kind !== undefined; kind = wanted.shift()) {
      const agent = [...statuses.windows, ...statuses.wsl].find(
        (each) => each.kind === kind && each.installed,
      )
      const known = agent?.capabilities.slashCommands
      if (!agent) continue
      // If this fails, the agent has no commands until they are requested again.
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

/** Adds the cached commands to the lists of agents. Returns the same lists if nothing changes. */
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
