import type { McpServerConfig } from '../../contracts/records/extensions/mcpServer.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import {
  createUserMcpServerSource,
  inTurnOnList,
  type McpServerSource,
  updateMcpServerInSource,
} from '../../extensions/mcp/mcpServerSource.ts'
import { loadProjectMcpServers, saveProjectMcpServers } from '../../extensions/mcp/projectMcpServers.ts'
import { readMcpServerLists, updatePairedMcpServer } from '../../extensions/mcp/useMcpServerLists.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'

export type McpServerToggle = {
  id: string
  name: string
  enabled: boolean
  /** Undefined if the user can't enable or disable the server here. */
  onToggle?: (isOn: boolean) => void
  /** Undefined for servers on other hosts. Users sign in to these on the settings page. */
  oauth?: { server: McpServerConfig; projectLocation?: ProjectLocation }
}

/**
 * Builds the switches for MCP servers. A switch changes the stored server of the app or of the project, so it
 * affects all threads and not just the current one.
 */
export function buildMcpServerToggles(input: {
  servers: readonly McpServerConfig[]
  projectServers: readonly { id: string }[]
  project: Pick<Project, 'id' | 'location' | 'remoteServerId'>
  editable: boolean
}): McpServerToggle[] {
  const { id: projectId, location: projectLocation, remoteServerId: hostId } = input.project
  const projectSource: McpServerSource = {
    servers: [],
    loadServers: () => loadProjectMcpServers(projectId),
    saveServers: (servers) => saveProjectMcpServers(projectId, servers),
  }
  return input.servers.map((server) => {
    const isOfProject = input.projectServers.some(({ id }) => id === server.id)
    const toggle = {
      id: `${isOfProject ? 'project' : 'user'}:${server.id}`,
      name: server.name,
      enabled: server.enabled,
    }
    if (!input.editable) return toggle

    async function write(enabled: boolean): Promise<void> {
      const update = (stored: McpServerConfig) => ({ ...stored, enabled })
      if (hostId && !isOfProject) await updatePairedMcpServer(hostId, server.id, update)
      else {
        const source = isOfProject ? projectSource : createUserMcpServerSource()
        await updateMcpServerInSource(source, server.id, update)
      }
      if (hostId) await readMcpServerLists(projectId, hostId)
    }
    const onToggle = (enabled: boolean) =>
      void inTurnOnList(isOfProject ? projectId : hostId, () => write(enabled)).catch(showFailure)
    if (hostId) return { ...toggle, onToggle }
    return { ...toggle, onToggle, oauth: isOfProject ? { server, projectLocation } : { server } }
  })
}
