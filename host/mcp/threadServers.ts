import { hasMaskedSecrets } from '../../renderer/contracts/records/extensions/mcpSecrets.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { resolveLaunchMcpServers } from '../../renderer/contracts/settings/resolveLaunchMcpServers.ts'
import type { HostContext } from '../hostContext.ts'
import { notFound } from '../http/hostError.ts'
import { pluginMcpServers } from '../plugins/activePlugins.ts'
import { selectedPluginAccount } from '../plugins/pluginAccounts.ts'
import { scanPlugins } from '../plugins/scanPlugins.ts'
import type { AppPlace } from './apps/mcpApps.ts'
import { mcpServersIn } from './serverLists.ts'
import { type LaunchServer, trustedServers } from './trustedServers.ts'

/**
 * Returns the user's MCP servers for a new agent of this project. If a server's secrets can't be read, they
 * stay masked, and the agent doesn't get this server.
 */
export function launchMcpServers(
  host: HostContext,
  projectId: string,
  { mcpServerOverrides }: Pick<ThreadConfig, 'mcpServerOverrides'>,
): LaunchServer[] {
  const { catalog, settings, dataDir } = host
  const project = catalog.project(projectId)
  const { location, pluginOverrides } = project ?? {}
  const folder = location && locationHostPath(location)
  const own = project ? mcpServersIn(host, { kind: 'project', projectId }) : []
  const { installedPlugins: installed } = settings.read()
  const brought = scanPlugins(dataDir, folder).flatMap((plugin): LaunchServer[] => {
    const servers = pluginMcpServers([plugin], {
      installed,
      overrides: pluginOverrides,
      accountOf: (name, server, url) => selectedPluginAccount(host, name, server, url),
    })
    return plugin.source === 'project' ? servers.map((server) => ({ ...server, namedIn: folder })) : servers
  })
  // Plugins come first, so that a server of the user with the same name replaces theirs.
  const all = [...brought, ...mcpServersIn(host, { kind: 'global' })]
  return resolveLaunchMcpServers({ mcpServers: all }, { mcpServers: own }, mcpServerOverrides).mcpServers
}

export async function appPlaceOf(host: HostContext, threadId: string): Promise<AppPlace> {
  const thread = host.catalog.thread(threadId)
  const project = thread && host.catalog.project(thread.projectId)
  if (!project) throw notFound('This thread no longer exists.')
  const cwd = thread.worktreePath ?? locationHostPath(project.location)
  const servers = launchMcpServers(host, project.id, thread.config)
  return { threadId, cwd, servers: await trustedServers(servers.filter((one) => !hasMaskedSecrets(one))) }
}

/** Looks for the apps (user interfaces) of finished MCP tool calls, and adds them to the timeline. */
export function showMcpApps(
  host: HostContext,
  threadId: string,
  events: readonly RuntimeEvent[],
  record: (events: RuntimeEvent[]) => void,
): void {
  for (const event of events) {
    if (event.type !== 'item.completed') continue
    const { name, status, result } = event.payload ?? {}
    if (typeof name !== 'string' || !name.startsWith('mcp__') || status !== 'success') continue
    findApp(host, threadId, { name, result }).then(
      (withApp) =>
        withApp &&
        record([{ type: 'item.updated', threadId, itemId: event.itemId, payload: { result: withApp } }]),
      // If looking for the tool's app fails, the call is shown without one.
      () => undefined,
    )
  }
}

/**
 * Async, so that a missing thread rejects instead of throwing: an agent may still report after its thread was
 * removed.
 */
const findApp = async (host: HostContext, threadId: string, call: { name: string; result: unknown }) =>
  host.mcp.apps.addApp(await appPlaceOf(host, threadId), call)
