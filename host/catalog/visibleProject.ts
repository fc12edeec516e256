import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { Session } from '../http/session.ts'
import { maskedEntries } from '../mcp/serverLists.ts'

/**
 * Returns the project as a session may see it. Even the arguments of MCP servers may contain secrets, so only
 * sessions that may change the servers get them.
 */
export function visibleProject(session: Session, project: Project): Project {
  if (!project.mcpServers) return project
  const { mcpServers, ...rest } = project
  return session.scopes.includes('projects:manage')
    ? { ...rest, mcpServers: maskedEntries(mcpServers) }
    : rest
}
