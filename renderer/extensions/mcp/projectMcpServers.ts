import { maskMcpSecrets } from '../../contracts/records/extensions/mcpSecrets.ts'
import { type McpServerConfig, McpServerConfigSchema } from '../../contracts/records/extensions/mcpServer.ts'
import { hostAdapterForProjectId } from '../../remote/adapters/hostAdapterFor.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getProject } from '../../state/selectors/records.ts'

/*
 * Loads and saves the MCP servers of a project. This window's copy of a paired host's list may be missing or
 * old, so the host is asked for it.
 */

export async function loadProjectMcpServers(projectId: string): Promise<McpServerConfig[]> {
  const host = hostAdapterForProjectId(projectId)
  const project = host
    ? await host.withClient((client) => client.projectSettings(host.hostId))
    : getProject(projectId)
  // An invalid server must fail the whole request. If it were skipped, the next save would delete it.
  return McpServerConfigSchema.array().parse(project?.mcpServers ?? [])
}

export async function saveProjectMcpServers(projectId: string, mcpServers: McpServerConfig[]): Promise<void> {
  const host = hostAdapterForProjectId(projectId)
  await host?.runProjectCommand({ kind: 'update', projectId: host.hostId, patch: { mcpServers } })
  // This window stores only a copy of a paired host's project. The copy must not contain the secrets, so mask
  // them.
  const shown = host ? mcpServers.map(maskMcpSecrets) : mcpServers
  useAppStore.getState().updateProjectMcpServers(projectId, shown)
}
