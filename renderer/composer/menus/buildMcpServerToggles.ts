import type { McpServerConfig } from '../../contracts/records/extensions/mcpServer.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import {
  createUserMcpServerSource,
  inTurnOnList,
  type McpServerSource,
  updateMcpServerInSource,
} from '../../extensions/mcp/mcpServerSource.ts'
import { loadProjectMcpServers, saveProjectMcpServers } from '../../extensions/mcp/projectMcpServers.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'

export type McpServerToggle = {
  id: string
  name: string
  enabled: boolean
  /** Both only where the list can be edited. */
  onToggle?: (isOn: boolean) => void
  oauth?: { server: McpServerConfig; projectLocation?: ProjectLocation }
}

/** A switch changes the server itself, in the list it comes from. */
export function buildMcpServerToggles(input: {
  servers: readonly McpServerConfig[]
  projectServers: readonly { id: string }[]
  projectId: string
  projectLocation: ProjectLocation
  editable: boolean
}): McpServerToggle[] {
  const { projectId, projectLocation } = input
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

    function onToggle(enabled: boolean): void {
      const source = isOfProject ? projectSource : createUserMcpServerSource()
      const write = () => updateMcpServerInSource(source, server.id, (stored) => ({ ...stored, enabled }))
      inTurnOnList(isOfProject ? projectId : undefined, write).catch(showFailure)
    }
    return { ...toggle, onToggle, oauth: isOfProject ? { server, projectLocation } : { server } }
  })
}
