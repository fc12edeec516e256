import { useState } from 'react'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../../frame/controls/CenteredLoader.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { t } from '../../../frame/text/t.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { connectionGeneration } from '../../../runtime/connections/connectionGeneration.ts'
import { McpServersSettings } from '../page/McpServersSettings.tsx'
import { McpOauthCallbackDialog } from './McpOauthCallbackDialog.tsx'
import { usePairedMcpServers } from './usePairedMcpServers.ts'

type Props = {
  connectionKey: string
  /** The project in view, one of the host's. */
  workspace?: Project | undefined
  projects: readonly Project[]
}

/** The MCP servers of another host, once it is there. */
export function RemoteMcpServersSettings({ connectionKey, workspace, projects }: Props) {
  const [retries, setRetries] = useState(0)
  const status = remoteServers(({ runtime }) => runtime[connectionKey]?.status)
  const generation = remoteServers(() => connectionGeneration(connectionKey))
  if (status !== 'online')
    return (
      <p role="status" className="text-sm text-muted">
        {status === 'connecting' ? t('Connecting…') : t("This machine isn't available.")}
      </p>
    )
  return (
    <RemoteMcpServersPage
      key={JSON.stringify([connectionKey, generation, workspace?.id, retries])}
      connectionKey={connectionKey}
      generation={generation}
      workspace={workspace}
      projects={projects}
      onRetry={() => setRetries(retries + 1)}
    />
  )
}

function RemoteMcpServersPage({
  connectionKey,
  generation,
  workspace,
  projects,
  onRetry,
}: Props & { generation: number; onRetry: () => void }) {
  const { lists, error, remoteActions, readList, flow } = usePairedMcpServers({
    connectionKey,
    generation,
    workspace,
    projects,
  })
  if (error)
    return (
      <div className="flex flex-col items-start gap-2">
        <FormError text={error} />
        <Button variant="secondary" onPress={onRetry}>
          {t('Try again')}
        </Button>
      </div>
    )
  if (!lists)
    return (
      <div className="h-40">
        <CenteredLoader />
      </div>
    )

  const sourceOf = (project: Project) => ({
    project,
    servers: project.id === workspace?.id ? lists.workspace : [],
    loadServers: () => readList(project.id),
  })
  const isListed = projects.some(({ id }) => id === workspace?.id)
  return (
    <>
      <McpServersSettings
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
