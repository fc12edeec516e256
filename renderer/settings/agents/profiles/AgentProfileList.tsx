/*
 * Lists the enabled profiles of one agent on one machine and lets the user add, open, refresh and
 * remove them. The profiles come from the host context, and for a machine with a connection key, a
 * separate remote state tells whether they have been loaded. Adding uses AddProfileForm if the
 * support data has `addProfile`, otherwise the inline form; both report back through
 * `handleDismiss` and `handleCreated`. Creation and removal are each followed by a refresh of that
 * profile's kind, during which its row counts as busy.
 */
import { ChevronRight, Plus, RefreshCw, Trash2 } from 'lucide-react'
import { useRef, useState } from 'react'
import { type AgentProfile, agentProfileKind } from '../../../contracts/records/agents/agentProfile.ts'
import { GENERATORS } from '../../../contracts/settings/generatorSettings.ts'
import type { SharedSettings } from '../../../contracts/settings/sharedSettings.ts'
import { readSharedSettings } from '../../../contracts/settings/sharedSettingsStore.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { leavePage } from '../../../frame/controls/leavePage.ts'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { hostSettingsIfCurrent } from '../../../remote/settings/hostSettings.ts'
import { connectionGeneration } from '../../../runtime/connections/connectionGeneration.ts'
import { useAgentHostAdapter, useAgentProfiles } from '../host/agentHostContext.tsx'
import { refreshProfileKind } from '../host/refreshProfileKind.ts'
import { loadRemoteAgentProfiles, useRemoteAgentProfiles } from '../host/remoteAgentProfiles.ts'
import type { AgentPanelProps } from '../panels/agentPanelProps.ts'
import { Hint, LIST_CLASS, PanelForm, PanelSection, PlainInput, Warning } from '../shared/panelParts.tsx'
import { usePendingAction } from '../shared/usePendingAction.ts'
import { AddProfileForm } from './AddProfileForm.tsx'
import { createAgentProfileFromDraft } from './createAgentProfileFromDraft.ts'
import { isProfileNameTaken, newProfileId, profileName } from './profileNames.ts'
import type { ProfileSupport } from './profileSupport.ts'
import { profileFormPlace, typedProfile } from './typedProfile.ts'

type Props = Pick<AgentPanelProps, 'hostStatuses' | 'workspaceIsClientDevice' | 'onOpenProfile'> & {
  /**
   * Supplies the driver to filter by, the texts and the row subtitle, and decides through
   * `addProfile` which form is used.
   */
  support: ProfileSupport
}

export function AgentProfileList({
  support,
  hostStatuses = [],
  workspaceIsClientDevice = false,
  onOpenProfile,
}: Props) {
  const host = useAgentHostAdapter()
  const profiles = useAgentProfiles()
  const remote = useRemoteAgentProfiles(host.connectionKey)
  const hasRemoteError = remote?.error !== undefined
  // Without a connection key, there is nothing to wait for. With one, a missing list means that it
  // hasn't been loaded, which must not be shown as 'No profiles yet.'
  const isKnown = !host.connectionKey || remote?.profiles !== undefined
  // Built from the machine and the agent, so that text typed for one agent isn't restored in the
  // form of another.
  const formPlace = profileFormPlace(host.connectionKey, support.driver)
  // Starts open if unfinished input was kept, so a user who left the page finds the form again.
  const [isAdding, setAdding] = useState(() => typedProfile.read(formPlace) !== undefined)
  const [refreshing, runRefresh] = usePendingAction()
  // Holds the kind of the profile that is being removed, because `remove` passes that kind to
  // `runRemoval`.
  const [removingKind, runRemoval] = usePendingAction()
  // The kind of a profile that was just created and whose status is still being loaded.
  const [openingKind, setOpeningKind] = useState<string>()
  // Receives the focus after a form closes. It also shows `handleCreated` that the list is still
  // mounted, since React clears the ref on unmounting.
  const addButton = useRef<HTMLButtonElement>(null)
  // Must stay below the hooks, which have to run in the same order on every render.
  if (!host.canManageProfiles) return null

  const { driver, addProfile, RowSubtitle } = support
  // Blocks adding and removing but not refreshing, which is the way out of a failed load and needs
  // only a machine that is online.
  const isLocked = !host.isOnline || hasRemoteError || !isKnown
  // Only an explicit `false` hides a profile; one without an `enabled` value is shown. If all are
  // disabled, the list counts as empty.
  const shown = Object.values(profiles)
    .filter((profile) => profile.driver === driver && profile.enabled !== false)
    .toSorted((a, b) => profileName(a).localeCompare(profileName(b)))

  function refresh() {
    const { connectionKey: key } = host
    // If the profiles couldn't be loaded, the user can only retry with this refresh, so load them again, too.
    if (key) loadRemoteAgentProfiles(key, connectionGeneration(key))
    // Runs for local and remote machines alike, and doesn't wait for the load that was started
    // above.
    void runRefresh('all', () => host.rediscoverAgents())
  }

  // The new row shows a loader until the refresh ends. If the refresh fails, the failure is shown
  // and the profile isn't opened. The inline form hides the add button while it is open, so it has
  // to be dismissed for the check of `addButton` below to pass.
  function handleCreated(kind: string) {
    setOpeningKind(kind)
    refreshProfileKind(host, kind)
      // Don't open the new profile if the user has left the page while its status was being loaded.
      .then(() => addButton.current && onOpenProfile?.(kind))
      .catch(showFailure)
      .finally(() => setOpeningKind(undefined))
  }

  // The add button isn't rendered while the inline form is open. The focus waits for the next
  // frame, so that React can put the button back first.
  function handleDismiss() {
    setAdding(false)
    requestAnimationFrame(() => addButton.current?.focus())
  }

  // Asks, then removes, then refreshes. If the user declines, nothing changes. If `removeProfile`
  // rejects, the refresh and both messages below are skipped.
  async function remove(profile: AgentProfile) {
    const name = profileName(profile)
    // Looked up before the question, so that the user learns which tasks would stop while it is
    // still possible to decline.
    const tasks = hasTasks(host.connectionKey, agentProfileKind(profile))
      ? ` ${t('It also does small tasks for you, such as writing titles. They stop until you choose another agent in the settings.')}`
      : ''
    const question = {
      title: t('Remove {name}?', { name }),
      body: `${support.removalBody(name)}${tasks}`,
      confirmLabel: t('Remove'),
    }
    if (!(await askToConfirm(question))) return
    await runRemoval(agentProfileKind(profile), async () => {
      await host.removeProfile(profile.id)
      // The second handler catches only a failed refresh. The profile is already gone by then, so
      // the message says so instead of reporting a failed removal.
      await refreshProfileKind(host, agentProfileKind(profile)).then(
        () => toast.success(t('Removed {name}.', { name })),
        () => toast.danger(t("{name} was removed, but the list of agents couldn't be refreshed.", { name })),
      )
    })
  }

  return (
    <PanelSection
      title={t('Profiles')}
      description={t(support.description)}
      actions={
        <>
          <IconButton
            label={t('Refresh profiles')}
            isDisabled={!host.isOnline}
            isPending={refreshing !== undefined}
            onPress={refresh}
          >
            <RefreshCw />
          </IconButton>
          {(addProfile || !isAdding) && (
            <Button ref={addButton} variant="secondary" isDisabled={isLocked} onPress={() => setAdding(true)}>
              <Plus aria-hidden />
              {t('Add profile')}
            </Button>
          )}
        </>
      }
    >
      {hasRemoteError && <Warning>{t("The profiles of this machine couldn't be loaded.")}</Warning>}
      {!hasRemoteError && isKnown && shown.length === 0 && !isAdding && <Hint>{t('No profiles yet.')}</Hint>}
      {shown.length > 0 && (
        <ul className={LIST_CLASS}>
          {shown.map((profile) => {
            // The kind, not the profile's id, identifies a row: it is the React key, the argument
            // of `onOpenProfile` and the value compared below.
            const [kind, name] = [agentProfileKind(profile), profileName(profile)]
            // A busy row can still be opened, but not removed. A running removal also disables the
            // remove buttons of the other rows, so only one runs at a time.
            const isBusy = kind === openingKind || kind === removingKind
            return (
              <li key={kind} className="flex items-center pe-1.5">
                <button
                  type="button"
                  className="flex min-w-0 flex-1 items-center gap-2 rounded-md px-3 py-2 text-start outline-focus focus-visible:outline-2"
                  onClick={() => leavePage(() => onOpenProfile?.(kind))}
                >
                  <span className="min-w-0 flex-1">
                    <span className="block truncate text-sm font-medium">{name}</span>
                    <span className="block truncate text-xs text-muted">
                      <RowSubtitle instance={profile} />
                    </span>
                  </span>
                  {isBusy ? (
                    <PixelLoader />
                  ) : (
                    <ChevronRight aria-hidden className="size-4 shrink-0 text-muted" />
                  )}
                </button>
                <IconButton
                  label={t('Remove {name}', { name })}
                  isDisabled={isBusy || isLocked || removingKind !== undefined}
                  onPress={() => void remove(profile)}
                >
                  <Trash2 />
                </IconButton>
              </li>
            )
          })}
        </ul>
      )}
      {isAdding && addProfile && (
        <AddProfileForm
          formPlace={formPlace}
          harnesses={[{ driver, label: addProfile.label, support }]}
          initialDriver={driver}
          settingsHost={host}
          agentInstances={profiles}
          statuses={hostStatuses}
          workspaceIsClientDevice={workspaceIsClientDevice}
          onDismiss={handleDismiss}
          onCreated={handleCreated}
        />
      )}
      {isAdding && !addProfile && (
        <InlineProfileForm
          formPlace={formPlace}
          support={support}
          isDisabled={isLocked}
          onDismiss={handleDismiss}
          onCreated={handleCreated}
        />
      )}
    </PanelSection>
  )
}

/**
 * Whether the user has selected this profile for background tasks such as writing titles. If it is removed,
 * no other agent takes over these tasks, because an agent must not receive the user's messages and changes
 * unless the user has selected it.
 */
function hasTasks(connectionKey: string | undefined, kind: string): boolean {
  // A machine with a connection key has its own settings, so the local ones say nothing about it.
  // If there are no settings, the result is false and the question leaves out the part about
  // tasks.
  const settings: Partial<SharedSettings> | undefined = connectionKey
    ? hostSettingsIfCurrent(connectionKey)
    : readSharedSettings()
  // An entry `x` of `GENERATORS` is looked up as `xProvider`. One match is enough.
  return (
    settings?.memory?.dreamProvider === kind ||
    GENERATORS.some((name) => settings?.[`${name}Provider`] === kind)
  )
}

type InlineProps = {
  formPlace: string
  support: ProfileSupport
  /**
   * Blocks only the creation. The fields can still be edited, and their text is kept.
   */
  isDisabled: boolean
  onDismiss: () => void
  /**
   * Runs after `onDismiss`, whereas AddProfileForm calls it before.
   */
  onCreated: (kind: string) => void
}

/**
 * Asks for a name and at most one more field, and takes the host and the profiles from the context
 * instead of props. `props` holds just the caller's `onDismiss`, which the local function of the
 * same name wraps.
 */
function InlineProfileForm({ formPlace, support, isDisabled, onCreated, ...props }: InlineProps) {
  const settingsHost = useAgentHostAdapter()
  const agentInstances = useAgentProfiles()
  const [typed] = useState(() => typedProfile.read(formPlace))
  const [name, setName] = useState(typed?.name ?? '')
  const [value, setValue] = useState(typed?.field ?? '')
  const [pending, run] = usePendingAction()
  const { field, driver } = support
  // Compared without trimming, so even a single space counts as an edit.
  const isEdited = name !== '' || value !== ''
  // A secret value is kept as '', so after a remount the name is restored but the secret has to be
  // typed again.
  typedProfile.useKept(formPlace, isEdited ? { driver, name, field: field?.secret ? '' : value } : undefined)
  // Ignored during the creation, because the new profile may already be in the list and its own
  // name would count as taken.
  const isTaken = !pending && isProfileNameTaken(name, driver, agentInstances)
  // With the name 'Work' and a blank second field, this is true if the field is optional or
  // absent, and false if it is required.
  const canCreate = !isDisabled && name.trim() !== '' && !isTaken && (!field?.required || value.trim() !== '')

  // Forgets the text as well as closing. Otherwise the list would open the form again on its next
  // mount.
  function onDismiss() {
    typedProfile.forget(formPlace)
    props.onDismiss()
  }

  async function create() {
    // The button is disabled by the same condition. The test here makes it hold however the form
    // is submitted.
    if (!canCreate) return
    await run('create', async () => {
      const draft = { displayName: name, field: value }
      const kind = await createAgentProfileFromDraft({ support, settingsHost, agentInstances, draft })
      // Comes before `onCreated`, because the list renders its add button again only after the
      // dismissal, and `handleCreated` opens the new profile only if that button exists. The name
      // used below belongs to this call, so closing the form doesn't affect it.
      onDismiss()
      toast.success(t('Added {name}.', { name: name.trim() }))
      onCreated(kind)
    })
  }

  return (
    <PanelForm className="space-y-2" isEdited={isEdited} onDiscard={onDismiss} onSubmit={create}>
      <div className="flex flex-wrap items-center gap-2">
        <PlainInput
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the form has just opened
          autoFocus
          aria-label={t('Profile name')}
          placeholder={t('Profile name')}
          className="flex-1 basis-36"
          value={name}
          onChange={({ target }) => setName(target.value)}
        />
        {field && (
          <PlainInput
            aria-label={t(field.ariaLabel)}
            type={field.secret ? 'password' : 'text'}
            placeholder={
              field.placeholderFor?.(newProfileId(name, agentInstances)) ??
              (field.placeholder && t(field.placeholder))
            }
            className="flex-2 basis-48 font-mono"
            value={value}
            onChange={({ target }) => setValue(target.value)}
          />
        )}
        <Button type="submit" isDisabled={!canCreate} isPending={pending !== undefined}>
          {t('Create')}
        </Button>
        <Button variant="ghost" onPress={onDismiss}>
          {t('Cancel')}
        </Button>
      </div>
      <FormError text={isTaken ? t('Another profile has this name.') : undefined} />
    </PanelForm>
  )
}
