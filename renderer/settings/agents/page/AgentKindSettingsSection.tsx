/*
 * Builds the settings page of one agent kind on the selected machine. The outer component resolves
 * the machine and supplies its adapter through context. The keyed inner page gathers statuses,
 * updates, account and profile with hooks, and then shows one of three outcomes: agent not found,
 * a profile without a status, or the full page. For the full page it bundles the shared values
 * into one object that the rows, the registry button and the sign-in block read. Work started from
 * here is registered under subjects, so parts that ask for the same subject see the same pending
 * note.
 */
import { ArrowUpCircle, RefreshCw } from 'lucide-react'
import { createElement, type ReactNode, Suspense } from 'react'
import { AgentProviderIcon } from '../../../agents/icon/AgentProviderIcon.tsx'
import { isVersionNewer } from '../../../agents/runs/versions.ts'
import { useAgentRuntimeUpdates } from '../../../agents/updates/useAgentRuntimeUpdates.ts'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { agentProfileKind } from '../../../contracts/records/agents/agentProfile.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { normalizeProviderKind } from '../../../contracts/records/agents/providerKind.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { useHostSetting, useHostSettings } from '../../../remote/settings/hostSettings.ts'
import { SettingsPage } from '../../../frame/controls/SettingsForm.tsx'
import { updateRegistryAgent } from '../actions/registryActions.ts'
import { programSubject, registrySubject, usePendingActions } from '../actions/usePendingActions.ts'
import { findCatalogEntry, catalogLabel } from '../catalog/agentCatalog.ts'
import { AGENT_PANELS } from '../catalog/agentPanels.ts'
import { VisibleModelsRow } from '../general/VisibleModelsRow.tsx'
import {
  AgentHostAdapterProvider,
  useAgentProfiles,
  useCanEditAgentSettings,
} from '../host/agentHostContext.tsx'
import { type MachineHost, rediscoverKind, useMachineHost } from '../host/useMachineHost.ts'
import { isWindowsMachine } from '../machines/resolveMachineHomeProject.ts'
import { useRegistryListing } from '../registry/useRegistryListing.ts'
import { AgentEnvironmentRows } from './AgentEnvironmentRows.tsx'
import { AgentHookPluginSection } from './AgentHookPluginSection.tsx'
import type { AgentPage } from './agentPage.ts'
import { AgentSettingDefRow } from './AgentSettingDefRow.tsx'
import { NativeMcpSetupSection } from './NativeMcpSetupSection.tsx'
import { AgentSignInBlock } from './signIn/AgentSignInBlock.tsx'
import { planSignIn, registryAgentIdOf } from './signIn/signInRules.ts'
import { useScopedAgentStatuses } from './useScopedAgentStatuses.ts'

type Props = { agentKind: string; onOpenProfile: (kind: string) => void }

/** The settings of one agent, or of one of its profiles, on the selected machine. */
export function AgentKindSettingsSection(props: Props) {
  const host = useMachineHost()
  return (
    <AgentHostAdapterProvider host={host.adapter}>
      {/* The key resets the page's state, so that input and data of one machine never show for another. */}
      <KindPage key={`${host.client.key} ${host.machine.id} ${props.agentKind}`} host={host} {...props} />
    </AgentHostAdapterProvider>
  )
}

/**
 * Calls its hooks before the early returns below, because React needs the same hooks in the same
 * order on each render. A new hook has to go above the check for a missing agent.
 */
function KindPage({ host, agentKind: kind, onOpenProfile }: Props & { host: MachineHost }) {
  const { machine, client, isOnline } = host
  // An empty installed list hides the registry button, the sign-in block and the MCP and hook
  // sections, while the other lists can still give the page a label and an icon.
  const { hostStatuses, scoped, installed, everywhere, othersNeedingAttention } = useScopedAgentStatuses(
    kind,
    machine,
  )
  const actions = usePendingActions(host)
  const updates = useAgentRuntimeUpdates(installed, {
    hostId: client.connectionKey,
    resolveProject: () => host.project,
  })
  const entry = findCatalogEntry(kind)
  // The hook is called in any case, and an undefined kind tells it that there is nothing to ask.
  // The request uses the id of the catalog entry rather than the kind, so a profile asks for the
  // account of its agent.
  const account = useAgentAccount(host, entry?.resolvesAccount && installed.length > 0 ? entry.id : undefined)
  const profile = Object.values(useAgentProfiles()).find((each) => agentProfileKind(each) === kind)
  // An agent can be off in two ways: its kind is in the host's list, or its profile has enabled
  // set to false. One of them is enough, so a profile that is missing from the list can still be
  // off. Turning the agent on has to undo both.
  const isDisabled =
    useHostSetting(client.connectionKey, 'disabledAgents').includes(kind) || profile?.enabled === false
  const hostSettings = useHostSettings(client.connectionKey)?.settings
  // With a connection key, the state counts as known only once the host's settings are there.
  // Until then the description is false, so the page doesn't say whether the agent is on or off.
  const isKnown = !client.connectionKey || hostSettings !== undefined
  const canEdit = useCanEditAgentSettings()

  // The lookup uses the normalized kind, but the panel receives the kind as it is, so it can still
  // tell a profile from its agent.
  const Panel = AGENT_PANELS[normalizeProviderKind(kind)]
  // Takes the statuses as an argument because an undetected profile shows its panel with an empty
  // list. Gives undefined for an agent without a panel. If the panel suspends, only its own place
  // stays empty and the rest of the page remains visible.
  const panel = (statuses: AgentStatus[], installRows?: ReactNode) =>
    Panel && (
      <Suspense>
        {createElement(Panel, {
          agentKind: kind,
          statuses,
          hostStatuses,
          workspaceIsClientDevice: host.workspaceIsClientDevice,
          wslDistros: host.wslDistros,
          onOpenProfile,
          installRows,
        })}
      </Suspense>
    )
  // Shared by all three outcomes, so detection can be repeated even if the agent wasn't found. The
  // note and the action use the same subject, which is what makes the button pending while its own
  // detection runs.
  const detectButton = (
    <IconButton
      label={t('Detect this agent again')}
      isDisabled={!isOnline}
      isPending={actions.noteOf(`detect:${kind}`) !== undefined}
      onPress={() => actions.run(`detect:${kind}`, t('Detecting…'), () => rediscoverKind(host, kind))}
    >
      <RefreshCw />
    </IconButton>
  )

  // Prefers an installation on this machine, then one known elsewhere, then another scoped status.
  // With nothing installed here and one status in everywhere, the page takes its label, icon and
  // setting definitions from that one, so agent being set doesn't mean that it is installed here.
  const agent = installed[0] ?? everywhere[0] ?? scoped[0]
  if (!agent) {
    // The || operator also skips an empty display name: '' with the id 'work' gives 'work'.
    // Without a profile there is no name at all, and the page says that the agent wasn't found.
    const name = profile?.displayName || profile?.id
    if (!name)
      return (
        <SettingsPage
          isTitleShownOnPhones
          title={t('Agent not found')}
          actions={detectButton}
          description={t("This agent isn't available on {machine}.", { machine: machine.label })}
        />
      )
    return (
      <SettingsPage
        isTitleShownOnPhones
        title={entry ? t('{provider} · {profile}', { provider: catalogLabel(entry), profile: name }) : name}
        actions={detectButton}
        description={
          profile?.enabled === false
            ? t('This profile is turned off.')
            : t("This profile hasn't been detected yet.")
        }
      >
        {panel([])}
      </SettingsPage>
    )
  }

  const registryId = registryAgentIdOf(kind)
  const signIn = planSignIn(installed, everywhere, registryId)
  const page: AgentPage = {
    host,
    actions,
    kind,
    label: agent.label,
    entry,
    registryId,
    everywhere,
    signIn,
    updates,
    account,
  }
  // The rows are placed once: by this page, or by the panel if the catalog entry sets
  // ownsInstallRows. An entry that sets it needs a panel that renders installRows, otherwise the
  // rows appear nowhere.
  const rows = (
    <AgentEnvironmentRows page={page} scoped={scoped} othersNeedingAttention={othersNeedingAttention} />
  )
  // Locks the on/off switch while the program is being changed, either by an action of this page
  // or by the update hook. The subject uses the normalized kind, so work on an agent's program
  // also locks the switch on the pages of its profiles.
  const isUpdating =
    actions.noteOf(programSubject(normalizeProviderKind(kind))) !== undefined ||
    updates.entryFor(agent).pending
  // Taken from the selected machine, not from the device that shows this window, because the
  // setting definitions are filtered by it. On a posix machine a definition with platforms
  // ['win32'] is dropped, and one without a platforms list stays.
  const platform = isWindowsMachine(machine) ? 'win32' : 'posix'

  // Turning on clears both ways of being off, while turning off leaves the profile's own flag
  // alone. If a write fails, the later steps are skipped and the switch's handler shows the
  // failure.
  async function setEnabled(isEnabled: boolean) {
    await host.adapter.setAgentDisabled(kind, !isEnabled)
    if (isEnabled && profile?.enabled === false)
      await host.adapter.updateProfile(profile.id, { enabled: true })
    // Not awaited, and its failure is ignored: the setting is already saved by now, so a failed
    // detection must not look like a failed switch.
    if (isEnabled) ignoreFailure(rediscoverKind(host, kind))
  }

  return (
    <SettingsPage
      isTitleShownOnPhones
      title={
        <span className="flex items-center gap-2">
          <AgentProviderIcon kind={kind} icon={agent.icon} fallbackLabel={agent.label} className="size-5" />
          <span className="min-w-0 wrap-anywhere">{agent.label}</span>
        </span>
      }
      description={
        isKnown &&
        (isDisabled
          ? t("Turned off: new threads can't use this agent.")
          : installed.some(({ capabilities }) => capabilities.models.length > 0) &&
            t('Turned on: new threads can use this agent.'))
      }
      actions={
        <>
          {detectButton}
          {registryId && installed[0] && (
            <RegistryUpdateButton page={page} agentId={registryId} status={installed[0]} />
          )}
          <SwitchLabel
            aria-label={t('Use {name}', { name: agent.label })}
            isSelected={!isDisabled}
            isDisabled={!canEdit || isUpdating}
            onChange={(isEnabled) => void setEnabled(isEnabled).catch(showFailure)}
          />
        </>
      }
    >
      {!entry?.ownsInstallRows && rows}
      {panel(installed, entry?.ownsInstallRows && rows)}
      {!entry?.ownsAuthUi && installed[0] && <AgentSignInBlock page={page} status={installed[0]} />}
      <div inert={isDisabled} className={`space-y-4 empty:hidden ${isDisabled ? 'opacity-50' : ''}`}>
        {agent.capabilities.settingDefs
          .filter(({ platforms }) => platforms?.includes(platform) ?? true)
          .map((def) => (
            <AgentSettingDefRow key={def.key} agentKind={kind} def={def} />
          ))}
        <VisibleModelsRow agents={installed} />
      </div>
      {installed.length > 0 && (
        <>
          <NativeMcpSetupSection agentKind={kind} env={machine.ref.env} />
          <AgentHookPluginSection agentKind={kind} agentLabel={agent.label} env={machine.ref.env} />
        </>
      )}
    </SettingsPage>
  )
}

/**
 * Offers the registry's version if it is newer than the one in use. The hooks run before the early
 * return, which keeps their order stable while the listing is still loading.
 */
function RegistryUpdateButton({
  page: { host, actions },
  agentId,
  status,
}: {
  page: AgentPage
  agentId: string
  status: AgentStatus
}) {
  const recorded = useSharedSettingsStore((settings) => settings.acpRegistryInstalledAgents[agentId]?.version)
  // The recorded version comes from the settings shared on this side, so it is skipped for a
  // remote client. With 1.2.0 recorded and 1.1.0 in the status, a local host compares 1.2.0 and a
  // remote one 1.1.0. Without a record, the status decides locally too.
  const current = (host.client.isRemote ? undefined : recorded) ?? status.version
  const version = useRegistryListing(host).listing?.agents.find(({ id }) => id === agentId)?.version
  const subject = registrySubject(agentId)
  // If either version is missing there is nothing to compare, so no button appears. A listing with
  // 1.3.0 against a current 1.3.0 shows none either, because only a newer version counts.
  if (!host.isOnline || !version || !current || !isVersionNewer(version, current)) return null
  return (
    <Button
      size="sm"
      variant="secondary"
      isPending={actions.noteOf(subject) !== undefined || status.isInstalling === true}
      onPress={() => actions.run(subject, t('Updating…'), () => updateRegistryAgent(host, agentId))}
    >
      <ArrowUpCircle aria-hidden />
      {t('Update to v{version}', { version })}
    </Button>
  )
}

/** Loads the agent's account. Stays undefined if the request fails. */
function useAgentAccount({ client, isOnline, wslDistros }: MachineHost, agentKind: string | undefined) {
  // False while the host is offline or no kind is given. The non-null assertion below relies on
  // the request being made only for a real subject. The client key and the WSL distributions are
  // part of it because the answer depends on them.
  const subject = agentKind !== undefined && isOnline && [client.key, agentKind, wslDistros]
  return useLoaded(subject, () =>
    client.callProcedure('resolveAgentAccount', { agentKind: agentKind!, wslDistros }),
  ).value?.account
}
