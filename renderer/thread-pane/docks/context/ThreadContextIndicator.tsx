import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { ContextUsageIndicator } from './ContextUsageIndicator.tsx'
import { useContextUsageSummary } from './useContextUsageSummary.ts'

type Props = { thread: Thread; agentStatus: AgentStatus | undefined; isOpen: boolean; onToggle: () => void }

/**
 * A separate component, because the context usage changes while an answer streams, and the editor must not
 * re-render with it.
 */
export function ThreadContextIndicator({ thread, agentStatus, ...toggle }: Props) {
  const summary = useContextUsageSummary(thread, agentStatus)
  return summary && <ContextUsageIndicator summary={summary} {...toggle} />
}
