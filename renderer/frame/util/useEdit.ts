import { useState } from 'react'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { mergeEdit } from '../../contracts/helpers/mergeEdit.ts'

/** What was edited, and what has become of it. */
export type Edit<Value> = { opened: Value; draft: Value }

/**
 * An edit of what another window may change meanwhile: members that weren't touched here follow at once. It may have begun
 * before a reload.
 */
export function useEdit<Value extends object>(stored: Value, begun?: Edit<Value>) {
  const [edit, setEdit] = useState<Edit<Value> & { before?: Edit<Value> }>(
    begun ?? { opened: stored, draft: stored },
  )
  const { opened, before } = edit
  let { draft } = edit
  if (!isSameData(stored, opened)) {
    // A save shows at once. When it fails, what was stored before is back, and what was written must not go with it.
    const isTakenBack = before && isSameData(stored, before.opened)
    draft = mergeEdit(opened, draft, isTakenBack ? before.draft : stored)
    setEdit({ opened: stored, draft, before: { opened, draft: edit.draft } })
  }
  const setDraft = (next: Value) => setEdit({ ...edit, opened: stored, draft: next })
  const isEdited = !isSameData(draft, stored)
  return { draft, setDraft, isEdited, begun: isEdited ? { opened: stored, draft } : undefined }
}
