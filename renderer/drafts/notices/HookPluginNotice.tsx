import { Plug, X } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { agentEnvironmentKey, locationEnvironment } from '../../contracts/records/agents/agentEnvironment.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { hasHostBridge } from '../../runtime/hostObjects.ts'
import { ThreadDock } from '../../thread-pane/docks/kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../../thread-pane/docks/kit/ThreadDockHeader.tsx'
import { ThreadDockIconButton } from '../../thread-pane/docks/kit/ThreadDockIconButton.tsx'

type Props = { project: Project; selectedAgent: Pick<AgentStatus, 'kind' | 'label'> }

/** An agent in a terminal tells what it is doing only through its hook plugin. */
export function HookPluginNotice({ project, selectedAgent: { kind: agentKind, label } }: Props) {
  const env = locationEnvironment(project.location)
  const proposal = `${agentKind}:${agentEnvironmentKey(env)}`
  const isDismissed = useSharedSettingsStore(
    (settings) => settings.dismissedHookInstallProposals[proposal] === true,
  )
  const [lacking, setLacking] = useState<string>()
  const [isInstalling, setInstalling] = useState(false)
  // The plugin would be installed on this window's own host.
  const isAsked = !isDismissed && !project.remoteServerId && hasHostBridge()

  const ask = useEffectEvent(() => callHost('getAgentHookPluginStatuses', { agentKind, envs: [env] }))
  useEffect(() => {
    if (!isAsked) return
    let isWanted = true
    ignoreFailure(
      ask().then(
        ([status]) => isWanted && setLacking(status?.supported && !status.installed ? proposal : undefined),
      ),
    )
    return () => {
      isWanted = false
    }
  }, [isAsked, proposal])

  async function install(): Promise<void> {
    setInstalling(true)
    const { status } = await callHost('installAgentHookPlugin', { agentKind, env }).finally(() =>
      setInstalling(false),
    )
    if (!status.installed)
      return void toast.danger(t("The hook plugin for {label} couldn't be installed.", { label }))
    setLacking(undefined)
    toast.success(t('The hook plugin for {label} is installed.', { label }))
  }

  if (!isAsked || lacking !== proposal) return null
  const title = t('Hook plugin')
  return (
    <ThreadDock ariaLabel={title}>
      <ThreadDockHeader
        icon={Plug}
        title={title}
        actions={
          <>
            <Button
              size="sm"
              variant="secondary"
              isDisabled={isInstalling}
              isPending={isInstalling}
              onPress={() => void install().catch(showFailure)}
            >
              {t('Install')}
            </Button>
            <ThreadDockIconButton
              label={t("Don't suggest this again")}
              onPress={() => useSharedSettingsStore.getState().dismissHookInstallProposal(proposal)}
            >
              <X />
            </ThreadDockIconButton>
          </>
        }
      >
        <span className="min-w-0 truncate text-muted">
          {t('Lets {label} report when it works, waits or is done.', { label })}
        </span>
      </ThreadDockHeader>
    </ThreadDock>
  )
}
