/*
 * Puts the header above the scrolling list of members and owns the one piece of state they share,
 * the id of the helper being edited. The header clears it when it replaces the roles, and the list
 * sets it.
 */
import { useState } from 'react'
import type { CrewRosterModel } from '../../types.ts'
import { CrewRosterHeader } from './CrewRosterHeader.tsx'
import { CrewRosterMembers } from './CrewRosterMembers.tsx'

/** Shows a crew. `model` handles all changes. */
export function CrewRosterPanel({ model, onClose }: { model: CrewRosterModel; onClose?: () => void }) {
  const { onHandOff } = model
  // Undefined means that no editor is open.
  const [editedId, setEditedId] = useState<string>()

  // Passed on only for threads that are no longer drafts.
  function handleHandOff(): void {
    onHandOff?.()
    onClose?.()
  }

  return (
    <>
      <CrewRosterHeader model={model} onClose={onClose} onReplaced={() => setEditedId(undefined)} />
      {model.helperNote && <p className="px-3 pb-1 text-xs text-muted">{model.helperNote}</p>}
      <div className="flex min-h-0 flex-col overflow-y-auto overscroll-contain px-1 pb-1">
        <CrewRosterMembers
          model={model}
          editedId={editedId}
          onEditedIdChange={setEditedId}
          onHandOff={onHandOff && !model.isDraft ? handleHandOff : undefined}
        />
      </div>
    </>
  )
}
