import { useShallow } from 'zustand/react/shallow'
import { type McpServerConfig, McpServerConfigSchema } from '../../contracts/records/extensions/mcpServer.ts'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { useAppStore } from '../../state/app/store.ts'
import { createUserMcpServerSource, type McpProjectSource, type McpServerSource } from './mcpServerSource.ts'
import { loadProjectMcpServers, saveProjectMcpServers } from './projectMcpServers.ts'

/** Returns the MCP servers that the user has added for all projects on this window's host. */
export function useUserMcpSource(): McpServerSource {
  const servers = useSharedSettingsStore((settings) => settings.mcpServers)
  return { ...createUserMcpServerSource(), servers }
}

export function projectMcpSource(project: Project): McpProjectSource {
  return {
    project,
    servers: readServers(project),
    loadServers: () => loadProjectMcpServers(project.id),
    saveServers: (servers) => saveProjectMcpServers(project.id, servers),
  }
}

/** Returns the projects on one machine to which MCP servers can be added. */
export function useMcpProjects(remoteServerId: string | undefined): Project[] {
  return useAppStore(
    useShallow(({ projects }) =>
      projects.filter(
        (project) =>
          project.remoteServerId === remoteServerId && !isHomeProject(project) && !project.disabled,
      ),
    ),
  )
}

/** The parsed lists of MCP servers, by the stored ones. Cached, because views read them in each render. */
const parsed = new WeakMap<object, McpServerConfig[]>()

export function readServers({ mcpServers }: Project): readonly McpServerConfig[] {
  if (!mcpServers) return []
  const known = parsed.get(mcpServers)
  if (known) return known
  const servers = mcpServers.flatMap((entry) => McpServerConfigSchema.safeParse(entry).data ?? [])
  parsed.set(mcpServers, servers)
  return servers
}
