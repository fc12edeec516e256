import { buildMcpServerToggles, type McpServerToggle } from '../../composer/menus/buildMcpServerToggles.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { resolveLaunchMcpServers } from '../../contracts/settings/resolveLaunchMcpServers.ts'
import { useMcpServerLists } from '../../extensions/mcp/useMcpServerLists.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useProject } from '../../state/selectors/records.ts'

/**
 * The configuration that the thread's agent was started with. The user may have changed the thread's
 * configuration since the start.
 */
export function useLaunchConfig({ id, config }: Thread): Thread['config'] {
  return useAppStore((state) => state.runtimeLaunchConfigByThreadId[id]) ?? config
}

/**
 * The servers of the thread's agent. They can't be changed here, because an agent receives its
 * servers when it starts.
 */
export function useThreadMcpServers(thread: Thread): McpServerToggle[] {
  const project = useProject(thread.projectId)
  const { user, project: projectServers } = useMcpServerLists(project)
  const { mcpServerOverrides } = useLaunchConfig(thread)
  if (!project) return []
  const { mcpServers: servers } = resolveLaunchMcpServers(
    { mcpServers: user },
    { mcpServers: projectServers },
    mcpServerOverrides,
  )
  // These are the servers that this thread's agent uses. Show all as enabled, even if one is disabled for
  // other threads.
  return buildMcpServerToggles({ servers, projectServers, project, editable: false }).map((server) => ({
    ...server,
    enabled: true,
  }))
}
