import { isSameData } from '../../renderer/contracts/helpers/isSameData.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { AgentDefinition } from '../agents/agentTable.ts'
import { placeIn } from './agentChoices.ts'
import type { LiveThreadParts } from './liveThread.ts'
import type { ThreadSession } from './threadSession.ts'

type Parts = Pick<LiveThreadParts, 'host' | 'agents' | 'starter'>

/**
 * Whether the agent was started in another folder, or with other keys or options than this message needs. If
 * the agent was removed, the restart fails and says why.
 */
export function changedSetUp(
  { host, agents }: Parts,
  thread: Thread,
  session: ThreadSession,
  config: Thread['config'],
): boolean {
  const definition = agents.find(thread.agentKind, config)
  if (!definition) return !agents.isKnown(thread.agentKind)
  const project = host.catalog.project(thread.projectId)
  if (project && locationHostPath(placeIn(project, thread)) !== session.cwd) return true
  return !isSameData(setUpOf(definition), setUpOf(session.definition))
}

/**
 * Whether accounts or MCP servers have changed since the agent's start. While the key store is locked, changed
 * servers can't be detected.
 */
export function hasChangedServersOrAccount(
  { host, agents, starter }: Parts,
  { agentKind, projectId }: Thread,
  { definition, userMcpServers }: ThreadSession,
  config: Thread['config'],
): boolean {
  const now = agents.find(agentKind, config)
  if (!now) return false
  return (
    now.signIns !== definition.signIns ||
    (host.secrets.isReadable() && starter.offerMcpServers(projectId, config).key !== userMcpServers.key)
  )
}

/**
 * The parts of a definition that need a restart when they change. The path of the program is left out, so
 * that an agent keeps running when a newer version is installed.
 */
const setUpOf = ({ args, env = {}, secretEnv = {}, home, sessionMeta }: AgentDefinition) => ({
  args,
  env,
  secretEnv,
  home,
  sessionMeta,
})
