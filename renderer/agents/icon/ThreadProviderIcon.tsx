/*
 * Looks up the thread's agent among the statuses of its host and project location, and hands the
 * reported icon and label to `AgentProviderIcon`.
 */
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useProject } from '../../state/selectors/records.ts'
import { useHostAgentDetecting, useHostAgentStatuses } from '../statuses/hostAgentStatuses.ts'
import { AgentProviderIcon } from './AgentProviderIcon.tsx'
import { type ProviderIconTone, threadIconTone } from './threadIconTone.ts'

/**
 * Without a `tone`, background activity isn't considered: an idle thread gets `active`.
 */
type Props = { thread: Thread; tone?: ProviderIconTone; className?: string }

/** The icon of a thread's agent, with the colour of the thread's status. */
export function ThreadProviderIcon({ thread, tone = threadIconTone(thread), className }: Props) {
  const location = useProject(thread.projectId)?.location
  const agent = useHostAgentStatuses(thread.remoteServerId, location).find(
    ({ kind }) => kind === thread.agentKind,
  )
  // Matters only while the agent has no status, so an icon already known stays during a new
  // detection.
  const isDetecting = useHostAgentDetecting(thread.remoteServerId, location)
  return (
    <AgentProviderIcon
      kind={thread.agentKind}
      tone={tone}
      pending={!agent && isDetecting}
      icon={agent?.icon}
      fallbackLabel={agent?.label}
      className={className}
    />
  )
}
