import type { ThreadStart } from '../../renderer/contracts/records/threads/threadInput.ts'
import { requireThread } from './threadCommands.ts'
import type { ThreadParts } from './threadParts.ts'

type Start = Omit<ThreadStart, 'initialSize' | 'projectLocation'>

/** Starts the agent of a thread that exists already; it may be another one than before. */
export function startThread({ host, threads }: ThreadParts, start: Start): { threadId: string } {
  const { threadId, agentKind, agentInstanceId, config, presentationMode, providerSwitch } = start
  const { sessionRef, ...known } = requireThread(host, threadId)
  const isHandoff = providerSwitch !== undefined || agentKind !== known.agentKind
  const thread = {
    ...known,
    agentKind,
    config,
    ...(agentInstanceId && { agentInstanceId }),
    ...(presentationMode && { presentationMode }),
    // Another agent can't go on with the session of the last one.
    ...(sessionRef && !isHandoff && { sessionRef }),
  }
  host.catalog.saveThread(thread)
  threads.launch(thread, { ...start, isHandoff })
  return { threadId }
}
