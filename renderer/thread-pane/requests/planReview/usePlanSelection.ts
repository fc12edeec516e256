import { type RefObject, useEffect, useState } from 'react'
import type { LineRange, PlanLineComment } from './buildPlanFeedbackPrompt.ts'

/** The selected lines, and the comment that is being written about them. */
export type PlanLineSelection = { anchor: number; focus: number; text: string; editedId?: string }

/** Where the comment field is: below a line, and in place of the comment that is being edited. */
type PlanComposer = { line: number; editedId: string | undefined }

export type PlanSelection = ReturnType<typeof usePlanSelection>

const rangeOf = ({ anchor, focus }: PlanLineSelection): LineRange => ({
  startLine: Math.min(anchor, focus),
  endLine: Math.max(anchor, focus),
})

/** All comments, including the one that is being written. */
export function withWritten(
  notes: readonly PlanLineComment[],
  written: PlanLineSelection | undefined,
): readonly PlanLineComment[] {
  const text = written?.text.trim()
  if (!written || !text) return notes
  const comment = { id: written.editedId ?? crypto.randomUUID(), ...rangeOf(written), text }
  return [...notes.filter(({ id }) => id !== comment.id), comment]
}

/**
 * The comments on a plan. They are stored outside the component, because a phone may reload the page, and
 * another device may answer while the user is writing.
 */
export type PlanNotes = {
  notes: readonly PlanLineComment[]
  written?: PlanLineSelection | undefined
  onNotesChange: (notes: readonly PlanLineComment[]) => void
  onWrittenChange: (written: PlanLineSelection | undefined) => void
}

/**
 * Manages the selected lines of a plan and the comment on them. While the comment has unsaved text, beginning
 * another one only returns the focus to it.
 */
export function usePlanSelection(
  root: RefObject<HTMLElement | null>,
  { notes, written, onNotesChange, onWrittenChange }: PlanNotes,
) {
  const [selection, showSelection] = useState(written)
  const [drag, setDrag] = useState<{ composer?: PlanComposer | undefined }>()
  const isDragging = drag !== undefined
  useEffect(() => {
    if (!isDragging) return
    const end = () => setDrag(undefined)
    window.addEventListener('mouseup', end)
    return () => window.removeEventListener('mouseup', end)
  }, [isDragging])

  const range = selection && rangeOf(selection)
  // While the mouse button is pressed, keep the comment field where it is. Otherwise, lines would move under
  // the pointer and be selected.
  const composer: PlanComposer | undefined = drag
    ? drag.composer
    : selection && range && { line: range.endLine, editedId: selection.editedId }
  const pendingText = selection?.text.trim() ?? ''
  /**
   * The unsaved comment whose field was closed with Escape. It returns when the user selects its last line,
   * or edits the same comment again. It isn't sent as long as it is hidden, and the next one replaces it.
   */
  const left = pendingText ? undefined : written
  const find = (selector: string) => root.current?.querySelector<HTMLElement>(selector)

  function setSelection(next: PlanLineSelection | undefined): void {
    showSelection(next)
    if (pendingText || next?.text) onWrittenChange(next)
  }

  function replaceSelection(next: PlanLineSelection): boolean {
    if (pendingText) find('[data-plan-comment-input]')?.focus()
    else setSelection(next)
    return !pendingText
  }

  function select(line: number, extendsRange: boolean): boolean {
    if (!extendsRange || !selection) {
      const isLeftHere = left && !left.editedId && rangeOf(left).endLine === line
      return replaceSelection(isLeftHere ? left : { anchor: line, focus: line, text: '' })
    }
    setSelection({ ...selection, focus: line })
    return true
  }

  function close() {
    setSelection(undefined)
    focusLine()
  }

  /**
   * Closes the comment field on Escape, but keeps the typed text, because the key may have been meant for
   * something else.
   */
  function leave() {
    const isWritten = pendingText && pendingText !== notes.find(({ id }) => id === selection?.editedId)?.text
    if (!isWritten) return close()
    showSelection(undefined)
    focusLine()
  }

  function focusLine() {
    if (range)
      requestAnimationFrame(() => find(`[data-plan-line="${range.endLine}"]`)?.focus({ preventScroll: true }))
  }

  /** Saves the comment in the open field, and returns all comments. */
  function save(): readonly PlanLineComment[] {
    const next = withWritten(notes, selection)
    if (next === notes) return notes
    onNotesChange(next)
    close()
    onWrittenChange(undefined)
    return next
  }

  return {
    range,
    pendingText,
    text: selection?.text ?? '',
    composer,
    select,
    close,
    leave,
    save,
    setText: (text: string) => setSelection(selection && { ...selection, text }),
    startDrag: (line: number, extendsRange: boolean) => {
      if (select(line, extendsRange)) setDrag({ composer })
    },
    dragOver: (line: number) => isDragging && select(line, true),
    edit: ({ id, startLine, endLine, text }: PlanLineComment) =>
      replaceSelection(
        left?.editedId === id ? left : { anchor: startLine, focus: endLine, text, editedId: id },
      ),
  }
}
