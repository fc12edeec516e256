import { useState } from 'react'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { mergeEdit } from '../../contracts/helpers/mergeEdit.ts'

/** An edit of what another window may change meanwhile: members that weren't touched here follow at once. */
export function useEdit<Value extends object>(stored: Value) {
  const [edit, setEdit] = useState({ opened: stored, draft: stored })
  let { draft } = edit
  if (!isSameData(stored, edit.opened)) {
    draft = mergeEdit(edit.opened, draft, stored)
    setEdit({ opened: stored, draft })
  }
  const setDraft = (next: Value) => setEdit({ opened: stored, draft: next })
  return { draft, setDraft, isEdited: !isSameData(draft, stored) }
}
