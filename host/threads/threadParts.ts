import type { AgentRegistry } from '../agents/agentRegistry.ts'
import type { Histories } from '../history/histories.ts'
import type { HostContext } from '../hostContext.ts'
import type { SessionFinder } from '../sessionImport/sessionFinder.ts'
import type { FirstMessages } from './firstMessages.ts'
import type { FollowUps } from './followUps.ts'
import type { TerminalThreads } from './terminalThreads.ts'
import type { ThreadFeed } from './threadFeed.ts'
import type { ThreadSupervisor } from './threadSupervisor.ts'

/** What the conversations of a host are made of, for those who serve them. */
export type ThreadParts = {
  host: HostContext
  agents: AgentRegistry
  histories: Histories
  feed: ThreadFeed
  followUps: FollowUps
  sessionFinder: SessionFinder
  threads: ThreadSupervisor & TerminalThreads & FirstMessages
}
