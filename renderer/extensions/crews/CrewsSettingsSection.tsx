/*
 * Lists a machine's saved crews and lets the user add, edit, duplicate and remove them. Two states
 * drive the dialogs: `edited` holds the crew shown in CrewEditor, and `doomed` the crew whose
 * removal awaits confirmation. New and duplicated crews are only put into `edited`, so they aren't
 * stored until the editor calls saveCrew. The available leads, helpers and agent statuses are all
 * looked up with the same machineKey, and the default lead determines the default helper from
 * which templates are filled.
 */
import { Copy, Lock, LockOpen, Pencil, Plus, Trash2, Users, Zap } from 'lucide-react'
import { useState } from 'react'
import { FieldPicker } from '../../agents/controls/FieldPicker.tsx'
import { AgentProviderIcon } from '../../agents/icon/AgentProviderIcon.tsx'
import { effortLabel } from '../../agents/modelLabels.ts'
import { crewRolesFromPreset, makeCrew } from '../../composer/controls/crew/crewEdits.ts'
import { CrewReadOnlyMark, CrewRoleBadge } from '../../composer/controls/crew/crewMarks.tsx'
import { CREW_PRESETS, crewRoleTemplates } from '../../composer/controls/crew/crewTemplates.ts'
import { composerModelLabel, crewPolicyLabel } from '../../composer/controls/crew/crewTexts.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { AgentSelection, Crew, CrewRole } from '../../contracts/records/threads/threadConfig.ts'
import { MAX_CREWS_PER_HOST } from '../../contracts/settings/crewList.ts'
import { ConfirmDialog } from '../../frame/controls/ConfirmDialog.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { CREWS_ROWS } from '../../settings/search/rows/extensions.ts'
import { anchorProps, SettingsPage } from '../../frame/controls/SettingsForm.tsx'
import { HostSettingsStatus } from '../../settings/widgets/useHostSettingsScope.tsx'
import { usePairedHostSettingsView } from '../../settings/widgets/usePairedHostSettingsView.ts'
import {
  useCrewHelperOptions,
  useMachineAgentStatuses,
} from '../../thread-pane/crews/useCrewHelperOptions.ts'
import { crewScopeOf, useCrewsForScope } from '../../thread-pane/crews/useCrewsForScope.ts'
import { CrewEditor } from './CrewEditor.tsx'
import { typedCrew } from './typedCrew.ts'
import { defaultLeadOf, useLeadProviders } from './useLeadProviders.ts'
import { copiedCrewName } from './validateCrewDraft.ts'

/**
 * Manages the saved crews of one machine. Threads contain a copy of their crew, so changes don't affect
 * running threads.
 */
export function CrewsSettingsSection({ machineKey }: { machineKey: string }) {
  const { crews, ready, saveCrew, deleteCrew } = useCrewsForScope(machineKey)
  // Without a host there are no host settings to wait for, so the list below is shown whatever the
  // status of `hostSettings`.
  const { host } = crewScopeOf(machineKey)
  const hostSettings = usePairedHostSettingsView(host)
  const helperOptions = useCrewHelperOptions(machineKey)
  const statuses = useMachineAgentStatuses(machineKey)
  // If typing was kept for this machine, the editor opens at once with the crew it belonged to.
  // Only `opened` is needed here, because CrewEditor reads the kept draft itself.
  const [edited, setEdited] = useState(() => typedCrew.read(machineKey)?.opened)
  // Nothing is deleted while this is set; it only opens the confirmation. It keeps the whole crew
  // because the dialog's title shows the name.
  const [doomed, setDoomed] = useState<Crew>()
  // The edited crew's lead is passed along so that its model remains in the list even if the user
  // has hidden it.
  const leadProviders = useLeadProviders(machineKey, edited?.lead)

  const lead = defaultLeadOf(leadProviders)
  // Falsy if no agent can lead or no helper can be found for that lead. The picker for new crews
  // is then disabled.
  const helper = lead && helperOptions.defaultSelectionFor(lead)
  // With exactly MAX_CREWS_PER_HOST crews there is no room left. That blocks new crews and
  // duplicates, but existing crews can still be edited and removed.
  const hasRoom = crews.length < MAX_CREWS_PER_HOST
  const canAdd = ready && hasRoom
  // The first reason that applies wins, so a full list is reported before missing models. The
  // second one waits for `ready` and at least one agent status, since an empty status list doesn't
  // show that models are missing. The value is false if nothing is in the way.
  const obstacle =
    (!hasRoom &&
      t('A machine keeps at most {count} crews. Delete one first.', { count: MAX_CREWS_PER_HOST })) ||
    (ready &&
      statuses.length > 0 &&
      !helper &&
      t('A crew needs agents with models, and all models are hidden or missing.'))

  // Builds a crew from a template and opens it in the editor. Does nothing if the template is
  // unknown or if no default lead or helper exists.
  function handleNew(presetId: string): void {
    const preset = CREW_PRESETS.find(({ id }) => id === presetId)
    if (!preset || !lead || !helper) return
    // Looks for an agent of a different kind than the default helper. With helper kind "a" and
    // providers "a", "b" and "c", this finds "b", and `reader` is requested for the first model of
    // "b". With only "a" available, `reader` stays undefined and the roles are built without it.
    const other = helperOptions.providers.find(({ kind }) => kind !== helper.agentKind)
    const reader = other && helperOptions.selectionFor(other.kind, other.capabilities.models[0]!.id)
    const roles = crewRolesFromPreset(preset, crewRoleTemplates(), helper, reader)
    // validateCrewDraft rejects a crew without roles, so a template that yields none doesn't open
    // the editor.
    if (roles.length > 0)
      setEdited(makeCrew(t(preset.name), { version: 1, policy: preset.policy, roles }, lead))
  }

  return (
    <div {...anchorProps(CREWS_ROWS.list.anchor)}>
      <SettingsPage
        title={t('Crews')}
        description={t('Teams of agents: a lead that talks to you, and helpers it delegates work to.')}
        actions={
          <FieldPicker
            value={undefined}
            placeholder={t('New crew')}
            icon={<Plus />}
            buttonVariant="primary"
            isDisabled={!canAdd || !helper}
            options={CREW_PRESETS.map(({ id, name, description }) => ({
              id,
              label: t(name),
              hint: t(description),
            }))}
            onChange={handleNew}
          />
        }
      >
        {host && hostSettings.status !== 'ready' ? (
          <HostSettingsStatus scope={hostSettings} />
        ) : crews.length === 0 ? (
          <EmptyState
            icon={Users}
            className="py-10"
            title={t('No crews yet')}
            description={obstacle || t('Start with one of the templates under “New crew”.')}
          />
        ) : (
          <>
            {obstacle && <p className="text-sm text-muted">{obstacle}</p>}
            <ul className="divide-y divide-separator">
              {crews.map((crew) => (
                <CrewListRow
                  key={crew.id}
                  crew={crew}
                  statuses={statuses}
                  canCopy={canAdd}
                  onEdit={() => setEdited(crew)}
                  onCopy={() =>
                    setEdited(
                      makeCrew(
                        copiedCrewName(crew.name),
                        { version: 1, policy: crew.policy, roles: crew.roles },
                        crew.lead,
                      ),
                    )
                  }
                  onDelete={() => setDoomed(crew)}
                />
              ))}
            </ul>
          </>
        )}
        {edited && (
          <CrewEditor
            key={edited.id}
            machineKey={machineKey}
            crew={crews.find(({ id }) => id === edited.id) ?? edited}
            helperOptions={helperOptions}
            leadProviders={leadProviders}
            canSave={ready}
            onSave={saveCrew}
            onClose={() => {
              // Must happen whenever the editor closes, after saving as well as after Cancel. Kept
              // typing would otherwise reopen the editor the next time this section mounts.
              typedCrew.forget(machineKey)
              setEdited(undefined)
            }}
          />
        )}
        {doomed && (
          <ConfirmDialog
            isOpen
            title={t('Remove {name}?', { name: doomed.name })}
            body={t('Threads that use this crew keep it.')}
            confirmLabel={t('Remove')}
            onClose={() => setDoomed(undefined)}
            onConfirm={() => {
              // Only the id is passed on. The dialog then closes at once, without waiting for a
              // result.
              deleteCrew(doomed.id)
              setDoomed(undefined)
            }}
          />
        )}
      </SettingsPage>
    </div>
  )
}

type RowProps = {
  crew: Crew
  statuses: readonly AgentStatus[]
  /**
   * Affects only the Duplicate button, because a copy needs room for one more crew.
   */
  canCopy: boolean
  onEdit: () => void
  onCopy: () => void
  onDelete: () => void
}

/**
 * Shows one crew as a large button with its name, policy and members, followed by the actions. The
 * icon buttons are siblings of the large one, because HTML doesn't allow a button inside a button.
 * The list item gets an anchor made from the crew's id, such as `crews.crew-1`.
 */
function CrewListRow({ crew, statuses, canCopy, onEdit, onCopy, onDelete }: RowProps) {
  const { id, name, policy, lead, roles } = crew
  // Any policy other than 'crew-only' gets the open lock, matching the icons on the editor's tabs.
  const PolicyIcon = policy === 'crew-only' ? Lock : LockOpen
  return (
    <li {...anchorProps(`crews.${id}`)} className="flex items-center gap-1 py-1">
      <button
        type="button"
        className="min-w-0 flex-1 space-y-1.5 rounded-md p-2 text-left outline-focus hover:bg-default-soft focus-visible:outline-2"
        onClick={onEdit}
      >
        <span className="flex items-center gap-2">
          <span className="truncate text-sm font-medium">{name}</span>
          <span className="flex shrink-0 items-center gap-1 text-2xs text-muted">
            <PolicyIcon aria-hidden className="size-3" />
            {crewPolicyLabel(policy)}
          </span>
        </span>
        <span className="flex flex-wrap gap-x-4 gap-y-1">
          <CrewMember statuses={statuses} selection={lead} />
          {roles.map((role) => (
            <CrewMember key={role.id} statuses={statuses} selection={role.selection} role={role} />
          ))}
        </span>
      </button>
      <IconButton label={t('Edit {name}', { name })} tooltip={t('Edit')} onPress={onEdit}>
        <Pencil />
      </IconButton>
      <IconButton
        label={t('Duplicate {name}', { name })}
        tooltip={t('Duplicate')}
        isDisabled={!canCopy}
        onPress={onCopy}
      >
        <Copy />
      </IconButton>
      <IconButton label={t('Remove {name}', { name })} tooltip={t('Remove')} onPress={onDelete}>
        <Trash2 className="text-danger" />
      </IconButton>
    </li>
  )
}

/**
 * The lead is passed without a `role`, so it shows no read-only mark, and CrewRoleBadge receives
 * undefined for it.
 */
type MemberProps = { statuses: readonly AgentStatus[]; selection: AgentSelection; role?: CrewRole }

function CrewMember({ statuses, selection, role }: MemberProps) {
  // A crew can name an agent that isn't among the machine's statuses. The row still appears then,
  // with the agent kind as the fallback label and no icon from a status.
  const status = statuses.find(({ kind }) => kind === selection.agentKind)
  return (
    <span className="flex min-w-0 items-center gap-1.5 text-xs text-muted">
      <AgentProviderIcon
        kind={selection.agentKind}
        icon={status?.icon}
        fallbackLabel={status?.label ?? selection.agentKind}
        className="size-3.5 shrink-0"
      />
      <span className="truncate">{composerModelLabel(statuses, selection)}</span>
      {selection.effort && <span>{effortLabel(selection.effort)}</span>}
      {selection.fast && <Zap role="img" aria-label={t('Fast')} className="size-3 fill-current" />}
      {role?.noEdits && <CrewReadOnlyMark />}
      <CrewRoleBadge role={role} wide={false} />
    </span>
  )
}
