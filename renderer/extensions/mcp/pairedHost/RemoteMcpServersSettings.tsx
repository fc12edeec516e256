/*
 * Shows the MCP servers of a paired host in the same settings view that other lists use, with
 * actions that run on that host. The outer component follows the connection's status and first
 * mounts the page once the host is online. The page then gets its lists, actions and any open
 * sign-in from `usePairedMcpServers`, and shows a loader or an error until the lists have arrived.
 */
import { useState } from 'react'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../../frame/controls/CenteredLoader.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { t } from '../../../frame/text/t.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { McpServersSettings } from '../page/McpServersSettings.tsx'
import { McpOauthCallbackDialog } from './McpOauthCallbackDialog.tsx'
import { usePairedMcpServers } from './usePairedMcpServers.ts'

type Props = {
  connectionKey: string
  /** The project whose settings are open. Undefined on the page for the whole host. */
  workspace?: Project | undefined
  projects: readonly Project[]
}

/** The MCP servers of a paired host. Loaded when the host is connected. */
export function RemoteMcpServersSettings({ connectionKey, workspace, projects }: Props) {
  const status = remoteServers(({ runtime }) => runtime[connectionKey]?.status)
  const isOnline = status === 'online'
  const [seenKey, setSeenKey] = useState<string>()
  // Remembers the connection that was last seen online. Setting state while rendering makes React
  // render again at once, and the condition is false by then, so this doesn't loop. After a switch
  // to another host that is offline, the keys differ and the former host's page disappears.
  if (isOnline && seenKey !== connectionKey) setSeenKey(connectionKey)
  return (
    <>
      {!isOnline && (
        <p role="status" className="text-sm text-muted">
          {status === 'connecting' ? t('Connecting…') : t("This machine isn't available.")}
        </p>
      )}
      {/* Stays mounted when the connection is lost, because a dialog may contain unsaved input. */}
      {seenKey === connectionKey && (
        <div hidden={!isOnline}>
          <RemoteMcpServersPage
            key={JSON.stringify([connectionKey, workspace?.id])}
            connectionKey={connectionKey}
            workspace={workspace}
            projects={projects}
          />
        </div>
      )}
    </>
  )
}

/**
 * Its key consists of the connection and the open project, so a change of either mounts a new
 * page. The hook's lists, errors and sign-in therefore don't carry over to another place.
 */
function RemoteMcpServersPage({ connectionKey, workspace, projects }: Props) {
  const { lists, error, retry, remoteActions, readList, flow } = usePairedMcpServers({
    connectionKey,
    workspace,
    projects,
  })
  const failure = error && (
    <div className="flex flex-col items-start gap-2">
      <FormError text={error} />
      <Button variant="secondary" onPress={retry}>
        {t('Try again')}
      </Button>
    </div>
  )
  // Before the first successful load, an error takes the place of the loader. Later errors appear
  // above the lists, which stay usable.
  if (!lists)
    return (
      failure || (
        <div className="h-40">
          <CenteredLoader />
        </div>
      )
    )

  // Only the open project's servers are loaded in advance. For other projects `servers` is empty,
  // which doesn't mean that they have none; `loadServers` fetches the real list.
  const sourceOf = (project: Project) => ({
    project,
    servers: project.id === workspace?.id ? lists.workspace : [],
    loadServers: () => readList(project.id),
  })
  // The open project may be absent from `projects`. The view then starts with the user's list, as
  // it does when no project is open.
  const isListed = projects.some(({ id }) => id === workspace?.id)
  return (
    <>
      {failure}
      <McpServersSettings
        connectionKey={connectionKey}
        sources={{
          user: { servers: lists.global, loadServers: () => readList(undefined) },
          workspace: workspace && sourceOf(workspace),
        }}
        defaultScope={isListed ? 'workspace' : 'user'}
        importProjects={projects.map(sourceOf)}
        remoteActions={remoteActions}
      />
      {flow && (
        <McpOauthCallbackDialog
          key={flow.flowId}
          serverName={flow.server.name}
          authorizationUrl={flow.authorizationUrl}
          onComplete={flow.complete}
          onClose={flow.close}
        />
      )}
    </>
  )
}
