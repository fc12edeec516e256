/*
 * Shows the modal that edits one crew: its name, delegation policy, lead and helper roles. A
 * single draft holds the pending changes, and the name field, the tabs and the roster each replace
 * it with a changed copy. Each render passes the draft through validateCrewDraft; the result
 * decides whether Save is enabled and is also what gets saved. Typing that isn't saved is kept per
 * machine through typedCrew and read back when the editor mounts again. The parent owns the open
 * state, so the editor leaves the screen only through onClose.
 */
import { Info, Lock, LockOpen } from 'lucide-react'
import { useState } from 'react'
import type { ModelPickerProvider } from '../../agents/menu/providerEntries.ts'
import { MAX_CREW_NAME_LENGTH } from '../../composer/controls/crew/crewEdits.ts'
import { CrewRosterMembers } from '../../composer/controls/crew/CrewRosterMembers.tsx'
import { crewRoleTemplates } from '../../composer/controls/crew/crewTemplates.ts'
import { crewPolicyLabel } from '../../composer/controls/crew/crewTexts.ts'
import type { CrewHelperOptions } from '../../composer/types.ts'
import type { Crew } from '../../contracts/records/threads/threadConfig.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { SegmentedTabs } from '../../frame/controls/SegmentedTabs.tsx'
import { TextField } from '../../frame/controls/TextField.tsx'
import { t } from '../../frame/text/t.ts'
import { useEdit } from '../../frame/util/useEdit.ts'
import { typedCrew } from './typedCrew.ts'
import { validateCrewDraft } from './validateCrewDraft.ts'

type Props = {
  /**
   * Selects the slot in typedCrew from which unsaved typing is read and in which it is kept.
   */
  machineKey: string
  /** The edited crew as it is currently stored. A new crew isn't stored yet. */
  crew: Crew
  helperOptions: CrewHelperOptions
  leadProviders: readonly ModelPickerProvider[]
  /**
   * If false, a valid draft still can't be saved: the button is disabled and save() returns early.
   */
  canSave: boolean
  /** Saves the crew, and resolves to whether that succeeded. */
  onSave: (crew: Crew, opened: Crew) => Promise<boolean>
  /**
   * Runs on Cancel, on dismissal and after a successful save. CrewsSettingsSection also forgets
   * the kept typing here, so closing discards unsaved changes.
   */
  onClose: () => void
}

export function CrewEditor(props: Props) {
  const { machineKey, crew, helperOptions, leadProviders, canSave, onSave, onClose } = props
  // Read once, on mount, because the initializer doesn't run again on later renders. The parent
  // keys the editor by crew id, so switching to another crew mounts a new editor and reads again.
  const [typed] = useState(() => typedCrew.read(machineKey))
  const { draft, setDraft, isEdited, begun } = useEdit(crew, typed)
  typedCrew.useKept(machineKey, begun)
  const [editedId, setEditedId] = useState<string>()
  const [isSaving, setSaving] = useState(false)
  // Undefined if the draft can't be saved. The tidied crew isn't written back to the draft, so a
  // name typed as "Bakers " keeps its trailing space in the field while "Bakers" is saved.
  const sound = validateCrewDraft(draft)
  const { id, name, policy, roles, lead } = draft

  async function save(): Promise<void> {
    // Enter in the name field calls save() without going through the Save button, so the button's
    // disabled state alone wouldn't stop an invalid or second save.
    if (!sound || !canSave || isSaving) return
    setSaving(true)
    // After a success the modal stays locked until the parent removes it. If onSave resolves to
    // false, it is unlocked with the draft intact, so the user can try again.
    if (await onSave(sound, crew)) onClose()
    else setSaving(false)
  }

  return (
    <Modal
      isOpen
      isLocked={isSaving}
      isEdited={isEdited}
      onOpenChange={(isOpen) => !isOpen && onClose()}
      title={
        <span className="flex items-center gap-1">
          {t('Crew')}
          <IconButton
            size="sm"
            label={t('About crews')}
            tooltipDelay={300}
            tooltip={
              <div className="max-w-64 space-y-1">
                <p>{t('The lead talks to you and delegates work to its helpers.')}</p>
                <p>{t('Existing threads keep the crew they were started with.')}</p>
              </div>
            }
          >
            <Info />
          </IconButton>
        </span>
      }
      footer={
        <>
          <Button variant="ghost" isDisabled={isSaving} onPress={onClose}>
            {t('Cancel')}
          </Button>
          <Button isPending={isSaving} isDisabled={!sound || !canSave} onPress={() => void save()}>
            {t('Save')}
          </Button>
        </>
      }
    >
      <div className="space-y-3">
        <TextField
          label={t('Name')}
          maxLength={MAX_CREW_NAME_LENGTH}
          value={name}
          onChange={(value) => setDraft({ ...draft, name: value })}
          onEnter={() => void save()}
        />
        <SegmentedTabs
          ariaLabel={t('Who the lead can delegate work to')}
          equalWidth
          className="w-full"
          tabs={[
            { id: 'crew-only', label: crewPolicyLabel('crew-only'), icon: <Lock aria-hidden /> },
            { id: 'crew-first', label: crewPolicyLabel('crew-first'), icon: <LockOpen aria-hidden /> },
          ]}
          active={policy}
          onChange={(next) => setDraft({ ...draft, policy: next })}
        />
        <p className="text-xs text-muted">
          {policy === 'crew-only'
            ? t('The lead delegates work only to its helpers.')
            : t('The lead may also delegate work to other agents.')}
        </p>
        <div className="rounded-md border border-border p-1">
          <CrewRosterMembers
            model={{
              binding: { version: 1, crewId: id, ...(name && { name }), policy, roles },
              lead,
              savedCrew: draft,
              helperOptions,
              roleTemplates: crewRoleTemplates(),
              leadProviders,
              defaultHelper: helperOptions.defaultSelectionFor(lead),
              summary: '',
              isDraft: true,
              isCheckedLater: true,
              isDisabled: isSaving,
              showFallbacks: true,
              // A change that brings no new lead keeps the current one. Only the policy and roles
              // are taken from the binding; the crew's id and name stay as they are in the draft.
              onBindingChange: (binding, nextLead = lead) =>
                setDraft({ ...draft, policy: binding.policy, roles: binding.roles, lead: nextLead }),
              onLeadChange: (selection) => setDraft({ ...draft, lead: selection }),
              onSaveToCrew: setDraft,
              onSaveAsNewCrew: setDraft,
            }}
            editedId={editedId}
            onEditedIdChange={setEditedId}
          />
        </div>
      </div>
    </Modal>
  )
}
