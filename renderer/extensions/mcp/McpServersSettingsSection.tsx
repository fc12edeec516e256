/*
 * Builds the settings page for MCP servers and decides which host it manages. With a connection
 * key it hands over to the paired host's editor, without one it shows this window's own host, and
 * if that isn't possible it shows a short message instead. The project list is loaded once here
 * and shared by the projects row and the server list below it. For the own host, `LocalMcpServers`
 * collects the user's servers, those of the active project and the state of the built-in servers,
 * and passes them to `McpServersSettings`.
 */
import { useHostAgentStatusLists } from '../../agents/statuses/hostAgentStatuses.ts'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { MCP_SERVERS_ROWS } from '../../settings/search/rows/mcpServers.ts'
import { anchorProps, SettingsPage } from '../../frame/controls/SettingsForm.tsx'
import { useActiveProjectId } from '../../state/selectors/panes.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useProject } from '../../state/selectors/records.ts'
import { CrossagentRoutingPanel } from '../crossagents/CrossagentRoutingPanel.tsx'
import { useLocalizedPlugins } from '../plugins/useLocalizedPlugins.ts'
import { McpProjectsRow } from './McpProjectsRow.tsx'
import { McpServersSettings } from './page/McpServersSettings.tsx'
import { RemoteMcpServersSettings } from './pairedHost/RemoteMcpServersSettings.tsx'
import { projectMcpSource, useMcpProjects, useUserMcpSource } from './useMcpSources.ts'

type Props = {
  /** The connection key of a paired host. If omitted, the page shows this window's own host. */
  connectionKey?: string | undefined
  /**
   * Whether this window may manage its own host. It has no effect when a connection key is given.
   */
  local?: boolean
}

export function McpServersSettingsSection({
  connectionKey,
  local = !isRemoteHttpWebsocketTransport(),
}: Props) {
  const projects = useMcpProjects(connectionKey)
  return (
    <SettingsPage
      title={t('MCP servers')}
      description={t('Tools for your agents, for example to look things up or to work with other services.')}
    >
      {connectionKey || local ? (
        <>
          <McpProjectsRow projects={projects} />
          <div {...anchorProps(MCP_SERVERS_ROWS.manage.anchor)}>
            {connectionKey ? (
              <RemoteMcpServersSettings connectionKey={connectionKey} projects={projects} />
            ) : (
              <LocalMcpServers projects={projects} />
            )}
          </div>
        </>
      ) : (
        <p role="status" className="text-sm text-muted">
          {t("MCP servers can't be managed from here.")}
        </p>
      )}
    </SettingsPage>
  )
}

function LocalMcpServers({ projects }: { projects: readonly Project[] }) {
  const active = useProject(useActiveProjectId())
  // The active project adds a list of its own only if it is an ordinary project without a
  // `remoteServerId`. Otherwise just the user's servers are shown.
  const workspace = active && !isHomeProject(active) && !active.remoteServerId ? active : undefined
  const user = useUserMcpSource()
  const disabledBuiltIns = useSharedSettingsStore((state) => state.disabledBuiltInMcpServers)
  const disabledBuiltInTools = useSharedSettingsStore((state) => state.disabledBuiltInMcpTools)
  const { setBuiltInMcpServerDisabled, setBuiltInMcpToolEnabled } = useSharedSettingsStore.getState()
  const { windows: agents } = useHostAgentStatusLists(undefined)
  const plugins = useLocalizedPlugins(workspace?.location)
  // Maps the id of a built-in server to the name of the plugin that declares it. If two plugins
  // declare the same id, the later one in the list wins.
  const managedBuiltIns = Object.fromEntries(
    plugins.flatMap(({ plugin, name }) =>
      (plugin.quorvane.builtInMcpServerIds ?? []).map((id) => [id, name]),
    ),
  )
  // The key remounts the settings when the active project changes, so that state held for one
  // project isn't carried over to the next.
  return (
    <McpServersSettings
      key={workspace?.id}
      sources={{ user, workspace: workspace && projectMcpSource(workspace) }}
      defaultScope="user"
      importProjects={projects.map(projectMcpSource)}
      builtIns={{
        // An empty agent list restricts nothing, so every built-in server is offered. Otherwise
        // one agent that lists the id is enough, and an agent without such a list counts as not
        // supporting it.
        isOffered: (id) =>
          agents.length === 0 ||
          agents.some(({ capabilities }) => capabilities.builtInMcpServers?.includes(id)),
        disabledBuiltIns,
        disabledBuiltInTools,
        onBuiltInDisabledChange: setBuiltInMcpServerDisabled,
        onBuiltInToolEnabledChange: setBuiltInMcpToolEnabled,
        managedBuiltIns,
        builtInSettings: {
          crossagents: {
            title: t('Crossagents'),
            actionLabel: t('Choose who gets work'),
            size: 'lg',
            content: (
              <>
                <CrossagentRoutingPanel />
                <Button
                  size="sm"
                  variant="secondary"
                  className="mt-4"
                  onPress={() => usePanelStore.getState().openSettingsSection('crews')}
                >
                  {t('Edit crews')}
                </Button>
              </>
            ),
          },
        },
      }}
    />
  )
}
