import { maskMcpSecrets } from '../../contracts/records/extensions/mcpSecrets.ts'
import { type McpServerConfig, McpServerConfigSchema } from '../../contracts/records/extensions/mcpServer.ts'
import { hostAdapterForProjectId } from '../../remote/adapters/hostAdapterFor.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getProject } from '../../state/selectors/records.ts'

/* A project's servers may hold secrets, so hosts leave them out of their lists and tell them only when asked. */

export async function loadProjectMcpServers(projectId: string): Promise<McpServerConfig[]> {
  const host = hostAdapterForProjectId(projectId)
  const project = host
    ? await host.withClient((client) => client.projectSettings(host.hostId))
    : getProject(projectId)
  // One that can't be read fails the whole: written back without it, it would be lost.
  return McpServerConfigSchema.array().parse(project?.mcpServers ?? [])
}

export async function saveProjectMcpServers(projectId: string, mcpServers: McpServerConfig[]): Promise<void> {
  const host = hostAdapterForProjectId(projectId)
  await host?.runProjectCommand({ kind: 'update', projectId: host.hostId, patch: { mcpServers } })
  // This window stores its rows, and the host has the secrets.
  const shown = host ? mcpServers.map(maskMcpSecrets) : mcpServers
  useAppStore.getState().updateProjectMcpServers(projectId, shown)
}
