/*
 * Shows the card of one built-in agent and works out which installs and updates to offer. That
 * depends on whether the status is missing, present without an installation, or installed.
 * Installs and updates run under one subject of the page's pending actions, and their note
 * replaces the buttons for both, while the sign-in stays visible. An install also brings outdated
 * runtimes up to date before its action ends.
 */
import { ArrowUpCircle, Download } from 'lucide-react'
import { hostAgentKey } from '../../../agents/agentRegistryClient.ts'
import { AgentProviderIcon } from '../../../agents/icon/AgentProviderIcon.tsx'
import {
  canUpdateRuntime,
  fetchLatestRuntimeVersion,
  isRuntimeUpdateAvailable,
} from '../../../agents/updates/runtimeVersions.ts'
import { updateAgentRuntime } from '../../../agents/updates/updateAgentRuntime.ts'
import type { useAgentRuntimeUpdates } from '../../../agents/updates/useAgentRuntimeUpdates.ts'
import { getProviderRuntimesBuilder } from '../../../composer/registries.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { t } from '../../../frame/text/t.ts'
import type { SharedAnswers } from '../../../frame/util/sharedAnswers.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { type AgentAction, AgentActionButtonGroup, PendingNote } from '../actions/AgentActionButtonGroup.tsx'
import { AgentRuntimeVersionsList } from '../actions/AgentRuntimeVersionsList.tsx'
import { installAgent, updateRuntimeSlot } from '../actions/installAgent.ts'
import { programNote, programSubject } from '../actions/usePendingActions.ts'
import { type AgentCatalogEntry, catalogInstallOptions, catalogLabel } from '../catalog/agentCatalog.ts'
import { type InstallOption, slotState, summarizeRuntimes, usableRuntimes } from '../catalog/runtimeSlots.ts'
import type { MachineHost } from '../host/useMachineHost.ts'
import { AgentCard, type CardContext, CardSignIn, InstalledMark, LinkButton } from './AgentCard.tsx'

type Props = CardContext & {
  entry: AgentCatalogEntry
  /** The agent's status, installed or not. Undefined if the host doesn't support the agent. */
  status: AgentStatus | undefined
  /** Whether the host has reported its agents yet. */
  isHostKnown: boolean
  updates: ReturnType<typeof useAgentRuntimeUpdates>
  latestVersions: SharedAnswers<string | undefined>
}

export function NativeAgentCard({
  host,
  actions,
  entry,
  status,
  isHostKnown,
  updates,
  latestVersions,
}: Props) {
  const { id: kind, runtimeSlots } = entry
  const label = catalogLabel(entry)
  // Separates two cases that status alone mixes: the host knows the agent, and the agent is really
  // installed there.
  const installed = status?.installed ? status : undefined
  const update = installed && updates.entryFor(installed)
  // Don't request the latest version of an agent that needs an adapter (a program that connects it to the
  // host), because the host would return the adapter's version.
  const latest = useLatestVersion(
    host,
    status && !installed && !entry.adapterId ? kind : undefined,
    latestVersions,
  )
  const subject = programSubject(kind)
  // A note from the page's actions comes first. Without one, an update that the shared hook
  // reports as pending still hides the buttons.
  const note = programNote(actions, kind, status) ?? (update?.pending ? t('Updating…') : undefined)

  // Both steps belong to one action, so the card stays pending until the updates are done, and a
  // failed update is reported like a failed install. Without a status from installAgent, the
  // second step is skipped.
  async function install(option: InstallOption) {
    const fresh = await installAgent(host, entry, label, option)
    if (fresh) await bringRuntimesUpToDate(host, fresh)
  }
  // Without a status, the host doesn't support the agent, so there is nothing to install. An
  // installed agent can still have options left, which the conditions for updates below take into
  // account.
  const options = status ? catalogInstallOptions(entry, status, host.project) : []
  const installs = options.map((option): AgentAction => ({
    id: option.id,
    label: t(option.installLabel),
    run: () => actions.run(subject, t('Installing…'), () => install(option)),
  }))

  const updateActions: AgentAction[] = []
  const addUpdate = (id: string, text: string, action: () => Promise<unknown>) =>
    updateActions.push({ id, label: text, run: () => actions.run(subject, t('Updating…'), action) })
  // The update of the whole agent is offered only when nothing is left to install. Until then,
  // only updates of single slots can appear.
  if (installed && update?.updateAvailable && options.length === 0)
    addUpdate('all', t('Update'), () => updates.updateStatus(installed))
  // An agent without unifiedAgent passes regardless of its options. A unified agent that is
  // installed but has one option left gets no update at all, only the install button.
  const isWhole = !runtimeSlots?.unifiedAgent || options.length === 0
  for (const slot of runtimeSlots?.runtimes ?? []) {
    if (installed && isWhole && slot.update?.canUpdate(installed))
      addUpdate(slot.id, t(slot.update.actionLabel), () => updateRuntimeSlot(host, installed, slot))
  }

  // Goes from the case without an installation to the most detailed information about an installed
  // agent: the list of runtimes, then a summary of the slots, then the bare version. If nothing is
  // known, the result is an empty value, for which React renders nothing.
  function renderVersions() {
    if (!installed) return latest && <span>{t('Latest: v{version}', { version: latest })}</span>
    // An agent without slots needs a known version to get the list. If it has neither, the
    // remaining branches render nothing for it.
    if (update?.supported && (runtimeSlots || installed.version))
      return <AgentRuntimeVersionsList entry={update} />
    if (runtimeSlots) return <span>{summarizeRuntimes(runtimeSlots, installed)}</span>
    return installed.version && <span>v{installed.version}</span>
  }
  // A unified agent gets only the "Built-in" tag. For others, each usable runtime adds a tag that
  // tells whether it is installed.
  const slotTags = runtimeSlots?.unifiedAgent ? [] : usableRuntimes(runtimeSlots, status)
  return (
    <AgentCard
      icon={<AgentProviderIcon kind={kind} fallbackLabel={label} className="size-5" />}
      isInstalled={installed !== undefined}
      title={label}
      tags={[
        t('Built-in'),
        ...slotTags.map((slot) =>
          t(slotState(slot, installed).installed ? slot.installedTag : slot.notInstalledTag),
        ),
      ]}
      description={t(entry.description)}
      footer={
        <>
          <span className="font-mono">{kind}</span>
          {renderVersions()}
          <LinkButton url={entry.docsUrl}>{t('Docs')}</LinkButton>
        </>
      }
    >
      {installed && <CardSignIn host={host} actions={actions} statuses={[installed]} />}
      {note ? (
        <PendingNote text={note} />
      ) : (
        <>
          {installed && <InstalledMark />}
          <AgentActionButtonGroup
            isDisabled={!host.isOnline}
            actions={installs}
            icon={<Download aria-hidden />}
            label={t('Install')}
            menuLabel={t('Install {name}', { name: label })}
          />
          <AgentActionButtonGroup
            isDisabled={!host.isOnline}
            actions={updateActions}
            icon={<ArrowUpCircle aria-hidden />}
            label={t('Update')}
          />
          {!installed && installs.length === 0 && isHostKnown && (
            <span className="flex h-control items-center text-xs text-muted">
              {status ? t('Install it as described in its docs') : t("This host can't run it")}
            </span>
          )}
        </>
      )}
    </AgentCard>
  )
}

/**
 * Loads an agent's latest version. Cached while the page is open, since a search unmounts the cards. Failures
 * aren't cached.
 */
function useLatestVersion(
  { client, isOnline }: MachineHost,
  agentKind: string | undefined,
  shared: Props['latestVersions'],
) {
  // Contains the client's key, so that the same agent on two machines has separate answers. It is
  // false if no agent was passed or the machine is offline, and the non-null assertion in load
  // relies on load not being called then.
  const subject = agentKind !== undefined && isOnline && hostAgentKey(client.key, agentKind)
  const load = async () =>
    (await client.callProcedure('getLatestAgentVersion', { agentKind: agentKind! })).version
  return useLoaded(subject, load, { shared }).value
}

/**
 * Updates an agent's programs after its installation. The installer may have installed an old version, or
 * some programs may have been there before and be outdated.
 */
async function bringRuntimesUpToDate({ client, project }: MachineHost, status: AgentStatus): Promise<void> {
  // A function and not a list, because updateAgentRuntime receives it too and can apply it to
  // another status. The builder is looked up by the kind of the original status. A kind without a
  // builder gives an empty list, so nothing is updated.
  const runtimesOf = (agentStatus: AgentStatus) =>
    getProviderRuntimesBuilder(status.kind)?.({ agentStatus }) ?? []
  const hostId = client.connectionKey
  // Updates one runtime at a time. The list is fixed before the first update, so later steps still
  // use the runtimes as they were after the installation. An error ends the loop and leaves the
  // remaining runtimes as they are.
  for (const runtime of runtimesOf(status).filter(canUpdateRuntime)) {
    const version = await fetchLatestRuntimeVersion(status, runtime, hostId)
    if (isRuntimeUpdateAvailable(runtime, version))
      await updateAgentRuntime({ status, runtime, version, hostId, project }, runtimesOf)
  }
}
