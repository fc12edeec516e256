import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { AgentDefinition } from './agentTable.ts'

/**
 * Returns the id of the session to resume. Undefined if the project or the thread was moved after the session
 * began, and the agent would continue in the former folder.
 */
export function sessionToResume(
  { staysInFolder }: Pick<AgentDefinition, 'staysInFolder'>,
  { sessionRef }: Pick<Thread, 'sessionRef'>,
  cwd: string,
): string | undefined {
  const isElsewhere = staysInFolder && (sessionRef?.folder ?? cwd) !== cwd
  return isElsewhere ? undefined : sessionRef?.providerSessionId
}
