import { CircleArrowUp } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { formatCommandLine, resolveAgentUpdateCommand } from '../../agents/runs/resolveAgentUpdateCommand.ts'
import { runAgentInstallCommand } from '../../agents/runs/runAgentInstallCommand.ts'
import { isVersionNewer } from '../../agents/runs/versions.ts'
import { refreshAgentStatusOn } from '../../agents/statuses/detectAgents.ts'
import { getProviderInstallInfo } from '../../composer/registries.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { translateKnownMessage } from '../../frame/text/knownMessages.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { withClient } from '../../remote/clients/withClient.ts'
import { callHost } from '../../runtime/bridge.ts'
import { ThreadDock } from '../../thread-pane/docks/kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../../thread-pane/docks/kit/ThreadDockHeader.tsx'

/** It comes from a registry, and may become part of a command line. */
const PLAIN_VERSION = /^[a-z\d][a-z\d.+-]*$/i
const OUTPUT_CHARS = 240

type Props = { agentStatus: AgentStatus; project: Project }

/** Offers a newer version of the chosen agent. Give each agent its own key. */
export function AgentUpdateNotice({ agentStatus, project }: Props) {
  const info = getProviderInstallInfo(agentStatus.kind)?.({ agentStatus, project })
  const label = info?.label ?? agentStatus.label
  const installed = installedVersionOf({ agentStatus, project })
  const [latest, setLatest] = useState<string>()
  const [isUpdating, setUpdating] = useState(false)

  const isChecked = installed !== undefined && (!info || info.npmPackage !== undefined)
  const ask = useEffectEvent(() => {
    const payload = { agentKind: agentStatus.kind, ...(info?.npmPackage && { npmPackage: info.npmPackage }) }
    return project.remoteServerId
      ? withClient(project.remoteServerId, (client) =>
          client.callRemoteProcedure('getLatestAgentVersion', payload),
        )
      : callHost('getLatestAgentVersion', payload)
  })
  useEffect(() => {
    if (isChecked)
      ignoreFailure(
        ask().then(({ version }) => setLatest(PLAIN_VERSION.test(version ?? '') ? version : undefined)),
      )
  }, [isChecked, installed])

  if (!installed || !latest || !(isUpdating || isVersionNewer(latest, installed))) return null

  function handleUpdate(version: string): void {
    setUpdating(true)
    void updateAgent({ agentStatus, project }, label, version)
      .catch(showFailure)
      .finally(() => setUpdating(false))
  }
  const command =
    !info && resolveAgentUpdateCommand({ ...agentStatus, envKind: agentStatus.envKind ?? 'posix' })
  const details = [agentStatus.envDistro, `v${installed} → v${latest}`, command && formatCommandLine(command)]
  const text = `${label}: ${details.filter(Boolean).join(' · ')}`
  const title = t('Update available')
  return (
    <ThreadDock ariaLabel={title}>
      <ThreadDockHeader
        icon={CircleArrowUp}
        title={title}
        actions={
          <Button
            size="sm"
            variant="secondary"
            isDisabled={isUpdating}
            isPending={isUpdating}
            onPress={() => handleUpdate(latest)}
          >
            {t(isUpdating ? 'Updating…' : 'Update')}
          </Button>
        }
      >
        <span title={text} className="min-w-0 truncate text-muted">
          {text}
        </span>
      </ThreadDockHeader>
    </ThreadDock>
  )
}

function installedVersionOf(agent: Props): string | undefined {
  const { kind, installed, version } = agent.agentStatus
  const info = getProviderInstallInfo(kind)?.(agent)
  return (info?.installed ?? installed) ? (info?.installedVersion ?? version) : undefined
}

/** An update that reports success and leaves the old version has failed. */
async function updateAgent(agent: Props, label: string, version: string): Promise<void> {
  const { agentStatus, project } = agent
  const { ok, output } = await runUpdate(agent, label, version)
  const fresh = ok ? await refreshAgentStatusOn(agentStatus, project.remoteServerId) : undefined
  const isStillOld =
    fresh && isVersionNewer(version, installedVersionOf({ agentStatus: fresh, project }) ?? '')
  if (ok && !isStillOld) toast.success(t('{label} was updated to v{version}.', { label, version }))
  else
    toast.danger(t("{label} couldn't be updated.", { label }), {
      description: output && translateKnownMessage(output).slice(0, OUTPUT_CHARS),
    })
}

function runUpdate(
  agent: Props,
  label: string,
  version: string,
): Promise<{ ok: boolean; output?: string | undefined }> {
  const {
    agentStatus: { kind, envKind = 'posix', envDistro },
    project,
  } = agent
  const command = getProviderInstallInfo(kind)?.(agent)?.commandForVersion?.(version)
  if (command === undefined) {
    const payload = { agentKind: kind, envKind, ...(envDistro && { wslDistro: envDistro }) }
    return project.remoteServerId
      ? withClient(project.remoteServerId, (client) =>
          client.callRemoteProcedure('updateAgentBinary', payload),
        )
      : callHost('updateAgentBinary', payload)
  }
  return new Promise((resolve) => {
    const onCommandComplete = (exitCode: number) => resolve({ ok: exitCode === 0 })
    if (
      !command ||
      !runAgentInstallCommand({ label, command, project, purpose: 'update', onCommandComplete })
    )
      resolve({ ok: false })
  })
}
