/*
 * Renders the rows that show where an agent is installed on a machine, with its version, account
 * and buttons. Each status becomes an install row, one row for the whole agent, or one row for
 * each of its runtimes; if no row results, a row offers to detect the agent again. A row combines
 * the status of its runtime, for signing in, with the status of the whole agent, for installs,
 * updates and obstacles. Notices about offline machines and other machines follow the rows.
 */
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { translateKnownMessage } from '../../../frame/text/knownMessages.ts'
import { t } from '../../../frame/text/t.ts'
import { useProviderUsageSnapshot } from '../../../usage/snapshots/useProviderUsageStore.ts'
import { usagePlanLabel } from '../../../usage/usagePlanLabel.ts'
import { resolveUsageProviderId } from '../../../usage/usageProviders.ts'
import { SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { PendingNote } from '../actions/AgentActionButtonGroup.tsx'
import { describeRuntime } from '../actions/AgentRuntimeVersionsList.tsx'
import { signInSubject } from '../actions/usePendingActions.ts'
import { catalogInstallOptions } from '../catalog/agentCatalog.ts'
import { type RuntimeSlot, slotState, summarizeRuntimes } from '../catalog/runtimeSlots.ts'
import { rediscoverKind } from '../host/useMachineHost.ts'
import {
  OfflineMachineNotice,
  OtherMachinesNeedingAttention,
  WarningNote,
} from '../machines/machineNotices.tsx'
import type { AgentPage } from './agentPage.ts'
import { AgentInstallRow, InstallButton } from './install/AgentInstallRow.tsx'
import { AgentUpdateButton } from './install/AgentUpdateButton.tsx'
import { SignInButtons, SignOutButton } from './signIn/SignInButtons.tsx'
import {
  agentCanSignOut,
  describeAgentAccount,
  rowSignInControls,
  rowSignInMethods,
  runtimeVariantStatus,
} from './signIn/signInRules.ts'

type Props = { page: AgentPage; scoped: readonly AgentStatus[]; othersNeedingAttention: readonly string[] }

export function AgentEnvironmentRows({ page, scoped, othersNeedingAttention }: Props) {
  const { entry, kind, host } = page
  // An entry that owns its install rows is never split by runtime here.
  const slots = entry?.ownsInstallRows ? undefined : entry?.runtimeSlots
  const rows = scoped.flatMap((status, index) => {
    // An absent agent gets an install row only if the catalog entry is for this very kind.
    // Otherwise it adds nothing, which can leave the list empty and bring up the row for detecting
    // again.
    if (!status.installed)
      return entry?.id === kind ? <AgentInstallRow key={index} page={page} status={status} /> : []
    // `[undefined]` yields a single row for the whole agent. With separate rows and two runtimes,
    // one status yields two rows, whose keys differ by the runtime's id.
    const rowSlots = slots?.separateEnvironmentRows && status.runtimeVariants ? slots.runtimes : [undefined]
    return rowSlots.map((slot) => (
      <AgentEnvironmentRow key={`${index}:${slot?.id}`} page={page} status={status} slot={slot} />
    ))
  })
  return (
    <div className="space-y-3">
      {rows.length > 0 ? rows : <RediscoverAgentsRow page={page} />}
      <OfflineMachineNotice machine={host.machine} />
      <OtherMachinesNeedingAttention machineIds={othersNeedingAttention} />
    </div>
  )
}

function AgentEnvironmentRow({
  page,
  status: whole,
  slot,
}: {
  page: AgentPage
  status: AgentStatus
  /**
   * Undefined if the row stands for the whole agent.
   */
  slot: RuntimeSlot | undefined
}) {
  const { host, actions, entry, signIn, label } = page
  // From here on, `status` is about the row's runtime, and `whole` about the agent in this
  // environment. They are the same object if there is no slot.
  const status = slot ? runtimeVariantStatus(whole, slot.id) : whole
  const methods = signIn.isInRows
    ? rowSignInMethods(status, page.everywhere, host.workspaceIsClientDevice)
    : []
  const { warns, offersSignIn, offersSignOut } = rowSignInControls(
    status,
    methods,
    agentCanSignOut(status, page.registryId),
  )
  // Identifies the sign-in of this runtime, so a pending action in one row doesn't hide the
  // buttons of another.
  const subject = signInSubject(status.kind, slot?.id)
  const note = actions.noteOf(subject)
  const needsAdapter = whole.requiredRegistryAgentId !== undefined
  // A missing adapter can be installed from here even if the entry has install rows of its own.
  const placesInstalls = entry && (needsAdapter || !entry.ownsInstallRows)
  const options = placesInstalls ? catalogInstallOptions(entry, whole, host.project) : []
  // Without a slot the comparison is true for each option, so the first one is taken. With a slot,
  // only the option with the slot's id remains.
  const install = options.filter(({ id }) => id === (slot?.id ?? id)).slice(0, 1)

  const slots = entry?.runtimeSlots
  // Of several runtime rows, only one shows the account: that of the designated runtime, or of the
  // first if none is designated.
  const showsAccount =
    status.authState === 'authenticated' &&
    (!slot || slot.id === (slots?.accountRuntimeId ?? slots?.runtimes[0]?.id))
  // The page's account takes precedence; other rows fall back to what their own status reports.
  const providerMetadata = (showsAccount ? page.account : undefined) ?? status.providerMetadata
  const usage = useProviderUsageSnapshot(resolveUsageProviderId(page.kind), page.host.machine.desktopId)
  // A plan derived from the usage data replaces the one in the metadata below. If there is none,
  // the metadata's plan stays.
  const livePlan = status.authState === 'authenticated' ? usagePlanLabel(providerMetadata, usage) : undefined
  const account = describeAgentAccount(
    { ...status, providerMetadata: { ...providerMetadata, ...(livePlan && { plan: livePlan }) } },
    { includeAuthFallback: !signIn.hasStatusLine && Boolean(status.authMethods?.length) },
  )
  const hint = methods[0]
    ? t('Sign in with: {method}', { method: methods[0].name })
    : t('Sign in to {name} to start a thread.', { name: label })
  // An installed agent that reports neither models nor runtime variants is treated as one that
  // didn't answer.
  const hasAnswered = whole.capabilities.models.length > 0 || whole.runtimeVariants !== undefined
  // A missing adapter is named first, since it explains the lack of an answer. The text ends with
  // a colon if a start failure is known, because that reason is shown below it.
  const obstacle = needsAdapter
    ? t('{label} needs its adapter to run here.', { label })
    : !hasAnswered &&
      (whole.startFailure
        ? t("{label} didn't answer, so threads can't use it:", { label })
        : t("{label} didn't answer, so threads can't use it. Running it in a terminal may show why.", {
            label,
          }))
  const reason = needsAdapter ? translateKnownMessage(whole.installFailure ?? '') : whole.startFailure
  // The description shows the most pressing fact: an obstacle, then the account, then the sign-in
  // hint if the row warns, and otherwise the path of the executable. An available install takes
  // the place of the update button, and a pending note takes the place of the sign-in and sign-out
  // buttons.
  return (
    <SettingsRow
      title={
        <span className="flex flex-wrap items-center gap-x-3 tabular-nums">
          {slot?.badge}
          <span>{describeVersion(page, whole, slot)}</span>
          {warns && <WarningNote>{t('Sign-in required')}</WarningNote>}
        </span>
      }
      description={
        <span className="wrap-anywhere">
          {obstacle || (account ?? (warns ? hint : status.executablePath))}
          {obstacle && reason && (
            <code className="mt-1 block max-h-40 overflow-y-auto whitespace-pre-wrap select-text">
              {reason}
            </code>
          )}
        </span>
      }
    >
      <div className="flex flex-wrap items-center gap-2">
        {install.length > 0 ? (
          <InstallButton page={page} status={whole} options={install} />
        ) : (
          <AgentUpdateButton page={page} status={whole} runtimeId={slot?.id} />
        )}
        {note && <PendingNote text={note} />}
        {!note && offersSignIn && (
          <SignInButtons page={page} status={status} methods={methods} subject={subject} isNeeded={warns} />
        )}
        {!note && offersSignOut && <SignOutButton page={page} status={status} subject={subject} />}
      </div>
    </SettingsRow>
  )
}

/**
 * Describes a single runtime if there is a slot, and otherwise sums up the runtimes or gives the
 * agent's own version. A missing version still reads 'Installed', because the row exists only for
 * an installed agent.
 */
function describeVersion(
  { entry, updates }: AgentPage,
  status: AgentStatus,
  slot: RuntimeSlot | undefined,
): string {
  if (slot) {
    const { installed, version } = slotState(slot, status)
    if (!installed) return t('Not installed')
    return version ? `v${version}` : t('Installed')
  }
  if (entry?.runtimeSlots && !entry.ownsInstallRows) return summarizeRuntimes(entry.runtimeSlots, status)
  if (!status.version) return t('Installed')
  // If a separate adapter program connects the agent to the host, the reported version is that of the
  // adapter, so label it as such.
  const { supported, runtimes } = updates.entryFor(status)
  // Several runtimes are joined into one line, with a dot between them. Entries with runtime slots
  // keep the plain version.
  return supported && !entry?.runtimeSlots ? runtimes.map(describeRuntime).join(' · ') : `v${status.version}`
}

/**
 * The same key is used to run the detection and to look up its note, so the button shows as
 * pending while that note exists.
 */
function RediscoverAgentsRow({ page: { host, actions, kind, label } }: { page: AgentPage }) {
  return (
    <SettingsRow
      title={t('Not found')}
      description={t("{name} wasn't found on {machine}.", { name: label, machine: host.machine.label })}
    >
      <Button
        size="sm"
        variant="secondary"
        isDisabled={!host.isOnline}
        isPending={actions.noteOf(`detect:${kind}`) !== undefined}
        onPress={() => actions.run(`detect:${kind}`, t('Detecting…'), () => rediscoverKind(host, kind))}
      >
        {t('Detect again')}
      </Button>
    </SettingsRow>
  )
}
