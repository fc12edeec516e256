import { useEffect } from 'react'
import { create } from 'zustand'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { McpServerConfig } from '../../contracts/records/extensions/mcpServer.ts'
import { isHomeProjectId, type Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { withClient } from '../../remote/clients/withClient.ts'
import { findRemoteServer } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { useOnlineGeneration } from '../../remote/servers/useOnlineGeneration.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { loadProjectMcpServers } from './projectMcpServers.ts'
import { readServers } from './useMcpSources.ts'

/**
 * `user` contains the servers that the user has added for all projects, and `project` those for a single one.
 */
export type McpServerLists = { user: readonly McpServerConfig[]; project: readonly McpServerConfig[] }

const NONE: McpServerLists = { user: [], project: [] }
/**
 * The lists by project. `read` is the number of the request, so that a late answer can't replace a newer one.
 */
const useHostLists = create<Readonly<Record<string, { lists: McpServerLists; read: number } | undefined>>>(
  () => ({}),
)

/**
 * Returns the MCP servers on a project's host. Those of a paired host are loaded when the project opens, and
 * again after a reconnect and after the user closes the settings, where they are edited. For a client that
 * runs in a browser, its own host is a paired one, too.
 */
export function useMcpServerLists(project: Project | undefined): McpServerLists {
  const { id = '', remoteServerId: hostId } = project ?? {}
  const own = useSharedSettingsStore((settings) => settings.mcpServers)
  const ofHost = useHostLists((projects) => projects[id]?.lists)
  const generation = useOnlineGeneration(hostId)
  const isInSettings = usePanelStore(
    ({ settingsOpen, projectSettingsId, mobileUtilityPage }) =>
      settingsOpen || projectSettingsId !== null || mobileUtilityPage === 'settings',
  )
  useEffect(() => {
    if (hostId && generation !== undefined && !isInSettings) ignoreFailure(readMcpServerLists(id, hostId))
  }, [id, hostId, generation, isInSettings])

  if (hostId) return ofHost ?? NONE
  return { user: own, project: project ? readServers(project) : [] }
}

let lastRead = 0

/**
 * Loads the MCP servers of a paired host. A list stays empty if this device may not change it, because the
 * host doesn't send it then.
 */
export async function readMcpServerLists(projectId: string, hostId: string): Promise<void> {
  const read = ++lastRead
  const scopes = findRemoteServer(remoteServers.getState(), hostId)?.scopes ?? []
  const isListed = scopes.includes('projects:manage') && !isHomeProjectId(projectId)
  const [user, project] = await Promise.all([
    scopes.includes('session:operate') ? withClient(hostId, (client) => client.mcpServers()) : [],
    isListed ? loadProjectMcpServers(projectId).catch(() => []) : [],
  ])
  const known = useHostLists.getState()[projectId]
  if (known && known.read > read) return
  const lists = { user, project }
  useHostLists.setState({
    [projectId]: { lists: isSameData(known?.lists, lists) ? known!.lists : lists, read },
  })
}

/**
 * Updates one of the MCP servers that a paired host uses for all projects. Its secrets are masked in this
 * window, and the host keeps the stored ones.
 */
export async function updatePairedMcpServer(
  hostId: string,
  serverId: string,
  update: (server: McpServerConfig) => McpServerConfig,
): Promise<void> {
  await withClient(hostId, async (client) => {
    const server = (await client.mcpServers()).find(({ id }) => id === serverId)
    const scope = { kind: 'global' } as const
    if (server) await client.commandMcpServers({ kind: 'upsert', scope, server: update(server) })
  })
}
