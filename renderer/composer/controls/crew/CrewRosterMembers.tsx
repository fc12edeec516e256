/*
 * Shows one row for the lead, one for each helper and a menu that adds another helper. Every edit
 * computes a new binding from the current one and reports it through `model.onBindingChange`;
 * nothing is stored here. Which helper's editor is open is held by the parent as a role id, so any
 * edit that changes, adds or removes an id has to report the matching `editedId` as well.
 */
import { Plus } from 'lucide-react'
import { ModelMenu } from '../../../agents/menu/ModelMenu.tsx'
import type { ModelMenuChange } from '../../../agents/menu/modelMenuItem.ts'
import type { CrewRole } from '../../../contracts/records/threads/threadConfig.ts'
import { t } from '../../../frame/text/t.ts'
import type { CrewRosterModel } from '../../types.ts'
import {
  addCrewRole,
  crewLeadChanged,
  crewRoleChanged,
  MAX_CREW_ROLES,
  removeCrewRole,
  updateCrewRole,
} from './crewEdits.ts'
import { CrewMemberRow } from './CrewMemberRow.tsx'
import { CrewRoleEditor } from './CrewRoleEditor.tsx'

type Props = {
  model: CrewRosterModel
  /** The id of the helper's role whose editor is open. */
  editedId: string | undefined
  /**
   * Called with undefined to close the editor.
   */
  onEditedIdChange: (id: string | undefined) => void
  onHandOff?: (() => void) | undefined
}

/** Lists a crew's lead agent and its helpers, with a button to add a helper. */
export function CrewRosterMembers({ model, editedId, onEditedIdChange, onHandOff }: Props) {
  const { binding, lead, savedCrew, helperOptions, onBindingChange } = model

  function handleRoleChange({ id }: CrewRole, patch: Partial<CrewRole>): void {
    // Looks the role up by its id from before the patch, because the binding still contains that
    // one.
    onBindingChange(updateCrewRole(binding, id, patch))
    // Lets the open editor follow its role. If `scout` becomes `tester`, an `editedId` left at
    // `scout` would match no row and the editor would close.
    if (patch.id) onEditedIdChange(patch.id)
  }

  function handleAdd({ agentKind, model: modelId, selectionIntent }: ModelMenuChange): void {
    // May yield no selection for the picked model; then `added` is falsy too and the next check
    // stops.
    const selection = helperOptions.selectionFor(agentKind, modelId, selectionIntent)
    const added = selection && addCrewRole(binding, model.roleTemplates, selection)
    // `addCrewRole` returns no `roleId` when the crew is already full, so neither the binding nor
    // the open editor changes.
    if (!added?.roleId) return
    onBindingChange(added.binding)
    // Opens the editor of the new helper at once, closing any other, since only one id is kept.
    onEditedIdChange(added.roleId)
  }

  return (
    <>
      <CrewMemberRow
        model={model}
        selection={lead}
        isEdited={crewLeadChanged(lead, savedCrew)}
        onSelectionChange={model.onLeadChange}
        onAction={onHandOff}
      />
      <hr className="mx-2 my-1 shrink-0 border-separator" />
      {binding.roles.map((role, position) => (
        // Use the position as key: selecting another predefined role changes the id, but the editor must keep
        // the focus.
        <CrewMemberRow
          key={position}
          model={model}
          role={role}
          selection={role.selection}
          isEdited={crewRoleChanged(role, savedCrew)}
          onSelectionChange={(selection) => handleRoleChange(role, { selection })}
          onAction={() => onEditedIdChange(editedId === role.id ? undefined : role.id)}
          editor={
            editedId === role.id && (
              <CrewRoleEditor
                model={model}
                role={role}
                onRoleChange={(patch) => handleRoleChange(role, patch)}
                onRemoveRole={() => {
                  // A crew keeps at least one role: for the last one, `removeCrewRole` returns the
                  // binding unchanged. The editor closes in either case.
                  onBindingChange(removeCrewRole(binding, role.id))
                  onEditedIdChange(undefined)
                }}
              />
            )
          }
        />
      ))}
      <div className="flex min-h-(--control-height) shrink-0 items-center gap-1 pl-4.5 text-muted">
        <Plus aria-hidden className="size-4" />
        <ModelMenu
          triggerAppearance="label"
          triggerLabel={t('Add a helper')}
          menuLabel={t('Add a helper')}
          providers={helperOptions.providers}
          isDisabled={model.isDisabled || binding.roles.length >= MAX_CREW_ROLES}
          onChange={handleAdd}
        />
      </div>
    </>
  )
}
