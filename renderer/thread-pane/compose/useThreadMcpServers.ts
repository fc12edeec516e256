import { buildMcpServerToggles, type McpServerToggle } from '../../composer/menus/buildMcpServerToggles.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { resolveLaunchMcpServers } from '../../contracts/settings/resolveLaunchMcpServers.ts'
import { useMcpServerLists } from '../../extensions/mcp/useMcpServerLists.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useProject } from '../../state/selectors/records.ts'

/** What a thread's agent was started with. The thread may have been told otherwise since. */
export function useLaunchConfig({ id, config }: Thread): Thread['config'] {
  return useAppStore((state) => state.runtimeLaunchConfigByThreadId[id]) ?? config
}

/** An agent gets its servers when it starts, so a thread only shows which it has. */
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
  // The thread may have one that is off for others.
  return buildMcpServerToggles({ servers, projectServers, project, editable: false }).map((server) => ({
    ...server,
    enabled: true,
  }))
}
