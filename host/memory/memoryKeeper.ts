import {
  agentsAllowedToRead,
  hasSeveralProviders,
  readerOf,
} from '../../renderer/contracts/records/agents/agentsAllowedToRead.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { AgentRegistry } from '../agents/agentRegistry.ts'
import type { HostContext } from '../hostContext.ts'

/** The agent that maintains the memory, and its model. An empty model leaves the choice to the agent. */
export type MemoryKeeper = { kind: string; model: string; mayRead: (thread: Thread) => boolean }

/**
 * Chooses the agent that reads conversations and keeps notes about them. If the user has chosen one, it may
 * read all threads. With `auto`, a company's model must not read threads whose own model runs on the user's
 * machine, and a free service must not read the threads of other agents.
 */
export function chooseMemoryKeeper(
  { settings, catalog }: Pick<HostContext, 'settings' | 'catalog'>,
  agents: Pick<AgentRegistry, 'find' | 'report'>,
): MemoryKeeper | undefined {
  const { memory, disabledAgents } = settings.read()
  if (memory.dreamProvider !== 'auto')
    return { kind: memory.dreamProvider, model: memory.dreamModel, mayRead: () => true }
  const statuses = agents.report().windows
  const latestFirst = catalog
    .threads()
    .filter(({ lastTurnEndedAt }) => lastTurnEndedAt)
    .toSorted((a, b) => b.lastTurnEndedAt!.localeCompare(a.lastTurnEndedAt!))
  const [keeper] = statuses.flatMap(({ kind, installed, authState }) => {
    const isFit = installed && authState !== 'missing' && !disabledAgents.includes(kind)
    if (!isFit || !agents.find(kind)?.withoutTools) return []
    // An agent may offer models of several providers. Use the provider of its newest thread, because the user
    // already works with that one.
    const latest = latestFirst.find(({ agentKind }) => agentKind === kind)
    const allowed = agentsAllowedToRead(statuses, latest ? [readerOf(latest)] : [], disabledAgents)
    return allowed.filter((status) => status.kind === kind)
  })
  if (!keeper) return undefined
  const { kind, capabilities } = keeper
  // Name the model of an agent with several providers, because its own choice could be a free service.
  const isItsChoice = statuses.includes(keeper) && !hasSeveralProviders(keeper)
  const model = isItsChoice ? '' : (capabilities.models[0]?.id ?? '')
  return {
    kind,
    model,
    mayRead: (thread) =>
      agentsAllowedToRead(statuses, [readerOf(thread)], disabledAgents).some(
        (status) =>
          status.kind === kind &&
          (statuses.includes(status) || status.capabilities.models.some(({ id }) => id === model)),
      ),
  }
}
