/*
 * Shows whether the Cursor SDK package is installed, and at which version, and offers to install
 * or update it. Both operations start through `begin`, which registers them in a store under a key
 * made from the environment and the connection, and the button reads its pending state from there.
 * After the command, the agents are rediscovered. An update counts as done when the rediscovered
 * status reports a version that is at least the requested one.
 */
import {
  CURSOR_SDK_PACKAGE,
  beginSdkPackageOperation,
  canUpdateCursorSdk,
  cursorInstallCommand,
  cursorRuntimeStatus,
  cursorSdkUpdateCommand,
  sdkPackageOperationKey,
  useSdkPackageOperationStore,
} from '../../../../composer/providers/cursor/cursorPackages.ts'
import {
  runAgentInstallCommand,
  runAgentUpdateCommand,
} from '../../../../agents/runs/runAgentInstallCommand.ts'
import { isVersionNewer } from '../../../../agents/runs/versions.ts'
import { agentStatusEnvironment } from '../../../../contracts/records/agents/agentEnvironment.ts'
import { agentProfileKind } from '../../../../contracts/records/agents/agentProfile.ts'
import type { AgentStatus } from '../../../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../../../contracts/records/projects/project.ts'
import { Button } from '../../../../frame/controls/Button.tsx'
import { t } from '../../../../frame/text/t.ts'
import { showFailure } from '../../../../frame/toast/showFailure.ts'
import { toast } from '../../../../frame/toast/toast.ts'
import { SettingsRow } from '../../../../frame/controls/SettingsForm.tsx'
import { useAgentHostAdapter, useAgentProfiles } from '../../host/agentHostContext.tsx'
import { useLoaded } from '../../../../frame/util/useLoaded.ts'
import type { AgentPanelProps } from '../agentPanelProps.ts'

type Props = Pick<AgentPanelProps, 'agentKind' | 'wslDistros'> & { status: AgentStatus | undefined }

/** Manages the SDK package that the agent shares with all its profiles. */
export function CursorSdkPackageRow({ agentKind, status, wslDistros }: Props) {
  const host = useAgentHostAdapter()
  // The empty object lets the environment, and with it the operation key, be worked out before
  // there is a status.
  const env = agentStatusEnvironment(status ?? {})
  // Read from the store instead of local state, so the button still shows a running operation
  // after this row has been unmounted and mounted again.
  const isPending = useSdkPackageOperationStore(({ pendingEnvKeys }) =>
    pendingEnvKeys.includes(sdkPackageOperationKey(env, host.connectionKey)),
  )
  // A missing `enabled` flag counts as enabled. These profiles use the same package, so `refresh`
  // has to rediscover them along with the main agent.
  const profiles = Object.values(useAgentProfiles()).filter(
    ({ driver, enabled }) => driver === 'cursor' && enabled !== false,
  )
  const latest = useLoaded(host.isOnline && [host.key, agentKind], () =>
    host.callProcedure('getLatestAgentVersion', { agentKind, npmPackage: CURSOR_SDK_PACKAGE }),
  ).value?.version
  const { sdkInstalled, sdkVersion } = cursorRuntimeStatus(status)
  // Needs both versions, a status that allows updates and a strictly newer release. With 1.2.0
  // installed and 1.3.0 released, this is `1.3.0`. With 1.3.0 installed it is undefined, and no
  // update button appears.
  const newer =
    status && latest && sdkVersion && canUpdateCursorSdk(status) && isVersionNewer(latest, sdkVersion)
      ? latest
      : undefined
  const project = host.machineProject
  const refresh = () =>
    host.rediscoverAgents(wslDistros, { agentKinds: ['cursor', ...profiles.map(agentProfileKind)] })

  async function install() {
    // Turns the completion callback into a promise. If the command doesn't start, the promise
    // resolves with -1 here. Otherwise it would stay open, and `begin` would never clear the
    // pending operation.
    const exitCode = await new Promise<number>((resolve) => {
      const command = (place: Project) => cursorInstallCommand('sdk', place)
      if (!runAgentInstallCommand({ label: 'Cursor SDK', command, project, onCommandComplete: resolve }))
        resolve(-1)
    })
    // Other exit codes, including the -1 from above, end the operation without a refresh and
    // without throwing.
    if (exitCode === 0) await refresh()
  }

  async function update(version: string) {
    // Shared by both checks below, so a command that can't run and a version that didn't change
    // give the user the same message.
    const failed = new Error(t("The Cursor SDK couldn't be updated."))
    const command = status && project && cursorSdkUpdateCommand(status, project, version)
    if (!command || !(await runAgentUpdateCommand(project, t('Update Cursor SDK'), command))) throw failed
    const { windows, wsl } = await refresh()
    // Matches the distro as well as the kind, because the same agent kind can be reported for
    // Windows and for a WSL distro.
    const now = [...windows, ...wsl].find(
      (each) => each.kind === status.kind && each.envDistro === status.envDistro,
    )
    // Checks the outcome instead of trusting the command. If 1.3.0 was requested, a report of
    // 1.2.0 or of no version throws, while 1.3.0 or 1.4.0 passes. The message names the reported
    // version.
    const nextVersion = cursorRuntimeStatus(now).sdkVersion
    if (!nextVersion || isVersionNewer(version, nextVersion)) throw failed
    toast.success(t('Cursor SDK updated to v{nextVersion}.', { nextVersion }))
  }

  // Runs the operation if the store hands back a function to end it, and does nothing otherwise.
  // `finally` comes after `catch`, so the pending entry is cleared on success and on failure.
  function begin(operation: () => Promise<void>) {
    const end = beginSdkPackageOperation(env, host.connectionKey)
    if (end) operation().catch(showFailure).finally(end)
  }

  const button = { variant: 'secondary', isDisabled: !host.isOnline, isPending } as const
  // Leaves out the unknown parts. With both versions known, the text is the package name followed
  // by ` · v1.2.0 → v1.3.0`.
  const installed = [CURSOR_SDK_PACKAGE.name, sdkVersion && ` · v${sdkVersion}`, newer && ` → v${newer}`]
    .filter(Boolean)
    .join('')
  return (
    <SettingsRow title={t('SDK package')} description={sdkInstalled ? installed : t('Not installed')}>
      {!sdkInstalled && (
        <Button {...button} onPress={() => begin(install)}>
          {t('Install SDK')}
        </Button>
      )}
      {sdkInstalled && newer && (
        <Button
          {...button}
          aria-label={t('Update to v{availableVersion}', { availableVersion: newer })}
          onPress={() => begin(() => update(newer))}
        >
          {`v${newer}`}
        </Button>
      )}
    </SettingsRow>
  )
}
