import { agentLabel } from '../../agents/agentLabel.ts'
import { useThread } from '../../state/selectors/records.ts'
import { useAgentOfKind } from './useAgentOfKind.ts'

/**
 * Lets screen readers jump from turn to turn. It has no text, which would be copied and found along with the
 * messages.
 */
export const SpeakerHeading = ({ name }: { name: string }) => (
  <div role="heading" aria-level={3} aria-label={name} className="sr-only" />
)

export function AgentHeading({ threadId }: { threadId: string }) {
  const thread = useThread(threadId)
  const agentOf = useAgentOfKind(thread)
  return thread && <SpeakerHeading name={agentLabel(thread.agentKind, (kind) => agentOf(kind)?.label)} />
}
