/*
 * Offers a plugin for one pair of agent and environment, where the environment comes from the
 * project's location. The notice first works out whether it should ask at all, then loads the
 * plugin's status from the host, and renders only if the plugin is supported but not installed. A
 * successful installation overwrites the loaded answer, so no second query is needed. The dismiss
 * button records the pair in the shared settings.
 */
import { Plug, X } from 'lucide-react'
import { useState } from 'react'
import { agentEnvironmentKey, locationEnvironment } from '../../contracts/records/agents/agentEnvironment.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { callHost } from '../../runtime/bridge.ts'
import { hasHostBridge } from '../../runtime/hostObjects.ts'
import { ThreadDock } from '../../thread-pane/docks/kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../../thread-pane/docks/kit/ThreadDockHeader.tsx'
import { ThreadDockIconButton } from '../../thread-pane/docks/kit/ThreadDockIconButton.tsx'

type Props = { project: Project; selectedAgent: Pick<AgentStatus, 'kind' | 'label'> }

/** Offers to install the agent's hook plugin. Without it, an agent in a terminal can't report its status. */
export function HookPluginNotice({ project, selectedAgent: { kind: agentKind, label } }: Props) {
  const env = locationEnvironment(project.location)
  // Dismissals are stored under this key. As it contains both the agent and the environment,
  // dismissing the offer in one environment leaves it in place for the same agent in another.
  const proposal = `${agentKind}:${agentEnvironmentKey(env)}`
  const isDismissed = useSharedSettingsStore(
    (settings) => settings.dismissedHookInstallProposals[proposal] === true,
  )
  const [isInstalling, setInstalling] = useState(false)
  // The plugin can only be installed on this window's own host, so don't offer it for a paired host.
  const isAsked = !isDismissed && !project.remoteServerId && hasHostBridge()

  // The first argument is false if nothing should be asked. Otherwise it's the proposal, which
  // changes with the agent and the environment, so an answer belongs to one pair.
  const { value: isLacking, change } = useLoaded(isAsked && proposal, async () => {
    // Only one environment is sent, so only the first status is read. An empty answer gives false,
    // and the notice stays hidden.
    const [status] = await callHost('getAgentHookPluginStatuses', { agentKind, envs: [env] })
    return status?.supported === true && !status.installed
  })

  // A rejected call ends the pending state through `finally`, skips the rest and is reported by
  // the `catch` at the button. A call that succeeds can still return a status that isn't
  // installed. Then the notice stays, and the user can try again.
  async function install(): Promise<void> {
    setInstalling(true)
    const { status } = await callHost('installAgentHookPlugin', { agentKind, env }).finally(() =>
      setInstalling(false),
    )
    if (!status.installed)
      return void toast.danger(t("The hook plugin for {label} couldn't be installed.", { label }))
    // Without this, the loaded answer would still be true and the notice would stay after the
    // installation.
    change(false)
    toast.success(t('The hook plugin for {label} is installed.', { label }))
  }

  if (!isLacking) return null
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
          {t("Lets {label} report when it's working, waiting or done.", { label })}
        </span>
      </ThreadDockHeader>
    </ThreadDock>
  )
}
