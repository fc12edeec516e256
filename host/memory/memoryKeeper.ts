import { agentsAllowedToRead, readerOf } from '../../renderer/contracts/records/agents/agentsAllowedToRead.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { AgentRegistry } from '../agents/agentRegistry.ts'
import type { HostContext } from '../hostContext.ts'

/** The agent that maintains the memory, and its model. An empty model leaves the choice to the agent. */
export type MemoryKeeper = { kind: string; model: string; mayRead: (thread: Thread) => boolean }

/**
 * Chooses the agent that reads conversations and keeps notes about them. If the user has chosen one, it may
 * read all threads. With `auto`, a company's model must not read threads whose own model runs on the user's
 * machine.
 */
export function chooseMemoryKeeper(
  { settings, catalog }: Pick<HostContext, 'settings' | 'catalog'>,
  agents: Pick<AgentRegistry, 'find' | 'report'>,
): MemoryKeeper | undefined {
  const { memory, disabledAgents } = settings.read()
  if (memory.dreamProvider !== 'auto')
    return { kind: memory.dreamProvider, model: memory.dreamModel, mayRead: () => true }
  const statuses = agents.report().windows
  const keeper = statuses.find(
    ({ kind, installed, authState }) =>
      installed &&
      authState !== 'missing' &&
      !disabledAgents.includes(kind) &&
      agents.find(kind)?.withoutTools,
  )
  if (!keeper) return undefined
  const { kind } = keeper
  // An agent may offer models of several providers. Use the provider of its newest thread, because the user
  // already works with that one.
  const [latest] = catalog
    .threads()
    .filter((thread) => thread.agentKind === kind && thread.lastTurnEndedAt)
    .toSorted((a, b) => b.lastTurnEndedAt!.localeCompare(a.lastTurnEndedAt!))
  const [narrowed = keeper] = latest ? agentsAllowedToRead([keeper], [readerOf(latest)]) : []
  const model = narrowed === keeper ? '' : (narrowed.capabilities.models[0]?.id ?? '')
  return {
    kind,
    model,
    mayRead: (thread) =>
      agentsAllowedToRead(statuses, [readerOf(thread)]).some(
        (status) =>
          status === keeper ||
          (status.kind === kind && status.capabilities.models.some(({ id }) => id === model)),
      ),
  }
}
