import {
  agentsAllowedToRead,
  hasSeveralProviders,
  modelOfUser,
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
  const [keeper] = statuses.flatMap((status) => {
    const { kind } = status
    if (!agents.find(kind)?.withoutTools) return []
    const latest = latestFirst.find(({ agentKind }) => agentKind === kind)
    const allowed = agentsAllowedToRead(statuses, latest ? [readerOf(latest)] : [], disabledAgents)
    const models = allowed.find((each) => each.kind === kind)?.capabilities.models
    if (!models) return []
    if (!hasSeveralProviders(status)) return { kind, model: '' }
    // Name the model, because the agent's own choice could be a free service. If the agent's newest thread must
    // stay on this machine, this is that thread's model.
    const model = models.find((each) => each === modelOfUser(status)) ?? models[0]!
    return { kind, model: model.id }
  })
  if (!keeper) return undefined
  const { kind, model } = keeper
  return {
    kind,
    model,
    mayRead: (thread) =>
      agentsAllowedToRead(statuses, [readerOf(thread)], disabledAgents).some(
        (each) => each.kind === kind && (!model || each.capabilities.models.some(({ id }) => id === model)),
      ),
  }
}
