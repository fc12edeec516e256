import type { AgentRegistry } from '../agents/agentRegistry.ts'
import type { Histories } from '../history/histories.ts'
import type { HostContext } from '../hostContext.ts'
import type { FollowUps } from './followUps.ts'
import type { ThreadFeed } from './threadFeed.ts'
import type { ThreadSupervisor } from './threadSupervisor.ts'
import type { TerminalThreads } from './terminalThreads.ts'

/** What the conversations of a host are made of, for those who serve them. */
export type ThreadParts = {
  host: HostContext
  agents: AgentRegistry
  histories: Histories
  feed: ThreadFeed
  followUps: FollowUps
  threads: ThreadSupervisor & TerminalThreads
}
