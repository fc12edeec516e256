/*
 * Renders the settings page for all agents of the selected machine: actions to add a profile and
 * to detect agents again, then the visible models and the order of the agents. `useMachineHost`
 * supplies the machine, its client and its adapter, and the page hands them down as `host`. The
 * detected statuses feed both the lists and the profile form.
 */
import { Plus, RefreshCw } from 'lucide-react'
import { useMemo, useState } from 'react'
import { hostAgentKey } from '../../../agents/agentRegistryClient.ts'
import {
  rediscoverAgents,
  runRemoteDiscovery,
  useRemoteDiscoveryStore,
} from '../../../agents/statuses/discoveryRuns.ts'
import { mergeInstalledAgentStatuses } from '../../../agents/statuses/hostAgentStatuses.ts'
import { useAgentDiscoveryStore } from '../../../agents/statuses/useAgentDiscoveryStore.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { providerOrderForMachine } from '../../../contracts/settings/machineSettings.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { useHostSetting } from '../../../remote/settings/hostSettings.ts'
import { SettingsPage } from '../../../frame/controls/SettingsForm.tsx'
import {
  AgentHostAdapterProvider,
  useAgentProfiles,
  useCanEditAgentSettings,
} from '../host/agentHostContext.tsx'
import { refreshProfileKind } from '../host/refreshProfileKind.ts'
import { type MachineHost, useMachineHost, useMachineStatuses } from '../host/useMachineHost.ts'
import { OfflineMachineNotice } from '../machines/machineNotices.tsx'
import { AddProfileForm } from '../profiles/AddProfileForm.tsx'
import { listProfileHarnesses } from '../profiles/profileSupports.ts'
import { profileFormPlace, typedProfile } from '../profiles/typedProfile.ts'
import { ProviderOrderSettings } from './ProviderOrderSettings.tsx'
import { VisibleModelsRow } from './VisibleModelsRow.tsx'

type Props = { onOpenAgentSettings: (kind: string) => void }

/** The settings that apply to all agents of the selected machine. */
export function AgentsGeneralSettings({ onOpenAgentSettings }: Props) {
  const host = useMachineHost()
  const { machine, client } = host
  const statuses = useMachineStatuses(machine)
  // Recomputed only when `statuses` changes, so a render for another reason, such as a new order,
  // gives the children the same array.
  const agents = useMemo(() => mergeInstalledAgentStatuses(statuses, []), [statuses])
  // Both orders are read on each render, because hooks can't be called conditionally.
  // `VisibleModelsRow` gets this one if the machine's `ref.host` is `local`, and otherwise the one
  // read through the client's connection.
  const ownOrder = useSharedSettingsStore((settings) => providerOrderForMachine(settings, machine.id))
  const hostsOrder = useHostSetting(client.connectionKey, 'providerOrder')
  return (
    <AgentHostAdapterProvider host={host.adapter}>
      <SettingsPage
        title={t('Agents')}
        actions={
          <>
            <AddAgentProfileButton
              key={machine.id}
              host={host}
              statuses={statuses}
              onOpenAgentSettings={onOpenAgentSettings}
            />
            <RediscoverButton host={host} />
          </>
        }
      >
        <OfflineMachineNotice machine={machine} />
        <VisibleModelsRow
          agents={agents}
          providerOrder={machine.ref.host === 'local' ? ownOrder : hostsOrder}
        />
        <ProviderOrderSettings host={host} agents={agents} onOpenAgentSettings={onOpenAgentSettings} />
      </SettingsPage>
    </AgentHostAdapterProvider>
  )
}

/**
 * The page gives this component the machine's id as `key`, so choosing another machine mounts it
 * anew and drops the open form with its offered agents.
 */
function AddAgentProfileButton({
  host,
  statuses,
  onOpenAgentSettings,
}: Props & { host: MachineHost; statuses: AgentStatus[] }) {
  const { adapter } = host
  const harnesses = listProfileHarnesses(statuses)
  // The agents that the form for a new profile offers. Set only when the form opens, so that a status change
  // can't remove the selected agent.
  const [offered, setOffered] = useState<typeof harnesses>([])
  const formPlace = profileFormPlace(adapter.connectionKey)
  // The initializer runs only at mount. If `typedProfile` still holds something for this place,
  // the form has to open again without a click.
  const [isLeftOpen, setLeftOpen] = useState(() => typedProfile.read(formPlace) !== undefined)
  // Setting a component's own state while it renders is allowed in React, which then renders it
  // again at once. The condition waits for the first harness, because statuses can arrive after
  // the mount. Clearing the flag ends the repetition and keeps the form closed once the user
  // dismisses it.
  if (isLeftOpen && harnesses.length > 0) {
    setLeftOpen(false)
    setOffered(harnesses)
  }
  // These hooks take no host, so this component must stay below `AgentHostAdapterProvider`.
  const profiles = useAgentProfiles()
  const canEdit = useCanEditAgentSettings()
  // Counts the offered agents too, so that an open form survives when the detected ones disappear:
  // 0 detected and 2 offered still render, while 0 and 0 render nothing.
  if (harnesses.length + offered.length === 0) return null
  return (
    <>
      <Button size="sm" variant="ghost" isDisabled={!canEdit} onPress={() => setOffered(harnesses)}>
        <Plus aria-hidden />
        {t('Add profile')}
      </Button>
      {offered[0] && (
        <AddProfileForm
          formPlace={formPlace}
          harnesses={offered}
          initialDriver={offered[0].driver}
          settingsHost={adapter}
          agentInstances={profiles}
          statuses={statuses}
          hostLabel={adapter.machineLabel}
          workspaceIsClientDevice={host.workspaceIsClientDevice}
          onDismiss={() => setOffered([])}
          onCreated={(kind) =>
            void refreshProfileKind(adapter, kind).then(() => onOpenAgentSettings(kind), showFailure)
          }
        />
      )}
    </>
  )
}

/**
 * Detects agents again by one of two routes, each with its own busy state: remote runs are tracked
 * by a key made from the client and the machine, local runs by a single flag.
 */
function RediscoverButton({ host: { machine, client, isOnline } }: { host: MachineHost }) {
  const key = hostAgentKey(client.key, machine.id)
  const isRemoteBusy = useRemoteDiscoveryStore(({ running }) => running.has(key))
  const isLocalBusy = useAgentDiscoveryStore((state) => state.discoveryScanning)
  function rediscover() {
    const distros = machine.wslDistro ? [machine.wslDistro] : []
    const run = client.isRemote
      ? runRemoteDiscovery(key, machine.label, () => client.rediscoverAgents(distros))
      : rediscoverAgents(distros, { background: true })
    // Nothing awaits the run, so a failure has to be caught here to reach the user.
    run.catch(showFailure)
  }
  return (
    <IconButton
      label={t('Detect agents again')}
      isDisabled={!isOnline}
      isPending={client.isRemote ? isRemoteBusy : isLocalBusy}
      onPress={rediscover}
    >
      <RefreshCw />
    </IconButton>
  )
}
