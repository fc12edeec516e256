import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { Session } from '../http/session.ts'
import { maskedEntries } from '../mcp/serverLists.ts'

/**
 * What read-only sessions get of a project. Everything else is left out, because it only matters to those who
 * start threads, and may contain secrets, as in the commands of setup scripts.
 */
const FOR_READERS = [
  'id',
  'name',
  'location',
  'workspaceId',
  'createdAt',
  'disabled',
  'icon',
  'searchSettings',
  'worktreeBaseBranch',
  'pinnedBranches',
  'ghAccount',
] as const satisfies (keyof Project)[]

/**
 * Returns the project as a session may see it. Even the arguments of MCP servers may contain secrets, so only
 * sessions that may change the servers get them.
 */
export function visibleProject(session: Session, project: Project): Project {
  if (!session.scopes.includes('session:operate')) {
    const known = FOR_READERS.filter((field) => project[field] !== undefined)
    return Object.fromEntries(known.map((field) => [field, project[field]])) as Project
  }
  if (!project.mcpServers) return project
  const { mcpServers, ...rest } = project
  return session.scopes.includes('projects:manage')
    ? { ...rest, mcpServers: maskedEntries(mcpServers) }
    : rest
}
