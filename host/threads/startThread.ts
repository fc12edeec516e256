import type { ThreadStart } from '../../renderer/contracts/records/threads/threadInput.ts'
import { noteDeletedSessions } from '../sessionImport/deletedSessions.ts'
import { applyThreadCommand, requireThread, withHeldPermissions } from './threadCommands.ts'
import type { ThreadParts } from './threadParts.ts'

type Start = Omit<ThreadStart, 'initialSize' | 'projectLocation'>

/** Starts the agent of a thread that exists already; it may be another one than before. */
export function startThread({ host, threads, followUps }: ThreadParts, asked: Start): { threadId: string } {
  const before = requireThread(host, asked.threadId)
  const isSameMode = (asked.presentationMode ?? before.presentationMode) === before.presentationMode
  // Permissions of another agent mean something else.
  const isSameAgent = asked.agentKind === before.agentKind && isSameMode
  const start = isSameAgent ? withHeldPermissions(host, asked.threadId, asked) : asked
  const { threadId, agentKind, agentInstanceId, config, presentationMode, providerSwitch } = start
  const tellWindows = () =>
    host.store.afterCommit(() => host.events.publish({ type: 'remote-threads-changed' }))
  if (requireThread(host, threadId).archived && (start.prompt || start.segments?.length)) {
    // Archived while the message was on its way. An agent must not work where nobody sees it.
    applyThreadCommand(host, { kind: 'unarchive', threadId })
    tellWindows()
  }
  const former = requireThread(host, threadId)
  const { sessionRef, ...known } = former
  const { importedFrom } = known.config
  const isHandoff = providerSwitch !== undefined || agentKind !== known.agentKind
  if (isHandoff) noteDeletedSessions(host.store, [former])
  const thread = {
    ...known,
    agentKind,
    // Composers don't know where a thread came from.
    config: { ...config, ...(importedFrom && { importedFrom }) },
    ...(agentInstanceId && { agentInstanceId }),
    ...(presentationMode && { presentationMode }),
    // Another agent can't go on with the session of the last one.
    ...(sessionRef && !isHandoff && { sessionRef }),
  }
  host.catalog.saveThread(thread)
  // They take no reports about a thread from an agent that it doesn't have, as far as they know.
  if (isHandoff) {
    tellWindows()
    // What waits was written for the last one, whose models and permissions this one doesn't know.
    followUps.reconfigure(threadId, () => config)
  }
  threads.launch(thread, { ...start, isHandoff })
  return { threadId }
}
