import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { Session } from '../http/session.ts'
import { maskedEntries } from '../mcp/serverLists.ts'

/** The arguments of MCP servers may hold secrets as well, so only those see them who may change them. */
export function visibleProject(session: Session, project: Project): Project {
  if (!project.mcpServers) return project
  const { mcpServers, ...rest } = project
  return session.scopes.includes('projects:manage')
    ? { ...rest, mcpServers: maskedEntries(mcpServers) }
    : rest
}
