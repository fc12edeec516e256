import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { ContextUsageIndicator } from './ContextUsageIndicator.tsx'
import { useContextUsageSummary } from './useContextUsageSummary.ts'

type Props = { thread: Thread; agentStatus: AgentStatus | undefined; isOpen: boolean; onToggle: () => void }

/** Reads the usage itself: it changes while an answer streams, and the editor beside it must not redraw. */
export function ThreadContextIndicator({ thread, agentStatus, ...toggle }: Props) {
  const summary = useContextUsageSummary(thread, agentStatus)
  return summary && <ContextUsageIndicator summary={summary} {...toggle} />
}
