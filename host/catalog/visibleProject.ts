import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { Session } from '../http/session.ts'

/** The arguments, variables and headers of MCP servers hold secrets, which only those see who may change them. */
export function visibleProject(session: Session, project: Project): Project {
  if (session.scopes.includes('projects:manage')) return project
  const { mcpServers: _secret, ...rest } = project
  return rest
}
