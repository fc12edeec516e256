/*
 * Shows for an agent's environment whether its hook plugin is installed, and lets the user
 * install, update or remove it. The section loads the statuses from the host and gives each to a
 * row. From then on the row keeps its own copy, which it replaces with the status that the host
 * returns after each action, so the list needn't be loaded again.
 */
import { useState } from 'react'
import {
  type AgentEnvironment,
  agentEnvironmentKey,
} from '../../../contracts/records/agents/agentEnvironment.ts'
import type { AgentHookPluginStatus } from '../../../contracts/records/agents/agentMaintenance.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { localEnvironmentLabel } from '../../../projects/machines/machineLabels.ts'
import { SettingsGroup, SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { useAgentHostAdapter } from '../host/agentHostContext.tsx'
import { WarningNote } from '../machines/machineNotices.tsx'

type Props = { agentKind: string; agentLabel: string }

/**
 * Manages the hook plugin, which reports what an agent does while it runs in a terminal. Renders nothing if
 * the host has no such plugin for the agent.
 */
export function AgentHookPluginSection({ env, ...agent }: Props & { env: AgentEnvironment }) {
  const { key, callProcedure, isOnline } = useAgentHostAdapter()
  const { agentKind } = agent
  // While the machine is offline, or before an answer arrives, the list is empty and the section
  // renders nothing.
  const { value: statuses = [] } = useLoaded(isOnline && [key, agentKind, env], () =>
    callProcedure('getAgentHookPluginStatuses', { agentKind, envs: [env] }),
  )
  // One supported status is enough to show the section. Unsupported ones beside it still get a
  // row, with a disabled button.
  if (!statuses.some(({ supported }) => supported)) return null
  return (
    <SettingsGroup
      title={t('Hook plugin')}
      description={t("Lets the agent tell Quorvane what it's doing while it runs in a terminal.")}
    >
      {statuses.map((status) => (
        <AgentHookPluginRow key={agentEnvironmentKey(status.env)} {...agent} first={status} />
      ))}
    </SettingsGroup>
  )
}

function AgentHookPluginRow({
  agentKind,
  agentLabel: name,
  first,
}: Props & { first: AgentHookPluginStatus }) {
  const { callProcedure } = useAgentHostAdapter()
  // `first` only sets the initial state; React ignores later values of it while the row stays
  // mounted.
  const [{ env, supported, installed, version, bundledVersion, canUninstall }, setStatus] = useState(first)
  const [isPending, setPending] = useState(false)
  // Any difference counts, whichever version is higher: 1.2.0 installed and 1.3.0 bundled is
  // outdated. An unknown version isn't.
  const isOutdated = installed && version !== undefined && version !== bundledVersion
  // The row has one button, so this picks its action: a current plugin is removed, while an absent
  // or outdated one is installed.
  const uninstalls = installed && !isOutdated
  const environment = localEnvironmentLabel(env)

  async function act() {
    setPending(true)
    try {
      setStatus(
        (
          await callProcedure(uninstalls ? 'uninstallAgentHookPlugin' : 'installAgentHookPlugin', {
            agentKind,
            env,
          })
        ).status,
      )
      // `uninstalls` still has its value from the render in which the button was pressed, so the
      // message fits the action even though the status has just changed.
      toast.success(
        uninstalls
          ? t('The hook plugin for {name} was removed ({environment}).', { name, environment })
          : t('The hook plugin for {name} was installed ({environment}).', { name, environment }),
      )
    } catch (error) {
      // The status is left as it was, so the button offers the same action again.
      showFailure(error)
    }
    // Reached after a failure as well, because the error was handled above.
    setPending(false)
  }
  const installedText = version ? `v${version}` : t('Installed')
  const absentText = supported ? t('Not installed') : t('Not supported')
  const installText = isOutdated ? t('Update') : t('Install')
  // The button is left out if the plugin is current but can't be uninstalled. An update stays
  // possible in that case.
  return (
    <SettingsRow
      title={environment}
      description={
        <span className="flex flex-wrap gap-x-3">
          {installed ? installedText : absentText}
          {isOutdated && (
            <WarningNote>{t('v{version} is available', { version: bundledVersion })}</WarningNote>
          )}
        </span>
      }
    >
      {(!uninstalls || canUninstall) && (
        <Button
          size="sm"
          variant={uninstalls ? 'danger-soft' : 'secondary'}
          isDisabled={!supported}
          isPending={isPending}
          onPress={act}
        >
          {uninstalls ? t('Uninstall') : installText}
        </Button>
      )}
    </SettingsRow>
  )
}
