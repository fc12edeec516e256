import { useState } from 'react'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { mergeEdit } from '../../contracts/helpers/mergeEdit.ts'

/** The stored value that an edit is based on, and the edited value. */
export type Edit<Value> = { opened: Value; draft: Value }

/**
 * Edits a value that another window may change meanwhile. Fields that the user hasn't edited then show the
 * other window's change. Pass `begun` to continue an edit after a reload.
 */
export function useEdit<Value extends object>(stored: Value, begun?: Edit<Value>) {
  const [edit, setEdit] = useState<Edit<Value> & { before?: Edit<Value> }>(
    begun ?? { opened: stored, draft: stored },
  )
  const { opened, before } = edit
  let { draft } = edit
  if (!isSameData(stored, opened)) {
    // The stored value changes as soon as the user saves, and changes back if saving fails. In that case,
    // restore what the user had entered.
    const isTakenBack = before && isSameData(stored, before.opened)
    draft = mergeEdit(opened, draft, isTakenBack ? before.draft : stored)
    setEdit({ opened: stored, draft, before: { opened, draft: edit.draft } })
  }
  const setDraft = (next: Value) => setEdit({ ...edit, opened: stored, draft: next })
  const isEdited = !isSameData(draft, stored)
  return { draft, setDraft, isEdited, begun: isEdited ? { opened: stored, draft } : undefined }
}
