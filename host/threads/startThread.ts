import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { ThreadStart } from '../../renderer/contracts/records/threads/threadInput.ts'
import { noteDeletedSessions } from '../sessionImport/deletedSessions.ts'
import { applyThreadCommand, requireThread, withHeldPermissions } from './threadCommands.ts'
import type { ThreadParts } from './threadParts.ts'

type Start = Omit<ThreadStart, 'initialSize' | 'projectLocation'>

/** Starts the agent of an existing thread. With `providerSwitch`, this may be another agent than before. */
export function startThread({ host, threads, followUps }: ThreadParts, given: Start): { threadId: string } {
  const before = requireThread(host, given.threadId)
  const isHandoff = given.providerSwitch !== undefined
  const asked = isHandoff || given.agentKind === before.agentKind ? given : withAgentOf(before, given)
  const isSameMode = (asked.presentationMode ?? before.presentationMode) === before.presentationMode
  // Permissions aren't carried over to another agent, where they mean something else.
  const isSameAgent = asked.agentKind === before.agentKind && isSameMode
  const start = isSameAgent ? withHeldPermissions(host, asked.threadId, asked) : asked
  const { threadId, agentKind, agentInstanceId, config, presentationMode } = start
  const publishThreadsChanged = () =>
    host.store.afterCommit(() => host.events.publish({ type: 'remote-threads-changed' }))
  if (requireThread(host, threadId).archived && (start.prompt || start.segments?.length)) {
    // Restore an archived thread that gets a message. It may have been archived while the message was being
    // sent, and an agent must not work where nobody sees it.
    applyThreadCommand(host, { kind: 'unarchive', threadId })
    publishThreadsChanged()
  }
  const former = requireThread(host, threadId)
  const { sessionRef, ...known } = former
  const { importedFrom } = known.config
  if (isHandoff) noteDeletedSessions(host.store, [former])
  const thread = {
    ...known,
    agentKind,
    // Keep `importedFrom`, because the config from the client lacks this field.
    config: { ...config, ...(importedFrom && { importedFrom }) },
    ...(agentInstanceId && { agentInstanceId }),
    ...(presentationMode && { presentationMode }),
    // Another agent can't resume the former one's session.
    ...(sessionRef && !isHandoff && { sessionRef }),
  }
  host.catalog.saveThread(thread)
  // Windows ignore status reports from any agent but the thread's current one, so announce the new agent
  // before it starts.
  if (isHandoff) {
    publishThreadsChanged()
    // Queued messages still have the settings of the former agent, whose models and permissions the new one
    // doesn't have.
    followUps.reconfigure(threadId, () => config)
  }
  threads.launch(thread, { ...start, isHandoff })
  return { threadId }
}

/**
 * Replaces the requested agent by the thread's present one. The device may not know yet that the user has switched
 * to another agent, and must not switch back.
 */
function withAgentOf(thread: Thread, asked: Start): Start {
  const { agentKind, agentInstanceId, config, presentationMode } = thread
  return { ...asked, agentKind, agentInstanceId, config, presentationMode }
}
