import { hasMaskedSecrets } from '../../renderer/contracts/records/extensions/mcpSecrets.ts'
import type { McpServerConfig } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { resolveLaunchMcpServers } from '../../renderer/contracts/settings/resolveLaunchMcpServers.ts'
import type { HostContext } from '../hostContext.ts'
import { notFound } from '../http/hostError.ts'
import { pluginMcpServers } from '../plugins/activePlugins.ts'
import { selectedPluginAccount } from '../plugins/pluginAccounts.ts'
import { scanPlugins } from '../plugins/scanPlugins.ts'
import { placeIfTrusted } from '../trust/trustedPlace.ts'
import type { AppPlace } from './apps/mcpApps.ts'
import { mcpServersIn } from './serverLists.ts'

/**
 * Returns the user's MCP servers for a new agent of this project. If a server's secrets can't be read, they
 * stay masked, and the agent doesn't get this server.
 */
export function launchMcpServers(
  host: HostContext,
  projectId: string,
  { mcpServerOverrides }: Pick<ThreadConfig, 'mcpServerOverrides'>,
  { withProjectPlugins = true } = {},
): McpServerConfig[] {
  const { catalog, settings, dataDir } = host
  const project = catalog.project(projectId)
  const { location, pluginOverrides } = project ?? {}
  const own = project ? mcpServersIn(host, { kind: 'project', projectId }) : []
  const { installedPlugins: installed } = settings.read()
  const plugins = scanPlugins(
    dataDir,
    withProjectPlugins && location ? locationHostPath(location) : undefined,
  )
  const brought = pluginMcpServers(plugins, {
    installed,
    overrides: pluginOverrides,
    accountOf: (plugin, server, url) => selectedPluginAccount(host, plugin, server, url),
  })
  // Plugins come first, so that a server of the user with the same name replaces theirs.
  const all = [...brought, ...mcpServersIn(host, { kind: 'global' })]
  return resolveLaunchMcpServers({ mcpServers: all }, { mcpServers: own }, mcpServerOverrides).mcpServers
}

export async function appPlaceOf(host: HostContext, threadId: string): Promise<AppPlace> {
  const thread = host.catalog.thread(threadId)
  const project = thread && host.catalog.project(thread.projectId)
  if (!project) throw notFound('This thread no longer exists.')
  const folder = locationHostPath(project.location)
  const cwd = thread.worktreePath ?? folder
  const servers = launchMcpServers(host, project.id, thread.config, {
    // The app of an old conversation must not start what a contributor's branch names.
    withProjectPlugins: (await placeIfTrusted(folder)) !== undefined,
  })
  return { threadId, cwd, servers: servers.filter((server) => !hasMaskedSecrets(server)) }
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
