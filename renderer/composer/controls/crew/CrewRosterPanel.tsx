import { Plus } from 'lucide-react'
import { useState } from 'react'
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
import { CrewRosterHeader } from './CrewRosterHeader.tsx'

/** A crew's lead and roles. It keeps nothing: every change goes to the model's owner. */
export function CrewRosterPanel({ model, onClose }: { model: CrewRosterModel; onClose?: () => void }) {
  const { binding, lead, savedCrew, helperOptions, onBindingChange, onHandOff } = model
  const [editedId, setEditedId] = useState<string>()

  function handleRoleChange({ id }: CrewRole, patch: Partial<CrewRole>): void {
    onBindingChange(updateCrewRole(binding, id, patch))
    if (patch.id) setEditedId(patch.id)
  }

  function handleAdd({ agentKind, model: modelId, selectionIntent }: ModelMenuChange): void {
    const selection = helperOptions.selectionFor(agentKind, modelId, selectionIntent)
    const added = selection && addCrewRole(binding, model.roleTemplates, selection)
    if (!added?.roleId) return
    onBindingChange(added.binding)
    setEditedId(added.roleId)
  }

  function handleHandOff(): void {
    onHandOff?.()
    onClose?.()
  }

  return (
    <>
      <CrewRosterHeader model={model} onClose={onClose} onReplaced={() => setEditedId(undefined)} />
      {model.helperNote && <p className="px-3 pb-1 text-xs text-muted">{model.helperNote}</p>}
      <div className="flex min-h-0 flex-col overflow-y-auto overscroll-contain px-1 pb-1">
        <CrewMemberRow
          model={model}
          selection={lead}
          isEdited={crewLeadChanged(lead, savedCrew)}
          onSelectionChange={model.onLeadChange}
          onAction={onHandOff && !model.isDraft ? handleHandOff : undefined}
        />
        <hr className="mx-2 my-1 shrink-0 border-separator" />
        {binding.roles.map((role, position) => (
          // By position: a role that takes another template gets another id, and its editor keeps the focus.
          <CrewMemberRow
            key={position}
            model={model}
            role={role}
            selection={role.selection}
            isEdited={crewRoleChanged(role, savedCrew)}
            onSelectionChange={(selection) => handleRoleChange(role, { selection })}
            onAction={() => setEditedId(editedId === role.id ? undefined : role.id)}
            editor={
              editedId === role.id && (
                <CrewRoleEditor
                  model={model}
                  role={role}
                  onRoleChange={(patch) => handleRoleChange(role, patch)}
                  onRemoveRole={() => {
                    onBindingChange(removeCrewRole(binding, role.id))
                    setEditedId(undefined)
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
      </div>
    </>
  )
}
