import { agentLabel } from '../../agents/agentLabel.ts'
import { useThread } from '../../state/selectors/records.ts'
import { useAgentOfKind } from './useAgentOfKind.ts'

/**
 * A heading that only screen readers announce, so that their users can jump from turn to turn. The name is a
 * label instead of text, because text would be copied and found by searches together with the messages.
 */
export const SpeakerHeading = ({ name }: { name: string }) => (
  <div role="heading" aria-level={3} aria-label={name} className="sr-only" />
)

export function AgentHeading({ threadId }: { threadId: string }) {
  const thread = useThread(threadId)
  const agentOf = useAgentOfKind(thread)
  return thread && <SpeakerHeading name={agentLabel(thread.agentKind, (kind) => agentOf(kind)?.label)} />
}
