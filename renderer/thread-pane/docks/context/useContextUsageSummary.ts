/*
 * Connects the stored usage of a thread to the summary that the context views show.
 */
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { type ContextUsageSummary, contextUsageSummary } from './contextUsageSummary.ts'

/** Undefined until the agent has reported its usage. */
export function useContextUsageSummary(
  thread: Thread,
  agentStatus: AgentStatus | undefined,
): ContextUsageSummary | undefined {
  // Selects only this thread's entry, so that usage reported for other threads doesn't cause a
  // re-render.
  const reportedUsage = useAppStore((state) => state.runtimeContextByThread[thread.id])
  return reportedUsage && contextUsageSummary({ thread, agentStatus, reportedUsage })
}
